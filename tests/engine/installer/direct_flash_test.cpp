/*
 * Runs the flashing of drives that are reached directly, with the function that would send the
 * image replaced by one that records serial numbers. Each test hands a list of drives to flash(),
 * which resets the state, calls dunmarflashTargets and returns the outcome's code. Tests shape a
 * run by wrapping state.dunmar.flash, by changing what the last check before a flash sees, or by
 * adding options and restrictions. The logger and the engineering log live as long as the fixture,
 * so their counts and text add up over several flash() calls in one test.
 */
#include "engine/installer/direct_flash.hpp"

#include <gtest/gtest.h>

#include <csignal>
#include <functional>

#include "engine/runtime/signals.hpp"
#include "tests/support/package_run.hpp"

using namespace KestroComponent;

namespace {

struct DirectFlash : PackageRun, testing::Test {
  DirectFlash() {
    name_image("image.fw");
    write_file("image.fw", image);
    // Takes the place of the real flash. On success it records the serial number and sets the
    // firmware to the component's, which is how a drive looks once the new image runs.
    state.dunmar.flash = [this](DunmarDrive& drive, const std::string& path, const auto& may_be_flashed) {
      EXPECT_EQ(path, folder / "image.fw");
      // The check gets a copy, so on_last_look can change what is seen at the last moment without
      // touching the chosen drive.
      DunmarDrive now = drive;
      on_last_look(now);
      // The check is asked a second time after a refusal, so it must give the same answer when
      // repeated. Only two refusals make the flash fail.
      if (!may_be_flashed(now) && !may_be_flashed(now)) return false;  // a refused attempt can have another one follow
      flashed += drive.serial_number;
      drive.firmware = drive.component_firmware;
      return true;
    };
  }

  static DunmarDrive drive(const std::string& serial, const std::string& firmware = "0001") {
    DunmarDrive drive;
    // Derived from the serial number, so drives with the same serial share an id and others almost
    // surely differ, within 16 bits.
    drive.device_id = static_cast<std::uint16_t>(std::hash<std::string>()(serial));
    drive.serial_number = serial;
    drive.firmware = firmware;
    drive.component_firmware = "0002";
    return drive;
  }

  // Clears what the previous call left, so that one test can flash several times and read each
  // outcome by itself.
  int flash(const std::vector<DunmarDrive>& chosen) {
    flashed.clear();
    state.dunmar.drivesToFlash.clear();
    state.dunmar.outcome = outcomes::NothingToFlash;
    dunmarflashTargets(state, chosen);
    return state.dunmar.outcome.code();
  }

