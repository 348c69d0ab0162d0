#include "engine/service/bexo_status.hpp"

#include <gtest/gtest.h>

#include "tests/support/machine.hpp"

namespace {

using simulator::Bytes;

std::string failure() {
  try {
    BexoStatus::sendPacket();
  } catch (const BexoStatus::FailedSendPacketException& error) {
    return error.getMessage();
  }
  return "none";
}

TEST(BexoStatus, AsksThroughTheFirstNodeThatOpens) {
  const Machine machine{};
  EXPECT_EQ(failure(), "Failed to open file handle on Bexo");
  for (const char* const node : {"a", "b"}) machine->entries["/dev/qnbexo/" + std::string(node)] = nullptr;
  EXPECT_EQ(failure(), "Failed to open file handle on Bexo");

  std::optional<Bytes> answer = Bytes{110, 0, 0, 0, 2, 0, 0, 0, 42};
  machine->packet_drivers["/dev/qnbexo/b"] = [&](host::ConstBytes request) {
    EXPECT_EQ(Bytes(request.begin(), request.end()), (Bytes{8, 0, 0, 0, 2, 0, 0, 0}));
    return answer;
  };
  const BexoStatus::DataPacket status = BexoStatus::sendPacket();
  EXPECT_EQ(status.size, 110);
  EXPECT_EQ(status.data[0], 42);
  EXPECT_EQ(status.data[1], 0);

  answer = Bytes();
  EXPECT_EQ(failure(), "Failed to read packet from Bexo\n\tRead 0/8 bytes to /dev/qnbexo/b");
  answer.reset();
  EXPECT_EQ(failure(), "Failed to write packet to Bexo\n\tWrote 0/8 bytes to /dev/qnbexo/b");
}

TEST(BexoStatus, UnpacksValues) {
  EXPECT_EQ(BexoStatus::toTime(9 << 12 | 5 << 6 | 7), "9:5:7");
  EXPECT_EQ(BexoStatus::toDate(30u << 26 | 12 << 22 | 5 << 17), "12/5/2020");
  EXPECT_EQ(BexoStatus::toFwVersion(0x0210), "2.16");
}

}  // namespace
