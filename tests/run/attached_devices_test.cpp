// Whole runs of a package for drives, on hosts with many of them: what it lists, offers and refuses, and why.
#include "tests/run/drive_package.hpp"

namespace {

using simulator::Fault;
using simulator::Passage;

TEST_F(DrivePackage, ListsAllThatHangsOnTheControllers) {
  const std::string boxes = R"(
    enclosure
    sas-drive
    sas-drive state=failed
    sas-drive state=predicts-failure
    sas-drive self-encrypting=locked
    sata-drive medium=solid-state
    tape-drive
    enclosure-processor
    enclosure box=4 temperature=warning
    sas-drive firmware=SA02
    sas-drive bay=9
    sas-drive medium=solid-state
    sata-drive
    sata-drive blocks=4096
    sata-drive state=erasing
    enclosure-processor
    external-controller serial=WIRED-TO-BOTH)";
  const Machine machine{"controller", boxes, "controller driver=aacraid", boxes};
  const std::string headings =
                        "Controller Type | Controller Name | Slot | Serial Number | Firmware | Bus | Domain | "
                        "Function | Device | Status |\n",
                    attached = R"(SEP Model | FW | Serial Number | Location |
CAGE8 | 1.00 | | 1I:1 |
CAGE8 | 1.00 | | 1I:4 |
Device | Model | FW | Serial Number | Location | Status |
Enclosure | Storage Enclosure | 2.00 | | 1I:1 | OK |
Tape Drive | TAPE6 | ST01 | | 1I:1:6 | OK |
Enclosure | Storage Enclosure | 2.00 | | 1I:4 | DEGRADED |
Model | Protocol | Type | NDU Method | Deferred Method | FW | Serial Number | Location | Status |
* SAS900 | SAS | non-SSD | ------------ | Deferred DDFF | SA01 | | 1I:1:1 | OK |
* SAS900 | SAS | non-SSD | ------------ | Deferred DDFF | SA01 | | 1I:1:2 | FAILED |
* SAS900 | SAS | non-SSD | ------------ | Deferred DDFF | SA01 | | 1I:1:3 | PREDICTIVE_FAILURE |
* SAS900 | SAS | non-SSD | ------------ | Deferred DDFF | SA01 | | 1I:1:4 | OK, LOCKED |
SATA400 | SATA | SSD | ------------ | Deferred DDFF | SB01 | | 1I:1:5 | OK |
* SAS900 | SAS | non-SSD | ------------ | Deferred DDFF | SA02 | | 1I:4:1 | OK |
* SAS900 | SAS | SSD | ------------ | Deferred DDFF | SA01 | | 1I:4:2 | OK |
SATA400 | SATA | non-SSD | ------------ | Deferred DDFF | SB01 | | 1I:4:3 | OK |
SATA400 | Unknown | Unknown | ------------ | Deferred DDFF | SB01 | | 1I:4:4 | OK |
SATA400 | SATA | non-SSD | ------------ | Deferred DDFF | SB01 | | 1I:4:5 | ERASE_IN_PROGRESS |
* SAS900 | SAS | non-SSD | ------------ | Deferred DDFF | SA01 | | 1I:4:9 | OK |
)";
  const auto controller = [&](const char* slot, const char* bus) {
    return headings + "Kestro Array | Kestro Array ZANTRO | " + slot + " | | 5.00 | " + bus + " | 0 | 0 | 0 | OK |\n";
  };
  EXPECT_EQ(inventory(), controller("1", "11") + attached + controller("2", "2") + attached);
  EXPECT_EQ(discovery(),
            (Drives{"1I:1:1 SA01", "1I:1:3 SA01", "1I:1:4 SA01", "1I:1:1 SA01", "1I:1:3 SA01", "1I:1:4 SA01"}));
}

TEST_F(DrivePackage, ListsEachDriveOfAHostOnceWhateverItHangsOn) {
  const Machine machine{R"(
    host-bus-adapter
    sas-drive serial=DIRECT
    sata-drive serial=DIRECT-SATA
    expander
    enclosure-processor serial=PROCESSOR
    sas-drive serial=FIRST-EXPANDER
    expander on=host-bus-adapter
    sas-drive serial=SECOND-EXPANDER also-on=expander
    nvme-drive serial=NVME-1
    nvme-drive serial=NVME-2
    nvme-drive serial=NVME-3
    nvme-drive serial=NVME-4
    controller driver=aacraid
    sas-drive serial=BEHIND-RAID
    sas-drive serial=SHARED also-on=host-bus-adapter)"};
  const std::string rows = inventory();
  const std::map<std::string, int> expected = {{"CSMI HBA | Host", 1},
                                               {"NVMe HBA | Adapter:", 4},
                                               {"Kestro Array | Kestro", 1},
                                               {"DIRECT", 1},
                                               {"DIRECT-SATA", 1},
                                               {"PROCESSOR", 1},
                                               {"FIRST-EXPANDER", 1},
                                               {"SECOND-EXPANDER", 1},
                                               {"NVME-1", 1},
                                               {"NVME-2", 1},
                                               {"NVME-3", 1},
                                               {"NVME-4", 1},
                                               {"BEHIND-RAID", 1},
                                               {"SHARED", 1}};
  for (const auto& [words, times] : expected) {
    int found = 0;
    for (std::size_t at = 0; (at = rows.find(words + " ", at)) != rows.npos; ++at) ++found;
    EXPECT_EQ(found, times) << words << output;
  }
  EXPECT_EQ(discovery().size(), 5);
}

