#include "engine/flash/flash_task.hpp"

#include <gtest/gtest.h>

#include <functional>

#include "tests/support/package_run.hpp"

using namespace KestroComponent;

namespace {

class TestTask : public FlashTask {
 public:
  using Flash = std::function<void(TestTask&, const std::string& id)>;

  TestTask(const PackageRun& run, Devices devices, Flash flash)
      : FlashTask(run.context, std::move(devices)), flash_(std::move(flash)) {}

  using FlashTask::getFirmwareImageFor;

 private:
  void tryFlashDevice(hal::FlashDeviceBase& device) override { flash_(*this, device.getID()); }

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
    std::function<void()> outcome;
    int status;
    std::string error;
  };
  const Case cases[] = {
      {[] { throw ImmediateFlashSuccessException(); }, 21, "Deferred flashes will be performed on next system reboot"},
      {[] { throw FlashFailedException() << "no"; }, 107, "Flash failed\n\tno"},
      {[] { throw std::runtime_error("surprise"); }, 140, "surprise"},
      {[] {}, 150, "Internal error\n\tFlash did not report any status"},
  };
  for (const Case& each : cases) {
    TestTask task(*this, all(), [&](TestTask&, const std::string& id) {
      if (id == "b") each.outcome();
      if (id != "b") throw DeferredFlashSuccessException();
    });
    task.run();
    EXPECT_EQ(task.exitStatus(), each.status);
    EXPECT_EQ(task.errorStr(), each.error);
  }
  EXPECT_EQ(events(ComponentLogger::reboot_needed), 8u);
  EXPECT_EQ(events(ComponentLogger::activated), 1u);
  EXPECT_EQ(events(ComponentLogger::flash_failed), 3u);
  EXPECT_NE(terminal().find("Flashing Drive"), std::string::npos) << terminal();
}

TEST_F(FlashTasks, FlashesNoDeviceThatIsGoneOrNotWell) {
  hardware->on_call = [&](const std::string& call) {
    if (call == "reenumerate a") hardware->devices.erase("a");
    if (call == "reenumerate b") hardware->devices["b"].attributes[names::ATTR_NAME_STATUS] = "failed";
  };
  std::string flashed;
  TestTask task(*this, all(), [&](TestTask&, const std::string& id) {
    flashed += id;
    throw ImmediateFlashSuccessException();
  });
  task.run();
  EXPECT_EQ(flashed, "c");
  EXPECT_EQ(task.exitStatus(), 103);
  EXPECT_EQ(task.errorStr(),
            "Cancelled queued flashes, if any\n\tDevice is no longer detected on system.\n"
            "Cancelled queued flashes, if any\n\tThe device status is no longer OK.\n");
}

TEST_F(FlashTasks, ReportsADeviceThatCannotBeReportedOn) {
  hal::FlashDeviceBase stray("stray", nullptr);
  TestTask task(*this, {&stray}, [](TestTask&, const std::string&) {});
  task.run();
  EXPECT_EQ(task.exitStatus(), 150);
}

TEST_F(FlashTasks, EndsTheFlashThatAnInterruptMeets) {
  std::string flashed;
  TestTask task(*this, all(), [&](TestTask&, const std::string& id) {
    raise(SIGTERM);
    flashed += id;
    throw DeferredFlashSuccessException();
  });
  {
    const StopSignals signals;
    task.run();
  }
  EXPECT_EQ(flashed, "a");
  EXPECT_EQ(task.exitStatus(), 102);
  EXPECT_EQ(task.errorStr(), "Flashing interrupted");
  EXPECT_EQ(events(ComponentLogger::flash_interrupted), 2u);
}

TEST_F(FlashTasks, ReadsTheImageOnceAndWhole) {
  TestTask task(*this, all(), [&](TestTask& self, const std::string& id) {
    const auto bytes = self.getFirmwareImageFor(*device(id));
    EXPECT_EQ(std::string(bytes.begin(), bytes.end()), image);
    write_file("746469736b00.bin", "");
    throw ImmediateFlashSuccessException();
  });
  task.run();
  EXPECT_EQ(task.exitStatus(), 20) << task.errorStr();

  TestTask late(*this, all(), [&](TestTask& self, const std::string& id) { self.getFirmwareImageFor(*device(id)); });
  late.run();
  EXPECT_EQ(late.errorStr(), "Internal error\n\tFailed to read FW Image");
}

TEST_F(FlashTasks, PausesTheController) {
  TestTask(*this, all(), [](TestTask&, const std::string&) { throw ImmediateFlashSuccessException(); }).run();
  EXPECT_EQ(hardware->calls[1], "BMIC_PauseBackgroundActivity adapter");
  EXPECT_EQ(hardware->calls.back(), "BMIC_ResumeBackgroundActivity adapter");
}

}  // namespace
