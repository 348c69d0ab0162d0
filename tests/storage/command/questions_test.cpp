#include "storage/command/questions.hpp"

#include <gtest/gtest.h>

#include "storage/command/scsi_commands.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/scripted_device.hpp"

namespace {

TEST(DriveQuestions, ArePutOnceAndNotToADriveThatLetOneRunOutOfTime) {
  const Machine machine{};
  ScriptedDevice drive;
  DriveQuestions patient, impatient(std::chrono::seconds(0));
  for (DriveQuestions* questions : {&patient, &impatient}) {
    drive.sent.clear();
    drive.answers = {Answer{.sent = false}};
    for (const unsigned run : {1, 1, 2}) {
      questions->ask<VPDPage80>(drive, run);
      questions->ask<VPDPageD0>(drive, run);
    }
    EXPECT_EQ(drive.sent.size(), questions == &patient ? 4 : 3);
  }
}

}  // namespace
