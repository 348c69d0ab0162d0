// Whole runs in which a device isn't flashed, and the engine knows why.
#include "tests/run/drive_package.hpp"
#include "tests/support/told_controller.hpp"

namespace {

struct Case {
  const char *package, *host, *reason;
  bool is_offered = true;  ///< as the asterisk in the inventory says
  // Called when the machine stands and the package is copied, but before the engine runs. Null
  // means that the host's description alone brings about the reason.
  void (*prepare)(const Machine& machine, const std::string& folder) = nullptr;

  // GoogleTest prints the parameter with this when a case fails.
  friend std::ostream& operator<<(std::ostream& stream, const Case& each) { return stream << each.reason; }
};

// The image keeps its name but holds 4096 letters, so the engine finds a file and has to reject
// its content.
void damage_image(const Machine&, const std::string& folder) {
  for (const auto& file : std::filesystem::directory_iterator(folder))
    if (file.path().extension() == ".bin") std::ofstream(file.path(), std::ios::binary) << std::string(4096, 'x');
}

void remove_image(const Machine&, const std::string& folder) {
  for (const auto& file : std::filesystem::directory_iterator(folder))
    if (file.path().extension() == ".bin") std::filesystem::remove(file.path());
}

void lock_firmware(const Machine& machine, const std::string&) {
  auto& identity = told::identity(machine->device<told::KestroArray>("controller"));
  identity.pbFeaturesSupported[8] = 1;
  identity.dwEncryptionStatus = 1u << 14;
}

void lock_controller(const Machine& machine, const std::string&) {
  auto& controller = machine->device<told::KestroArray>("controller");
  told::identity(controller).pbFeaturesSupported[8] = 1;
  // Both locks set the same feature byte; the status in this other reply is what leads to the boot
  // password as the reason.
  controller.tells<payload::ENCRYPTION_BOOT_PASSWORD_STATUS>(told::encryption, 6).wStatus = 2;
}

const Case cases[] = {
    {"controller", "controller firmware=5.00", "Invalid ROM image", true, damage_image},
    {"controller", "controller firmware=5.00", "Its firmware is locked", true, lock_firmware},
    {"sas-drive", "controller\nsas-drive", "The package has no firmware image for the model SAS900", true,
     remove_image},
    {"enclosure-processor", "controller pci=103C:3230:103C:3223 firmware=1.50\nenclosure\nenclosure-processor",
     "Its controller has to be updated first"},
    {"enclosure-processor", "controller\nenclosure\nenclosure-processor",
     "Its controller is locked: it needs its boot password", true, lock_controller},
    {"enclosure-processor", "controller pci=103C:3230:1000:0072\nenclosure\nenclosure-processor",
     "There is no way to update it behind this controller", false},
};

class Reasons : public DrivePackage, public testing::WithParamInterface<Case> {
 protected:
  // DrivePackage is built before the parameter interface, but GetParam works already, as
  // GoogleTest keeps the parameter in a static member.
  Reasons() : DrivePackage(GetParam().package) {}
};

TEST_P(Reasons, AreTold) {
  const Machine machine{GetParam().host};
  if (GetParam().prepare) GetParam().prepare(machine, folder.path());
  EXPECT_EQ(inventory().find("* ") != std::string::npos, GetParam().is_offered) << output;
  // A device that is offered but can't be flashed makes the run fail with 7. One that isn't
  // offered leaves nothing to do, which is 3.
  EXPECT_EQ(run({"--silent"}), GetParam().is_offered ? 7 : 3) << output;
  EXPECT_NE(output.find(GetParam().reason), std::string::npos) << output;
}

/// Otherwise they would pass for up to date. One that isn't well, too, counts once.
TEST_F(DrivePackage, SaysHowManyOutdatedDrivesTheTaskFileForbids) {
  const Machine machine{"controller", "sas-drive\nsas-drive state=predicts-failure",
                        "sas-drive firmware=SA02\nsas-drive firmware=SA03"};
  // The description in the task file becomes the reason, with its line break and spaces drawn
  // together into one space; an empty one gives way to a default sentence. Only the first
  // controller's two drives count, since the others run SA02 and SA03 already.
  for (const char* description : {"Not\n   these ", ""}) {
    forbid("eq", "QN      SAS900", description);
    EXPECT_EQ(run({"--silent"}), 3) << output;
    const std::string reason = *description ? "Not these" : "TASK.xml doesn't allow their update";
    EXPECT_NE(output.find("\n2 device(s) left out: " + reason +
                          "\nUpdate not attempted. All selected devices are either up-to-date"),
              std::string::npos)
        << output;
  }
}

/// The header shows it to those who write one.
TEST_F(DrivePackage, HeedsTheExampleOfATaskFile) {
  {
    // Header lines that start with three slashes and three spaces make up the task file, so an
    // edit of that comment changes this test. The inner scope closes TASK.xml before the engine
    // reads it.
    std::ifstream header(SOURCE_FOLDER "/src/engine/xml/task_xml_handler.hpp");
    std::ofstream task(folder / "TASK.xml");
    for (std::string line; std::getline(header, line);)
      if (line.starts_with("///   ")) task << line.substr(3) << "\n";
  }
  const Machine machine{"controller firmware=4.99\nsas-drive", "controller drive-firmware=at-once\nsas-drive",
                        "host-bus-adapter\nsas-drive"};
  EXPECT_EQ(run({"--silent"}), 1) << output;
  machine->reboot();
  // Only the drive behind the second controller may change. Where a declaration names no firmware,
  // get supplies SA01.
  for (const auto& [drive, firmware] :
       {std::pair("sas-drive", "SA01"), {"sas-drive-2", "SA02"}, {"sas-drive-3", "SA01"}})
    EXPECT_EQ(machine->device(drive).declaration().get("firmware", "SA01"), firmware) << drive << output;
}

INSTANTIATE_TEST_SUITE_P(Case, Reasons, testing::ValuesIn(cases));

}  // namespace
