#include "engine/installer/direct_flash.hpp"

#include <gtest/gtest.h>

#include <csignal>

#include "engine/installer/options.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/signals.hpp"
#include "tests/support/package_run.hpp"

using namespace KestroComponent;

namespace {

struct DirectFlash : PackageRun, testing::Test {
  DirectFlash() {
    name_image("image.fw");
    write_file("image.fw", image);
    state.dunmar.flash = [this](DunmarDrive& drive, const std::string& path) {
      EXPECT_EQ(path, folder / "image.fw");
      flashed += drive.serial_number;
      drive.firmware = drive.component_firmware;
      return true;
    };
  }

  void name_image(const std::string& name) const {
    context->component.parse(
        Extensions::String::replaceAll(description, "</component>",
                                       "<payload><Devices><Device><FirmwareImages><FileName>" + name +
                                           "</FileName></FirmwareImages></Device></Devices></payload></component>"));
  }

  static DunmarDrive drive(const std::string& serial, const std::string& action = "upgrade") {
    DunmarDrive drive;
    drive.serial_number = serial;
    drive.firmware = "0001";
    drive.component_firmware = "0002";
    drive.action = action;
    return drive;
  }

  int flash(const std::vector<DunmarDrive>& chosen) {
    flashed.clear();
    state.dunmar.drivesToFlash.clear();
    state.dunmar.outcome = outcomes::NothingToFlash;
    dunmarflashTargets(state, chosen);
    return state.dunmar.outcome.code();
  }

  void add_option(const char* option) const {
    const char* const words[] = {"CP000001.zvexe", option};
    EXPECT_FALSE(parseCommandLineOptions(*context, 2, words));
  }

  std::string flashed;  ///< the serial numbers
  InstallerState state{.run = context};
};

TEST_F(DirectFlash, TellsWhenTheNewFirmwareRuns) {
  EXPECT_EQ(flash({drive("a")}), 20);
  const auto flash_it = state.dunmar.flash;
  state.dunmar.flash = [&](DunmarDrive& drive, const std::string& path) {
    return drive.serial_number == "b" || flash_it(drive, path);
  };
  EXPECT_EQ(flash({drive("a"), drive("b"), drive("c")}), 21);
  EXPECT_EQ(state.dunmar.outcome.text(), "Deferred flashing completed successfully and reboot required");
  EXPECT_EQ(context->logger.generateReport(),
            "3 new FW images have been activated\nReboot needed to activate 1 new FW image");

  PelloxDrive marvell("");
  state.pellox.flash = [](PelloxDrive&, const std::string&) { return true; };
  pelloxflashTargets(state, {marvell});
  EXPECT_EQ(state.pellox.outcome.code(), 21) << "its controller changes over at the next reboot only";
}

TEST_F(DirectFlash, GoesOnAfterADriveThatFails) {
  DunmarDrive sick = drive("sick");
  sick.state = names::ATTR_VALUE_STATE_FAILED;
  const auto flash_it = state.dunmar.flash;
  state.dunmar.flash = [&](DunmarDrive& drive, const std::string& path) {
    if (drive.serial_number == "throws") throw std::runtime_error("No answer");
    return drive.serial_number != "fails" && flash_it(drive, path);
  };
  const struct {
    DunmarDrive drive;
    int status;
    const char* message;
  } cases[] = {
      {sick, 103, "Usually this is because an Array/LUN has become degraded."},
      {drive("fails"), 107, "Device flashing failed to "},
      {drive("throws"), 140, "No answer"},
  };
  for (const auto& [bad, status, message] : cases) {
    const std::size_t before = engineering_log().size();
    EXPECT_EQ(flash({bad, drive("next")}), status);
    EXPECT_EQ(flashed, "next");
    const std::string log = engineering_log().substr(before);
    EXPECT_NE(log.find("Complete flash, status " + std::to_string(status)), std::string::npos) << log;
    EXPECT_NE(log.find(message), std::string::npos) << log;
  }
  EXPECT_EQ(context->logger.eventCount(ComponentLogger::flash_failed), 3);

  add_option("--force-ignore-bad-dev-status");
  EXPECT_EQ(flash({sick}), 20);
}

TEST_F(DirectFlash, SendsNothingButAnImage) {
  write_file("empty.fw", "");
  for (const char* name : {"", ".", "empty.fw", "missing.fw"}) {
    name_image(name);
    EXPECT_EQ(flash({drive("a")}), 107) << name;
    EXPECT_EQ(flashed, "") << name;
  }
}

TEST_F(DirectFlash, LeavesAloneWhatNobodyInsistsOn) {
  const DunmarDrive current = drive("current ", "rewrite"), newer = drive("newer ", "downgrade"), old = drive("old ");
  EXPECT_EQ(flash({}), 0);
  EXPECT_EQ(flash({current}), 2);
  EXPECT_EQ(flash({newer, current}), 3);
  EXPECT_EQ(flashed, "");
  EXPECT_EQ(flash({newer, current, old}), 20);
  EXPECT_EQ(flashed, "old ");
  add_option("--downgrade");
  EXPECT_EQ(flash({newer, current, old}), 20);
  EXPECT_EQ(flashed, "newer old ");
}

TEST_F(DirectFlash, IsInterruptedBetweenDrivesOnly) {
  const StopSignals signals;
  const auto flash_it = state.dunmar.flash;
  state.dunmar.flash = [&](DunmarDrive& drive, const std::string& path) {
    raise(SIGTERM);
    EXPECT_EQ(StopSignals::last(), 0) << "not within a drive's flash";
    return flash_it(drive, path);
  };
  EXPECT_EQ(flash({drive("a"), drive("b")}), 102);
  EXPECT_EQ(flashed, "a");
  EXPECT_EQ(context->logger.eventCount(ComponentLogger::flash_interrupted), 1);
}

}  // namespace