/// The first drive isn't offered, and the run says which device is to blame.
TEST_F(DrivePackage, OffersNoDriveThatIsNotWellNorWorksWithOneThatIsNot) {
  const std::string itself = "\n * Drive 1I:1:1 (Kestro Array ZANTRO 0800 in Slot 1)\n   Status",
                    enclosure = itself + " of Enclosure BOX12 (Kestro Array ZANTRO 0800 in Slot 1)";
  const struct {
    const char *box, *drive;
    std::string reason;
  } cases[] = {
      {"", "state=failed", itself + ": FAILED\n"},
      {"", "state=failed-due-to-psa", itself + ": FAILED_DUE_TO_PSA\n"},
      {"", "state=not-supported", itself + ": NOT_SUPPORTED\n"},
      {"", "state=size-not-valid", itself + ": SIZE_NOT_VALID\n"},
      {"", "state=erase-queued", itself + ": QUEUED_FOR_ERASE\n"},
      {"", "state=erasing", itself + ": ERASE_IN_PROGRESS\n"},
      {"", "state=erased", itself + ": ERASE_COMPLETED\n"},
      {"", "state=erase-failed", itself + ": ERASE_FAILED\n"},
      {"", "state=erase-aborted", itself + ": ERASE_ABORTED\n"},
      {"fan=failed", "", enclosure + ": CRITICAL\n"},
      {"power=degraded", "", enclosure + ": DEGRADED\n"},
      {"temperature=warning", "", enclosure + ": DEGRADED\n"},
      {"", "state=predicts-failure", ""},
      {"", "self-encrypting=locked", ""},
  };
  for (const auto& [box, drive, reason] : cases) {
    SCOPED_TRACE(std::string(box) + drive);
    const Machine machine{"controller", std::string("enclosure ") + box, std::string("sas-drive ") + drive,
                          "enclosure\nsas-drive"};
    const bool is_well = reason.empty();
    EXPECT_EQ(discovery(), is_well ? Drives({"1I:1:1 SA01", "1I:2:1 SA01"}) : Drives({"1I:2:1 SA01"}));
    EXPECT_EQ(output.find("will not be updated") == std::string::npos, is_well) << output;
    EXPECT_NE(output.find(reason), std::string::npos) << output;
  }

  const Machine machine{"controller\nenclosure\nsas-drive\ncontroller\nenclosure\nsas-drive"};
  machine->traffic.disturb(
      Fault::timed_out,
      [](const Passage& asked) { return asked.device == "controller" && simulator::bmic(0xC1)(asked); }, 100000);
  EXPECT_EQ(discovery(), Drives{"1I:1:1 SA01"});
  EXPECT_NE(output.find(itself + " of Kestro Array ZANTRO 0800 in Slot 1: NOT_OK\n"), std::string::npos) << output;
}

/// Whatever goes wrong on the second controller: the run ends, the first one's drives are offered, and of the second's
/// own ones none that isn't well.
TEST_P(DisturbedPackage, OffersNoDriveForHealthyWhateverCommandGoesWrong) {
  constexpr const char* host = R"(
    controller
    enclosure
    sas-drive
    sas-drive
    controller
    enclosure
    sas-drive firmware=BAD1 state=failed
    sas-drive firmware=BAD2 state=erasing
    sas-drive firmware=GOOD
    enclosure fan=failed
    sas-drive firmware=BAD3
    sas-drive firmware=BAD4
    enclosure-processor)";
  disturb_all(host, {"controller", "sas-drive", "sas-drive-2"}, [](const Passage&, const Drives& offered) {
    EXPECT_EQ(std::ranges::count(offered, "1I:1:1 SA01") + std::ranges::count(offered, "1I:1:2 SA01"), 2);
    for (const std::string& drive : offered) EXPECT_EQ(drive.find("BAD"), std::string::npos) << drive;
  });
}

INSTANTIATE_TEST_SUITE_P(Fault, DisturbedPackage, testing::Values(Fault::failed, Fault::cut_short, Fault::nonsense));

}  // namespace
