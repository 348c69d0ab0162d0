// Whole runs on drives whose controller will install firmware of an earlier flash at the next boot.
#include "tests/run/drive_package.hpp"

namespace {

struct WaitingFirmware : DrivePackage {};

TEST_F(WaitingFirmware, IsNamedWhenItTakesThePlaceOfWhatADriveIsLeftAloneFor) {
  const struct {
    const char *drive, *named;
    int status;
  } cases[] = {
      {"sas-drive firmware=SA02 queued=SA01", "Slot 1): SA01", 2},
      {"sas-drive firmware=SA05 queued=SA01", "Slot 1): SA01", 3},
      {"sas-drive firmware=SA02 queued=SA02", "", 2},
      {"sas-drive firmware=SA9 queued=SA9", "", 3},
      {"sas-drive firmware=SA02", "", 2},
      {"sas-drive queued=SA01", "", 1},  // it is flashed
  };
  for (const auto& [drive, named, status] : cases) {
    const Machine machine{"controller", drive};
    EXPECT_EQ(run({"--silent"}), status) << output;
    EXPECT_EQ(output.find("will run other firmware after a reboot") != std::string::npos, *named != 0) << output;
    EXPECT_NE(output.find(named), std::string::npos) << output;
  }
}

TEST_F(WaitingFirmware, IsNamedWhenItIsLost) {
  for (const auto& [queued, is_named] : {std::pair("SA05", true), {"SA02", false}, {"SA00", false}}) {
    const Machine machine{"controller", std::string("sas-drive queued=") + queued};
    EXPECT_EQ(run({"--silent"}), 1) << output;
    EXPECT_EQ(machine->device("sas-drive").declaration().get("queued", ""), "SA02");
    EXPECT_EQ(output.find("Slot 1): SA05\n") != std::string::npos, is_named) << output;
  }
}

}  // namespace
