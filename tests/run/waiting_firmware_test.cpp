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

}  // namespace
