/*
 * Runs the echo-buffer query and the lock of a fake Hardware object through their limits, with
 * answers set per case.
 */
#include <gtest/gtest.h>

#include "tests/support/hardware.hpp"

namespace {

TEST(StorageApiInterface, TestsADrivesEchoBuffer) {
  struct Case {
    std::size_t asked, used;
    bool answered;
    bool good;
  };
  // The size goes in as the request and comes back as the length used: 5000 is capped at 4096,
  // 1000 becomes 512 and 511 becomes 0. That last one fails even though the drive answers.
  for (const Case& each : {Case{5000, 4096, true, true}, Case{1000, 512, false, false}, Case{511, 0, true, false}}) {
    Hardware hardware;
    if (each.answered) hardware.answers["SCSI_ReadBuffer drive 10"] = Hardware::Bytes(each.used, 'W');
    std::size_t size = each.asked;
    EXPECT_EQ(hardware.SCSI_EchoTest("drive", size), each.good);
    EXPECT_EQ(size, each.used);
  }
}

TEST(StorageApiInterface, GivesUpAnInterfaceThatHangs) {
  Hardware hardware;
  hardware.lock_limit = std::chrono::milliseconds(5);
  const CommonLock<hal::StorageApiInterface> lock(hardware);
  // The attempt needs a second thread because this one already holds the lock.
  std::thread([&] { EXPECT_THROW(hardware.lock(), hal::StorageApiInterface::BusyException); }).join();
}

}  // namespace
