// Whole runs of a package for drives that are in arrays: what it lists, which it offers, and why not the others.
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
  std::cout << inventory() << output;
}

/// The drives of an array that isn't well are left alone, its spares as well, and the run says what is to blame.
TEST_F(DrivePackage, OffersNoDriveThatItsArrayCannotSpare) {
  const std::string controller = " (Kestro Array ZANTRO 0800 in Slot 1)",
                    first = "\n * Drive 1I:1:1" + controller + "\n   Status of ",
                    array = first + "Array A" + controller, lun = first + "LUN 0 ()" + controller;
  const Drives all = {"1I:1:1 SA01", "1I:1:2 SA01", "1I:1:3 SA01", "1I:1:4 SA01", "1I:1:5 SA01"};
  const struct {
    const char* logical_drives;
    std::string reason = "";
    const char* spare = "";
  } cases[] = {
      {"logical-drive raid=5 drives=1-3 spares=4"},
      {"logical-drive raid=5 drives=1-3 spares=4 state=failed", lun + ": FAILED\n"},
      {"logical-drive raid=5 drives=1-3 spares=4 state=not-configured", lun + ": NOT_CONFIGURED\n"},
      {"logical-drive raid=5 drives=1-3 spares=4 state=degraded", lun + ": INTERIM_RECOVERY\n"},
      {"logical-drive raid=5 drives=1-3 spares=4 state=ready-for-rebuild", lun + ": READY_FOR_RECOVERY\n"},
      {"logical-drive raid=5 drives=1-3 spares=4 state=rebuilding",
       first + "Drive 1I:1:3" + controller + ": REBUILDING\n"},
      {"logical-drive raid=5 drives=1-3 spares=4 state=expanding", lun + ": EXPANDING\n"},
      {"logical-drive raid=5 drives=1-3 spares=4\nlogical-drive drives=1-3 gap=24",
       array + ": LOGICAL_DRIVES_NOT_CONTIGUOUS\n"},
      {"logical-drive raid=5 drives=1-3 spares=4", array + ": SPARE_DRIVE_SIZE_TOO_SMALL\n", "size=800"},
  };
  for (const auto& [logical_drives, reason, spare] : cases) {
    SCOPED_TRACE(std::string(logical_drives) + spare);
    const Machine machine{"controller\nenclosure\nsas-drive\nsas-drive\nsas-drive", std::string("sas-drive ") + spare,
                          "sas-drive", logical_drives};
    EXPECT_EQ(discovery(), reason.empty() ? all : Drives{all.back()});
    EXPECT_NE(output.find(reason), std::string::npos) << output;
  }
}

/// Whatever goes wrong on the second controller: the first one's drives are offered, and of the second's none whose
/// array can't spare it or couldn't be read.
TEST_F(DrivePackage, OffersNoDriveOfAnArrayWhateverCommandGoesWrong) {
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
