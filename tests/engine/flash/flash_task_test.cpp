#include "engine/flash/flash_task.hpp"

#include <gtest/gtest.h>

#include <functional>

#include "tests/support/package_run.hpp"

using namespace KestroComponent;
using namespace outcomes;

namespace {

class TestTask : public FlashTask {
 public:
  using Flash = std::function<Outcome(TestTask&, const std::string& id)>;

  TestTask(const PackageRun& run, Devices devices, Flash flash)
      : FlashTask(run.context, std::move(devices)), flash_(std::move(flash)) {}

  using FlashTask::getFirmwareImageFor;

 private:
  Outcome tryFlashDevice(hal::FlashDeviceBase& device) override { return flash_(*this, device.getID()); }

  Flash flash_;
};

class FlashTasks : public PackageRun, public testing::Test {
 protected:
  FlashTasks() {
    for (const char* id : {"a", "b", "c"}) add_drive(id);
    take_inventory();
  }

  unsigned events(ComponentLogger::EventType type) const { return context->logger.eventCount(type); }

  FlashTask::Devices all() const { return {device("a"), device("b"), device("c")}; }
};

TEST_F(FlashTasks, KeepsTheWorstOutcomeWhateverIsThrown) {
  struct Case {
    std::function<Outcome()> outcome;
    int status;
    std::string error;
  };
  const Case cases[] = {
      {[] { return ImmediateFlashSuccess; }, 21, "Deferred flashes will be performed on next system reboot"},
      {[] { return Outcome(FlashFailed) << "no"; }, 107, "Flash failed\n\tno"},
      {[]() -> Outcome { throw std::runtime_error("surprise"); }, 140, "surprise"},
      {[]() -> Outcome { throw InternalErrorException() << "no way"; }, 150, "Internal error\n\tno way"},
  };
  for (const Case& each : cases) {
    TestTask task(*this, all(),
                  [&](TestTask&, const std::string& id) { return id == "b" ? each.outcome() : DeferredFlashSuccess; });
    task.run();
    EXPECT_EQ(task.outcome().code(), each.status);
    EXPECT_EQ(task.outcome().text(), each.error);
  }
  EXPECT_EQ(events(ComponentLogger::reboot_needed), 8u);
  EXPECT_EQ(events(ComponentLogger::activated), 1u);
  EXPECT_EQ(events(ComponentLogger::flash_failed), 3u);
  EXPECT_NE(terminal().find("Flashing Drive"), std::string::npos) << terminal();
}

TEST_F(FlashTasks, FlashesNoDeviceThatIsGoneOrNotWell) {
  hardware->devices.erase("a");
  hardware->on_call = [&](const std::string& call) {
    if (call == "reenumerate b") hardware->devices["b"].attributes[names::ATTR_NAME_STATUS] = "failed";
  };
  std::string flashed;
  TestTask task(*this, all(), [&](TestTask&, const std::string& id) {
    flashed += id;
    return ImmediateFlashSuccess;
  });
  task.run();
  EXPECT_EQ(flashed, "c");
  EXPECT_EQ(task.outcome().code(), 103);
  EXPECT_EQ(task.outcome().text(), "Cancelled queued flashes, if any\n\tDevice is no longer detected on system.");
}

TEST_F(FlashTasks, FlashesNoDeviceThatHasComeToBeForbidden) {
  restrict("<expr operator='eq' lhs='device:PhysicalDriveAttrFirmware' rhs='0000'/>");
  hardware->on_call = [&](const std::string& call) {
    if (call == "reenumerate b") hardware->devices["b"].attributes[names::ATTR_NAME_FIRMWARE_REVISION] = "0000";
  };
  std::string flashed;
  TestTask task(*this, all(), [&](TestTask&, const std::string& id) {
    flashed += id;
    return ImmediateFlashSuccess;
  });
  task.run();
  EXPECT_EQ(flashed, "ac");
  EXPECT_EQ(task.outcome().text(), "Cancelled queued flashes, if any\n\tNot here");
}

TEST_F(FlashTasks, ReportsADeviceThatCannotBeReportedOn) {
  hal::FlashDeviceBase stray("stray", nullptr);
  TestTask task(*this, {&stray}, [](TestTask&, const std::string&) { return ImmediateFlashSuccess; });
  task.run();
  EXPECT_EQ(task.outcome().code(), 150);
}

TEST_F(FlashTasks, EndsTheFlashThatAnInterruptMeets) {
  std::string flashed;
  TestTask task(*this, all(), [&](TestTask&, const std::string& id) {
    raise(SIGTERM);
    flashed += id;
    return DeferredFlashSuccess;
  });
  {
    const StopSignals signals;
    task.run();
  }
  EXPECT_EQ(flashed, "a");
  EXPECT_EQ(task.outcome().code(), 102);
  EXPECT_EQ(task.outcome().text(), "Flashing interrupted");
  EXPECT_EQ(events(ComponentLogger::flash_interrupted), 2u);
}

TEST_F(FlashTasks, ReadsTheImageOnceAndWhole) {
  TestTask task(*this, all(), [&](TestTask& self, const std::string& id) {
    const auto bytes = self.getFirmwareImageFor(*device(id));
    EXPECT_EQ(std::string(bytes.begin(), bytes.end()), image);
    write_file("746469736b00.bin", "");
    return ImmediateFlashSuccess;
  });
  task.run();
  EXPECT_EQ(task.outcome().code(), 20) << task.outcome().text();

  TestTask late(*this, all(), [&](TestTask& self, const std::string& id) {
    self.getFirmwareImageFor(*device(id));
    return ImmediateFlashSuccess;
  });
  late.run();
  EXPECT_EQ(late.outcome().text(), "Internal error\n\tFailed to read FW Image");
}

TEST_F(FlashTasks, PausesTheController) {
  TestTask(*this, all(), [](TestTask&, const std::string&) { return ImmediateFlashSuccess; }).run();
  EXPECT_EQ(hardware->calls[1], "BMIC_PauseBackgroundActivity adapter");
  EXPECT_EQ(hardware->calls.back(), "BMIC_ResumeBackgroundActivity adapter");
}

}  // namespace
