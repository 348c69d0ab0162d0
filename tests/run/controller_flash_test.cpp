// The flash of a controller that something befalls on the way.
#include <gtest/gtest.h>

#include <sstream>

#include "engine/flash/host_flash_task.hpp"
#include "engine/hal/attribute_cache.hpp"
#include "engine/hal/open_storage.hpp"
#include "engine/installer/run_files.hpp"
#include "engine/runtime/extensions.hpp"
#include "simulator/firmware.hpp"
#include "simulator/kestro_array.hpp"
#include "tests/run/drive_package.hpp"
#include "tests/support/impatient.hpp"

using namespace KestroComponent;

namespace {

/// A controller that the engine has found and is about to flash.
struct Found {
  // The directory must be set before the component file is parsed, and the storage must be open
  // before the inventory, which is read through it.
  Found() {
    run->directory = SOURCE_FOLDER "/sample/controller";
    parseComponentXmlFile(*run);
    run->hardware = std::make_shared<hal::StorageApiExtension>(hal::open_storage(nullptr));
    run->system.refreshHardwareInventory(*run->hardware);
  }

  // Members are built in this order and destroyed in reverse. So the simulated host exists before
  // the storage is opened and outlasts the run, and the stream outlasts the logger that was given
  // it.
  const Machine machine{"controller firmware=5.00", "sas-drive"};
  std::ostringstream terminal;
  const std::shared_ptr<RunContext> run{new RunContext{.logger = ComponentLogger(terminal, terminal)}};
};

// Takes the first child of the device tree, so the inventory must have found a flashable device
// there.
HostFlashTask task_for(const Found& found) {
  const auto& devices = found.run->system.getDeviceTree()->getChildren();
  return {found.run, {dynamic_cast<hal::FlashDeviceBase*>(*devices.begin())}};
}

TEST(ControllerFlash, DoesNotBeginWhenTheControllerIsGone) {
  const Found found;
  HostFlashTask task = task_for(found);
  // The task is made while the controller is still listed. Only then does an empty host take its
  // place, and the new enumeration lets the storage notice.
  const Machine without_it{};
  found.run->hardware->reenumerate();
  task.run();
  EXPECT_EQ(task.outcome().code(), 103);
  EXPECT_NE(task.outcome().text().find("Device is no longer detected on system."), std::string::npos)
      << task.outcome().text();
}

/// Whenever that happens, it leaves its controller as it found it.
TEST(ControllerFlash, ThatIsGivenUpLetsTheControllerGoOnWithItsOwnWork) {
  bool given_up = true;
  // Each round hands the watch a number one higher, until a run gets through. An Abandoned skips
  // the line that clears the flag, so the loop goes on.
  for (int calls = 1; given_up; ++calls) {
    SCOPED_TRACE(calls);
    const Found found;
    HostFlashTask task = task_for(found);
    Impatient watch(calls);
    try {
      // Its scope is the try block, so the watch on this thread is over, by return or by
      // exception, before the traffic is examined.
      const host::Watched thread(watch);
      task.run();
      given_up = false;
      EXPECT_EQ(task.outcome().code(), 21) << found.terminal.str();
    } catch (const host::Abandoned&) {
    }
    // A pause, 0x98, counts up and its end, 0x99, counts down. A run abandoned before its pause
    // gives 0, and one abandoned later must still send the 0x99: 1 - 1 = 0.
    int pauses = 0;
    for (const simulator::Passage& passage : found.machine->traffic.log())
      pauses += simulator::bmic(0x98)(passage) - simulator::bmic(0x99)(passage);
    EXPECT_EQ(pauses, 0);
  }
}

/// Nobody knows whether it has ended.
TEST(ControllerFlash, WarnsOfARebootWhileTheFirmwareMayStillBeWritten) {
  const Found found;
  HostFlashTask task = task_for(found);
  found.machine->traffic.disturb(simulator::Fault::timed_out, simulator::bmic(0xF7));
  task.run();
  EXPECT_EQ(task.outcome().code(), 107);
  EXPECT_NE(task.outcome().text().find("Don't reboot the host yet"), std::string::npos) << task.outcome().text();
}

/// A package for controllers and the drives behind them.
class ControllerAndDrives : public DrivePackage {
 protected:
  ControllerAndDrives() : DrivePackage("controller") {
    // The whole text is read before the same file is opened for writing, which empties it. Only
    // the copy in the temporary folder changes.
    std::ostringstream text;
    text << std::ifstream(folder / "CP000001.xml").rdbuf();
    std::ofstream(folder / "CP000001.xml") << Extensions::String::replaceAll(
        text.str(), "</sw_keys>",
        "<sw_keys_and><sw_key name='SAS900'><sw_key_expectedpath>firmware:sd:SAS</sw_key_expectedpath></sw_key>"
        "</sw_keys_and></sw_keys>");
    const simulator::Bytes image = simulator::firmware_image("sas-drive", "5.20", 4096);
    std::ofstream(folder / "746469736b0069534153393030.bin", std::ios::binary)
        .write(reinterpret_cast<const char*>(image.data()), std::ssize(image));
  }
};

/// The first drive has just been asked for its mode page when it does. It is waited for once, and not again for each
/// drive.
TEST_F(ControllerAndDrives, DoNotHoldUpTheRunWhenTheControllerDies) {
  const std::string drive = "sas-drive firmware=5.10\n";
  const Machine machine{"controller firmware=5.00", drive + drive + drive};
  // Both flags stay set once they are set. The first 0x5A after a 0xF7 is lost, and so is whatever
  // follows it.
  bool is_flashed = false, is_dead = false;
  machine->traffic.disturb(
      simulator::Fault::timed_out,
      [&](const simulator::Passage& passage) {
        is_flashed = is_flashed || simulator::bmic(0xF7)(passage);
        is_dead = is_dead || (is_flashed && simulator::scsi(0x5A)(passage));
        return is_dead;
      },
      1'000'000);
  const auto start = machine->steady_now();
  EXPECT_EQ(run({"--silent"}), 7) << output;
  // Without this, a run that never reached the drives could pass.
  EXPECT_TRUE(is_dead);
  EXPECT_LT(machine->steady_now() - start, std::chrono::minutes(20));
}

}  // namespace
