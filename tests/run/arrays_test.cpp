// Whole runs of a package for drives that are in arrays: what it lists, which it offers, and why not the others.
#include "simulator/enclosure.hpp"
#include "simulator/kestro_array.hpp"
#include "tests/run/drive_package.hpp"

namespace {

TEST_F(DrivePackage, ListsArraysWithTheDrivesThatTheyAreMadeOf) {
  const Machine machine{R"(
    controller
    enclosure
    sas-drive
    sas-drive
    sas-drive
    sas-drive bay=9
    enclosure
    sas-drive
    sas-drive
    sas-drive
    logical-drive raid=5 drives="1-4 5" spares=6 name=DATA
    logical-drive raid=50 drives="1-4 5" state=expanding)"};
  const std::string listing = inventory();
  const std::size_t begin = listing.find("Array | Drives"), end = listing.find("Model |", begin);
  EXPECT_EQ(listing.substr(begin, end - begin), R"(Array | Drives | Spares | Status | LUN | RAID | Name | LUN Status |
A | 1I:1:1-3,9 1I:2:1 | 1I:2:2 | OK | 0 | 5 | DATA | OK |
| | | | 1 | 50 | | EXPANDING |
)");

  const auto about_two = [](const simulator::Passage& asked) {
    return simulator::bmic(0x15)(asked) && asked.block.at(2) < 2;
  };
  machine->traffic.disturb(simulator::Fault::timed_out, about_two, 1000);
  EXPECT_NE(inventory().find("\nA | 1I:1:3,9 1I:2:1 +2 | 1I:2:2 |"), std::string::npos) << output;
}

/// The drives of an array that isn't well are left alone, its spares as well, and the run says what is to blame.
TEST_F(DrivePackage, OffersNoDriveThatItsArrayCannotSpare) {
  const std::string controller = " (Kestro Array ZANTRO 0800 in Slot 1)",
                    first = "\n * Drive 1I:1:1" + controller + "\n   Status of ",
                    array = first + "Array A" + controller + ": ", lun = first + "LUN 0 ()" + controller + ": ",
                    third = first + "Drive 1I:1:3" + controller + ": ";
  const struct {
    std::string reason, state, drive = "", spare = "", more = "";
  } cases[] = {
      {"", "ok"},
      {"", "ok", "state=predicts-failure"},
      {lun + "FAILED", "failed"},
      {lun + "NOT_CONFIGURED", "not-configured"},
      {lun + "INTERIM_RECOVERY", "degraded"},
      {lun + "READY_FOR_RECOVERY", "ready-for-rebuild"},
      {third + "REBUILDING", "rebuilding"},
      {lun + "WRONG_DRIVE_REPLACED", "wrong-drive-replaced"},
      {lun + "DRIVE_IMPROPERLY_CONNECTED", "drive-not-connected"},
      {lun + "HARDWARE_IS_OVERHEATING", "overheating"},
      {lun + "HARDWARE_HAS_OVERHEATED", "overheated"},
      {lun + "EXPANDING", "expanding"},
      {lun + "NOT_YET_AVAILABLE", "not-available"},
      {lun + "QUEUED_FOR_EXPANSION", "expansion-queued"},
      {lun + "DISABLED_FROM_SCSI_ID_CONFLICT", "id-conflict"},
      {lun + "EJECTED", "ejected"},
      {array + "HAS_ERASING_DRIVE", "erasing"},
      {array + "HAS_INITIALIZING_LOGICAL_DRIVE", "initializing"},
      {array + "HAS_INITIALIZING_LOGICAL_DRIVE", "initialization-queued"},
      {lun + "ENCRYPTED_VOLUME_WITHOUT_KEY", "encrypted-without-key"},
      {lun + "PLAINTEXT_VOLUME_REJECTED_IN_ENCRYPTING_MODE", "plaintext-rejected"},
      {lun + "ENCRYPTION_MIGRATION", "encryption-migration"},
      {lun + "ENCRYPTED_VOLUME_REKEYING", "rekeying"},
      {lun + "ENCRYPTED_VOLUME_ENCRYPTION_OFF", "encryption-off"},
      {lun + "VOLUME_ENCODE_REQUESTED", "encoding-requested"},
      {lun + "ENCRYPTED_VOLUME_REKEY_REQUESTED", "rekeying-requested"},
      {lun + "UNSUPPORTED_ON_THIS_CONTROLLER", "unsupported"},
      {lun + "SED_LOCKED", "drives-locked"},
      {array + "HAS_LOGICAL_DRIVE_WITH_SED_QUAL_STATUS", "drives-qualifying"},
      {array + "HAS_LOGICAL_DRIVE_WITH_SED_QUAL_STATUS", "drives-not-qualified"},
      {lun + "MANAGED_SED_LOCKED", "managed-drives-locked"},
      {lun + "UNKNOWN", "unknown"},
      {array + "HAS_FAILED_PHYSICAL_DRIVE", "ok", "state=failed"},
      {array + "HAS_ERASING_DRIVE", "ok", "state=erasing"},
      {array + "SPARE_DRIVE_SIZE_TOO_SMALL", "ok", "", "size=800"},
      {array + "UNKNOWN (its spare 1I:1:4 is missing or doesn't tell its size)", "ok", "", "size=0"},
      {first + "Drive 1I:1:4" + controller + ": FAILED", "ok", "", "state=failed"},
      {array + "LOGICAL_DRIVES_NOT_CONTIGUOUS", "ok", "", "", "logical-drive drives=1-3 gap=24"},
      {first + "LUN 1 ()" + controller + ": EXPANDING", "ok", "", "", "logical-drive drives=1-3 state=expanding"},
  };
  for (const auto& [reason, state, drive, spare, more] : cases) {
    SCOPED_TRACE(state + drive + spare + more);
    const Machine machine{
        "controller\nenclosure\nsas-drive\nsas-drive " + drive,    "sas-drive", "sas-drive " + spare, "sas-drive",
        "logical-drive raid=5 drives=1-3 spares=4 state=" + state, more};
    const Drives all = {"1I:1:1 SA01", "1I:1:2 SA01", "1I:1:3 SA01", "1I:1:4 SA01", "1I:1:5 SA01"};
    EXPECT_EQ(discovery(), reason.empty() ? all : Drives{all.back()});
    EXPECT_NE(output.find(reason + "\n"), std::string::npos) << output;
  }
}

/// All was well when the drives were chosen. While the first is flashed, which is in no array, something happens.
TEST_F(DrivePackage, FlashesNoFurtherDriveThatItsArrayCannotSpare) {
  constexpr std::ptrdiff_t all = 6;
  constexpr auto is_flash = [](const simulator::Passage& passage) { return simulator::bmic(0x36)(passage); };
  static constexpr auto fail = [](payload::PHYSICAL_DRIVE_STATUS& status) { status.bDeviceFlags = 0; };
  static constexpr auto expand = [](auto&, payload::LOGICAL_DRIVE_STATUS& status) { status.bUnitStatus = 10; };
  static constexpr auto overheat = [](simulator::Enclosure::Status& status) { status.alarmData.bTempStatus = 2; };
  static constexpr auto count = [](const Machine& machine) -> std::uint8_t& {
    auto& controller = machine->device<simulator::KestroArray>("controller");
    return controller.tells<payload::IDENTIFY_CONTROLLER>(0x11).bConfiguredLogicalDrives;
  };
  const struct {
    const char* event;
    void (*happen)(const Machine& machine);
    std::ptrdiff_t flashes;
    int waiting;  ///< that the next boot carries out
  } cases[] = {
      {"none", [](const Machine&) {}, all, 6},
      {"a drive fails", [](const Machine& machine) { machine->device("sas-drive-3").tells = fail; }, 2, 2},
      {"the spare fails", [](const Machine& machine) { machine->device("sas-drive-4").tells = fail; }, 2, 2},
      {"the array expands",
       [](const Machine& machine) { machine->device<simulator::LogicalDrive>("logical-drive").tells = expand; }, 2, 2},
      {"another drive takes one's place",
       [](const Machine& machine) { machine->device("sas-drive-3").replace("OTHER", ""); }, 5, 3},
      {"the last drive becomes an array", [](const Machine& machine) { count(machine) = 0; }, 5, 5},
      {"their box gets too hot",
       [](const Machine& machine) { machine->device<simulator::Enclosure>("enclosure").tells = overheat; }, 1, 1},
  };
  for (const auto& [event, happen, flashes, waiting] : cases) {
    SCOPED_TRACE(event);
    const Machine machine{"controller\nenclosure\nsas-drive\nsas-drive\nsas-drive\nsas-drive\nsas-drive\nsas-drive",
                          "logical-drive raid=5 drives=1-3 spares=4\nlogical-drive drives=6"};
    count(machine) = 0xFF;  // one less than there are
    machine->traffic.disturb(simulator::Fault::refused,
                             [&, is_first = true](const simulator::Passage& passage) mutable {
                               if (is_flash(passage) && std::exchange(is_first, false)) happen(machine);
                               return false;
                             });
    EXPECT_EQ(run({"--silent"}), flashes == all ? 1 : 7) << output;
    EXPECT_EQ(std::ranges::count_if(machine->traffic.log(), is_flash), flashes) << output;
    int queued = 0;
    for (const char* drive : {"sas-drive", "sas-drive-2", "sas-drive-3", "sas-drive-4", "sas-drive-5", "sas-drive-6"})
      queued += machine->device(drive).declaration().get("queued", "") == "SA02";
    EXPECT_EQ(queued, waiting) << output;
    const bool was_late = flashes == waiting && flashes == 1;  // for the drive that was flashed meanwhile
    EXPECT_EQ(output.find("The drive's new firmware still waits for the reboot.") != output.npos, was_late) << output;
  }
}

/// The drives that need no update would have the last word.
TEST_F(DrivePackage, SaysWhichDrivesWereLeftBehind) {
  const Machine machine{"controller\nsas-drive\nsas-drive\nsas-drive firmware=SA02\nlogical-drive raid=1 drives=1-2"};
  const std::string devices = folder / "devices.xml";
  EXPECT_EQ(run({"--discovery", devices}), 3) << output;
  machine->device("sas-drive").tells = [](payload::PHYSICAL_DRIVE_STATUS& status) { status.bDeviceFlags = 0; };
  EXPECT_EQ(run({"--silent"}), 2) << output;
  EXPECT_NE(output.find("\n2 device(s) left out: Requires device and all"), std::string::npos) << output;

  EXPECT_EQ(run({"--silent", "--usexml", devices}), 6) << output;
  for (const char* text : {"Could not find device AC:",
                           "\nDrive 1I:0:1 (Kestro Array ZANTRO 0800 in Slot 1) isn't updated. Status: FAILED\n"})
    EXPECT_NE(output.find(text), std::string::npos) << text << output;
}

/// Whatever goes wrong on the second controller: the first one's drives are offered, and of the second's none whose
/// array can't spare it or couldn't be read.
TEST_P(DisturbedPackage, OffersNoDriveOfAnArrayWhateverCommandGoesWrong) {
  constexpr const char* host = R"(
    controller
    enclosure
    sas-drive
    sas-drive
    logical-drive raid=1 drives=1-2
    controller
    enclosure
    sas-drive firmware=BAD1
    sas-drive firmware=BAD2 state=failed
    sas-drive firmware=BAD3
    sas-drive firmware=BAD4
    sas-drive firmware=GOOD
    logical-drive raid=1 drives=1-2
    logical-drive drives=3
    logical-drive drives=3 gap=24
    logical-drive drives=4 state=expanding
    logical-drive drives=5)";
  const std::set<std::string> undisturbed = {"controller", "sas-drive", "sas-drive-2"};
  disturb_all(host, undisturbed, [](const simulator::Passage& disturbed, const Drives& offered) {
    EXPECT_EQ(std::ranges::count(offered, "1I:1:1 SA01") + std::ranges::count(offered, "1I:1:2 SA01"), 2);
    for (const std::string& drive : offered) EXPECT_EQ(drive.find("BAD"), std::string::npos) << drive;
    constexpr std::uint8_t status = 0x12, configuration = 0x50, last_array = 4;
    if (disturbed.block.empty() || disturbed.block.at(1) != last_array) return;
    const bool is_about_it = disturbed.block.at(6) == status || disturbed.block.at(6) == configuration;
    EXPECT_TRUE(!is_about_it || std::ranges::count(offered, "1I:1:5 GOOD") == 0);
  });
}

}  // namespace