  std::string flashed;  ///< the serial numbers
  std::function<void(DunmarDrive&)> on_last_look = [](DunmarDrive&) {};
  InstallerState state{.run = context};
};

TEST_F(DirectFlash, TellsWhenTheNewFirmwareRuns) {
  EXPECT_EQ(flash({drive("a")}), 20);
  const auto flash_it = state.dunmar.flash;
  state.dunmar.flash = [&](DunmarDrive& drive, const std::string& path, const auto& may_be_flashed) {
    return drive.serial_number == "b" || flash_it(drive, path, may_be_flashed);
  };
  // Drive "b" reports success but keeps firmware 0001, so it waits for a reboot and turns the
  // status from 20 into 21. The report also counts the earlier call: "a" there plus "a" and "c"
  // here make three activated images, and "b" is the one that needs the reboot.
  EXPECT_EQ(flash({drive("a"), drive("b"), drive("c")}), 21);
  EXPECT_EQ(state.dunmar.outcome.text(), "Deferred flashing completed successfully and reboot required");
  EXPECT_EQ(context->logger.generateReport(),
            "3 new FW images have been activated\nReboot needed to activate 1 new FW image");

  PelloxDrive marvell("");
  state.pellox.flash = [](PelloxDrive&, const std::string&, const auto&) { return true; };
  pelloxflashTargets(state, {marvell});
  EXPECT_EQ(state.pellox.outcome.code(), 21) << "its controller changes over at the next reboot only";
}

TEST_F(DirectFlash, GoesOnAfterADriveThatFails) {
  DunmarDrive sick = drive("sick");
  sick.state = names::ATTR_VALUE_STATE_FAILED;
  const auto flash_it = state.dunmar.flash;
  // Covers both ways a flash can go wrong, returning false and throwing. Other drives go on to the
  // fixture's own function.
  state.dunmar.flash = [&](DunmarDrive& drive, const std::string& path, const auto& may_be_flashed) {
    if (drive.serial_number == "throws") throw std::runtime_error("No answer");
    return drive.serial_number != "fails" && flash_it(drive, path, may_be_flashed);
  };
  const struct {
    DunmarDrive drive;
    int status;
    const char* message;
  } cases[] = {
      {sick, 103, "Status: FAILED\nUsually this is because an Array/LUN has become degraded."},
      {drive("fails"), 107, "Device flashing failed to "},
      {drive("throws"), 140, "No answer"},
  };
  for (const auto& [bad, status, message] : cases) {
    // The log keeps growing, so only the text after this point belongs to the current case.
    const std::size_t before = engineering_log().size();
    // The healthy drive comes second and must still be flashed, yet the status stays that of the
    // bad one instead of 20.
    EXPECT_EQ(flash({bad, drive("next")}), status);
    EXPECT_EQ(flashed, "next");
    const std::string log = engineering_log().substr(before);
    EXPECT_NE(log.find("Complete flash, status " + std::to_string(status)), std::string::npos) << log;
    EXPECT_NE(log.find(message), std::string::npos) << log;
  }
  // One event for each of the three cases, since the logger is not reset between them.
  EXPECT_EQ(context->logger.eventCount(ComponentLogger::flash_failed), 3);

  // The option lifts the refusal of a failed drive, so the status goes from 103 to 20.
  add_option("--force-ignore-bad-dev-status");
  EXPECT_EQ(flash({sick}), 20);
}

/// They are asked once more right before their flash.
TEST_F(DirectFlash, LeavesAloneWhatHasChangedSinceTheChoice) {
  // Each change hits only the copy seen by the last check; the choice was made with serial "a" and
  // firmware 0001. A serial that merely grew, "a" to "a and more", still passes as the same drive,
  // but an empty or different one is refused with 103. Firmware that has meanwhile reached 0002 or
  // 0003 ends with 2 or 3, as if it had been so at the choice.
  const struct {
    void (*change)(DunmarDrive& drive);
    int status;
  } cases[] = {
      {[](DunmarDrive& drive) { drive.serial_number += " and more"; }, 20},
      {[](DunmarDrive& drive) { drive.serial_number = ""; }, 103},
      {[](DunmarDrive& drive) { drive.serial_number = "b"; }, 103},
      {[](DunmarDrive& drive) { drive.tree_model = "OTHER"; }, 103},
      {[](DunmarDrive& drive) { drive.state = names::ATTR_VALUE_STATE_FAILED; }, 103},
      {[](DunmarDrive& drive) { drive.firmware = "0000"; }, 103},  // which TASK.xml forbids
      {[](DunmarDrive& drive) { drive.firmware = "0002"; }, 2},
      {[](DunmarDrive& drive) { drive.firmware = "0003"; }, 3},
  };
  // The drive is chosen with 0001, which this restriction allows, so it can only take effect on
  // the last look, when the firmware reads 0000.
  restrict("<expr operator='eq' lhs='device:PhysicalDriveAttrFirmware' rhs='0000'/>");
  for (const auto& [change, status] : cases) {
    on_last_look = change;
    EXPECT_EQ(flash({drive("a")}), status);
    EXPECT_EQ(flashed, status == 20 ? "a" : "");
  }
}

TEST_F(DirectFlash, SendsNothingButAnImage) {
  write_file("empty.fw", "");
  // An empty name, a directory, a file without a byte and a file that doesn't exist all end with
  // 107 before any drive is recorded as flashed.
  for (const char* name : {"", ".", "empty.fw", "missing.fw"}) {
    name_image(name);
    EXPECT_EQ(flash({drive("a")}), 107) << name;
    EXPECT_EQ(flashed, "") << name;
  }
}

TEST_F(DirectFlash, LeavesAloneWhatNobodyInsistsOn) {
  const DunmarDrive current = drive("current ", "0002"), newer = drive("newer ", "0003"), old = drive("old ");
  EXPECT_EQ(flash({}), 0);
  EXPECT_EQ(flash({current}), 2);
  // One newer drive is enough to turn 2 into 3 when nothing gets flashed.
  EXPECT_EQ(flash({newer, current}), 3);
  EXPECT_EQ(flashed, "");
  EXPECT_EQ(flash({newer, current, old, old}), 20);
  EXPECT_EQ(flashed, "old ") << "and nobody twice whom the package names twice";
  add_option("--downgrade");
  // The option brings in the newer drive, but one that already has the package's version is still
  // passed over.
  EXPECT_EQ(flash({newer, current, old}), 20);
  EXPECT_EQ(flashed, "newer old ");
}

TEST_F(DirectFlash, IsInterruptedBetweenDrivesOnly) {
  // Must exist before the signal is raised, because the default action of SIGTERM would end the
  // test process.
  const StopSignals signals;
  const auto flash_it = state.dunmar.flash;
  state.dunmar.flash = [&](DunmarDrive& drive, const std::string& path, const auto& may_be_flashed) {
    // The signal arrives while "a" is being flashed. That flash is completed, "b" is never
    // started, and the run ends with 102.
    raise(SIGTERM);
    return flash_it(drive, path, may_be_flashed);
  };
  EXPECT_EQ(flash({drive("a"), drive("b")}), 102);
  EXPECT_EQ(flashed, "a");
  EXPECT_EQ(context->logger.eventCount(ComponentLogger::flash_interrupted), 1);
}

}  // namespace
