// Whole runs that flash a drive behind a controller, in each way in which it can get its firmware.
#include "simulator/kestro_array.hpp"
#include "tests/run/drive_package.hpp"

namespace {

using simulator::Fault;

constexpr const char *sas = "sas-drive", *late_sas = "sas-drive vendor=QN activation=by-reset", *sata = "sata-drive";

struct Way {
  const char *controller, *drive;
  bool by_package, at_once;
};
constexpr Way ways[] = {
    {"controller", sas, true, false},
    {"controller", late_sas, true, false},
    {"controller", sata, true, false},
    {"controller drive-firmware=at-once", sas, true, true},
    {"controller drive-firmware=at-once", late_sas, true, true},
    {"controller drive-firmware=at-once", sata, true, true},
    {"controller drive-firmware=direct", sas, false, true},
    {"controller drive-firmware=direct", "sas-drive queued=SA00", false, true},  // that would undo the flash
    {"controller drive-firmware=direct", late_sas, true, false},
    {"controller drive-firmware=direct", sata, false, true},
    {"controller mode=hba", sas, false, true},
    {"controller mode=hba", late_sas, false, false},  // no SATA drive waits for a reboot by itself
    {"controller mode=hba", sata, false, true},
};

class DriveFlash : public DrivePackage, public testing::WithParamInterface<Way> {
 protected:
  DriveFlash() : DrivePackage(kind()) {}

  static bool is_sas() { return GetParam().drive != sata; }
  static const char* kind() { return is_sas() ? "sas-drive" : "sata-drive"; }

  /// Puts an image of that size in place of the package's.
  void resize_image(std::size_t size) const {
    const simulator::Bytes image = simulator::firmware_image(kind(), after, size);
    for (const auto& file : std::filesystem::directory_iterator(folder.path()))
      if (file.path().extension() == ".bin")
        std::ofstream(file.path(), std::ios::binary)
            .write(reinterpret_cast<const char*>(image.data()), std::ssize(image));
  }
  const simulator::Firmware& firmware(const Machine& machine) const {
    return machine->device<simulator::ScsiDevice>(kind()).firmware();
  }

  const char* const before = is_sas() ? "SA01" : "SB01";
  const char* const after = is_sas() ? "SA02" : "SB02";
};

TEST_P(DriveFlash, EndsWithTheNewFirmware) {
  const auto& [controller, drive, by_package, at_once] = GetParam();
  // For the larger one, a program that sends it in pieces would be too long for the controller.
  for (const std::size_t size : {100 * 1024, 1024 * 1024}) {
    resize_image(size);
    const Machine machine{controller, drive};
    const auto was_sent = [&](const simulator::Match& command) {
      return std::ranges::any_of(machine->traffic.log(), command);
    };
    EXPECT_EQ(run({"--silent"}), at_once ? 0 : 1) << output;
    EXPECT_EQ(was_sent(simulator::bmic(0x36)), by_package);
    EXPECT_EQ(was_sent(simulator::scsi(0x3B)), !by_package);
    EXPECT_EQ(firmware(machine).running(), at_once ? after : before);
    machine->reboot();
    EXPECT_EQ(firmware(machine).running(), after);
    EXPECT_EQ(run({"--silent"}), 2) << output;
  }
}

TEST_P(DriveFlash, IsNoSuccessWhenWhoTookTheFirmwareDidNothingWithIt) {
  const auto& [controller, drive, by_package, at_once] = GetParam();
  resize_image(100 * 1024);
  for (const auto& command : {simulator::bmic(0x36), simulator::bmic(0x37), simulator::scsi(0x3B)}) {
    const Machine machine{controller, drive};
    machine->traffic.disturb(Fault::ignored, command, 1000);
    const int status = run({"--silent"});
    machine->reboot();
    if (firmware(machine).running() == after) continue;
    // A drive can't be asked for firmware that waits in itself. The next run finds out.
    EXPECT_EQ(status, by_package || at_once ? 7 : 1) << output;
    EXPECT_NE(run({"--silent"}), 2) << output;
  }
}

INSTANTIATE_TEST_SUITE_P(Way, DriveFlash, testing::ValuesIn(ways));

}  // namespace
