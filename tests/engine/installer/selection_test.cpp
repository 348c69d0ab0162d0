/*
 * Checks how candidates for a flash become the targets of a run, either by a person's answer at
 * the menu or by a selection file. The fixture holds one drive as a candidate, and tests add
 * drives of other kinds to the same state. Answers are fed in through std::cin while the menu is
 * caught from the standard output. For files, the test writes a discovery file from the state,
 * edits its text and feeds it back, so writer and reader are checked together.
 */
#include "engine/installer/selection.hpp"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <sstream>

#include "engine/installer/discovery.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/files.hpp"
#include "tests/support/package_run.hpp"

using namespace KestroComponent;
using FlashType = hal::FlashDeviceBase::FlashType;

namespace {

struct Selection : PackageRun, testing::Test {
  // The order matters: the drive has to be there before the inventory is taken, and device() is
  // asked for it after that.
  Selection() {
    hardware->failing = {"NVME_NDU_Check"};
    add_drive("drive");
    take_inventory();
    state.flashCandidates = {device("drive")};
  }

  /// What a person chooses who answers like this.
  FlashTargets answer(const std::string& text) {
    std::istringstream input(text);
    // The buffer has to be put back before this function returns, since the input stream lives no
    // longer than that.
    std::streambuf* const console = std::cin.rdbuf(input.rdbuf());
    testing::internal::CaptureStdout();
    FlashTargets targets = userSelectFlashTargets(state);
    shown = testing::internal::GetCapturedStdout();
    std::cin.rdbuf(console);
    return targets;
  }

  InstallerState state{.run = context};
  std::string shown;
};

TEST_F(Selection, MenuHoldsDrivesOfAllKinds) {
  DunmarDrive megaraid;
  megaraid.model = "M1";
  megaraid.firmware = "AB01";
  megaraid.controller.model = "RAID 9";
  PelloxDrive marvell("Model: N1\nSlot ID: 2\nFirmware version: CD01");
  state.dunmar.candidateDrives = {megaraid, megaraid};
  state.pellox.candidateDrives = {marvell};
  // The numbers run on through the three lists: 1 is the fixture's drive, 2 and 3 are the megaraid
  // drives and 4 is the marvell one. Choosing 1 and 4 leaves 2 and 3, which are counted as refused
  // by the user.
  const FlashTargets targets = answer("1,4\n");
  EXPECT_EQ(shown,
            "1) XY100 Drive Sdrive (Generic HBA  in Slot ) (0001)\n"
            "2) M1 Drive 0:0:0 (RAID 9 in Slot 0)(AB01)\n"
            "3) M1 Drive 0:0:0 (RAID 9 in Slot 0)(AB01)\n"
            "4) N1 NVME HBA PCIe Data Center SSD in slot 2 (CD01)\n"
            "Select which devices to flash [#,#-#,(A)ll,(N)one]> ");
  EXPECT_EQ(targets.devices, state.flashCandidates);
  EXPECT_EQ(targets.dunmar.size(), 0);
  EXPECT_EQ(targets.pellox.size(), 1);
  EXPECT_EQ(context->logger.eventCount(ComponentLogger::refused_by_user), 2);
}

TEST_F(Selection, NobodyIsAskedWhenThereIsNothingToChoose) {
  state.flashCandidates.clear();
  EXPECT_TRUE(answer("").devices.empty());
  EXPECT_EQ(shown, "");
}

TEST_F(Selection, FileCanHaveAllDevicesWaitForAReboot) {
  constexpr FlashType ndu = FlashType::ndu, deferred = FlashType::deferred;
  const char *const only_at_once = "8", *const either_way = "11";
  // The type is what the drive should end up with after it was told "ndu" and the file gave its
  // answer.
  const struct {
    bool online;
    const char* modes;
    const char* answer;
    FlashType type;
  } cases[] = {
      {true, only_at_once, "true", deferred},  // a system at work isn't disturbed
      {false, only_at_once, "true", ndu},
      {false, either_way, "true", deferred},
      {true, either_way, "false", ndu},
  };
  const std::string path = folder / "file.xml";
  hal::FlashDeviceBase* const drive = device("drive");
  for (const auto& [online, modes, answer, type] : cases) {
    // The variable stands for a system that isn't at work; without it the system counts as online.
    online ? unsetenv("ZIDOVUD") : setenv("ZIDOVUD", "1", 1);
    hardware->devices["drive"].attributes[names::PhysicalDriveAttrFastWrBufModes] = modes;
    // The round before may have left the drive on deferred, so it is set back before the file is
    // written.
    drive->setFlashType(ndu, true);
    generateDiscoveryFile(state, path);
    // Each "false" in quotes becomes the answer. Where the answer is "false" itself, the file is
    // read just as it was written.
    SelectionXmlHandler selection;
    selection.parse(
        Extensions::String::replaceAll(*FileManager::FileHandler(path, FileManager::FileHandler::Mode::read).read(),
                                       "\"false\"", std::string("\"") + answer + "\""));
    EXPECT_EQ(userSelectXmlFlashTargets(state, selection), state.flashCandidates);
    EXPECT_EQ(drive->getFlashType(), type) << online << modes << answer;
  }
  // The environment belongs to the whole process, so a later test would otherwise run as if
  // offline.
  unsetenv("ZIDOVUD");
  EXPECT_NE(engineering_log().find("does not support deferred flash - will flash immediate since system is offline"),
            std::string::npos);
}

}  // namespace
