// What the simulated controller makes of a package with drive firmware.
#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>

#include "base/ddff.hpp"
#include "base/text.hpp"
#include "simulator/kestro_array.hpp"
#include "tests/support/controller.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/temporary_folder.hpp"

namespace {

using simulator::Bytes;
// Sends hand-made packages straight to the simulated controller, without a run of the update
// program, and checks which ones it accepts and when the drive changes its firmware. Order builds
// a package that fits the drive described here, is_taken() transfers it and asks for its
// installation, told() reads the controller's record of it, and firmware() looks into the drive
// itself. A test makes its Machine before it uses these helpers.
constexpr const char *host = "controller drive-firmware=at-once", *drive_line = "sas-drive serial=7";

/// A sound package for the drive, to be spoilt.
struct Order {
  // The request has to agree with the drive: serial number 7 is that of drive_line, and SA01 is
  // what it runs before the flash.
  Order() {
    using simulator::put;
    put(request.sDeviceVendorId, "QN");
    put(request.sDeviceProductId, "SAS900");
    put(request.sDeviceSerialNumber, "7");
    put(request.sDeviceFWRevision, "SA01");
    put(request.sComponentROMVersion, "SA02");
    write.dwSCSIParameterFlags = DDFF::INSTRUCTION::DDFF_DATA_OUT;
    write.dwDataLength = static_cast<std::uint32_t>(image.size());
  }
  Bytes package() const {
    // Built anew at each call, so a test can first spoil request, write or image. The data length
    // was fixed by the constructor, though, and doesn't follow a later change of the image's size.
    return DDFF::package({}, request, std::vector<DDFF::Instruction>{write, DDFF::sleep_instruction(1)}, image);
  }

  Bytes image = simulator::firmware_image("sas-drive", "SA02", 40 * 1024);
  payload::DDFF_REQUEST request{};
  // A SCSI WRITE BUFFER command. Its bytes 6 to 8 hold the length, 0x00A000 = 40960, which has to
  // match the 40 * 1024 bytes of the image.
  payload::DDFF_SCSI_INST write =
      DDFF::scsi_instruction(std::array<std::uint8_t, 10>{0x3B, 0x05, 0, 0, 0, 0, 0, 0xA0, 0, 0});
};

bool set_status(std::uint32_t status) {
  return controller::send(controller::set_block(0x37, 4), bytes_of(le32(status))).good;
}

/// Whether the controller takes it and is willing to install it.
bool is_taken(Bytes package) {
  constexpr std::size_t piece = 32768;
  // Rounded up, and the package is then padded with zeros to whole pieces: 41000 bytes would make
  // 2 pieces, 65536 bytes in all.
  const std::size_t count = (package.size() + piece - 1) / piece;
  package.resize(count * piece);
  for (std::size_t i = 0; i < count; ++i) {
    // Holds the number of pieces and, counted from 1, which one this is: 0x020100 and 0x020200 for
    // two pieces.
    const auto place = static_cast<std::uint32_t>(count << 16 | (i + 1) << 8);
    if (!controller::send(controller::set_block(0x36, piece, place), std::span(package).subspan(i * piece, piece)).good)
      return false;
  }
  return set_status(DDFF::STATUS::DDFF_PENDING);
}

payload::SENSE_DEFERRED_UPDATE_STATUS told() {
  return record_at<payload::SENSE_DEFERRED_UPDATE_STATUS>(
      controller::receive(controller::sense_block(0x27, 156), 156).data);
}

const simulator::Firmware& firmware(const Machine& machine) {
  return machine->device<simulator::ScsiDevice>("sas-drive").firmware();
}

TEST(DrivePackages, AreTakenOnlyWhenAllOfThemIsRight) {
  const std::pair<const char*, std::function<void(Order&)>> mistakes[] = {
      {"vendor", [](Order& o) { o.request.sDeviceVendorId[0] = 'X'; }},
      {"model", [](Order& o) { o.request.sDeviceProductId[0] = 'X'; }},
      {"serial number", [](Order& o) { o.request.sDeviceSerialNumber[0] = '8'; }},
      {"running version", [](Order& o) { o.request.sDeviceFWRevision[3] = '2'; }},
      {"data", [](Order& o) { o.write.dwDataOffset = 1; }},
      {"length of the command", [](Order& o) { o.write.bCDBLength = 17; }},
      {"kind of command", [](Order& o) { o.write.bTag = 'X'; }},
  };
  const Machine machine{host, drive_line};
  for (const auto& [name, make] : mistakes) {
    // A fresh order for each mistake, so that a refusal can be due to this one alone.
    Order order;
    make(order);
    EXPECT_FALSE(is_taken(order.package())) << name;
    EXPECT_EQ(told().DDFFStatus.dwStatus, DDFF::STATUS::DDFF_ERROR) << name;
  }
  const Bytes sound = Order().package();
  // Flips one bit at a time: at each of the first 300 bytes, then at 300, 5300, 10300 and so on,
  // as trying all places would mean a transfer for each.
  for (std::size_t place = 0; place < sound.size(); place += place < 300 ? 1 : 5000) {
    Bytes damaged = sound;
    damaged[place] ^= 0x10;
    EXPECT_FALSE(is_taken(damaged)) << place;
  }
  EXPECT_FALSE(set_status(3));
  EXPECT_EQ(firmware(machine).queued(), "");
  // The refused packages before it must not keep the controller from taking a sound one.
  EXPECT_TRUE(is_taken(sound));
  EXPECT_EQ(firmware(machine).queued(), "SA02");
}

/// Until then, also for another process, and until it is cancelled.
TEST(DrivePackages, WaitForTheNextBoot) {
  const TemporaryFolder folder;
  const std::string file = folder / "host";
  std::ofstream(file) << host << "\n" << drive_line << "\n";
  {
    const Machine machine{std::filesystem::path(file)};
    EXPECT_TRUE(is_taken(Order().package()));
    EXPECT_TRUE(set_status(DDFF::STATUS::DDFF_CANCELLED));
    EXPECT_EQ(told().DDFFStatus.dwStatus, DDFF::STATUS::DDFF_UNKNOWN);
    EXPECT_TRUE(is_taken(Order().package()));
  }
  {
    // A second Machine made from the same file stands for another process: the pending package
    // must have been kept in the file, not in the first object.
    const Machine machine{std::filesystem::path(file)};
    EXPECT_EQ(told().DDFFStatus.dwStatus, DDFF::STATUS::DDFF_PENDING);
    EXPECT_EQ(field_text(told().DDFFREquest.sComponentROMVersion), "SA02");
    EXPECT_EQ(firmware(machine).running(), "SA01");
  }
  // ASSERT ends the test here if the reboot fails, since the checks below rest on it.
  ASSERT_EQ(std::system((SOURCE_FOLDER "/simulator/reboot " + file).c_str()), 0);
  const Machine machine{std::filesystem::path(file)};
  EXPECT_EQ(firmware(machine).running(), "SA02");
  EXPECT_EQ(told().DDFFStatus.dwStatus, DDFF::STATUS::DDFF_UNKNOWN);
}

TEST(DrivePackages, LeaveADriveAsItIsThatRefusesTheImage) {
  for (const bool immediate : {true, false}) {
    const Machine machine{host, drive_line};
    Order order;
    // An image for another kind of drive in a package that is otherwise right. It keeps the old
    // size because the lengths in the command were set for that.
    order.image = simulator::firmware_image("sata-drive", "SA02", order.image.size());
    order.request.dwFlags = immediate ? DDFF::REQUEST::DDFF_FLAG_IMMED : 0;
    EXPECT_TRUE(is_taken(order.package()));
    // With the immediate flag the drive's refusal shows at once, with sense key 5, illegal
    // request. Without it the package is still pending, and the image is first tried at the
    // reboot.
    EXPECT_EQ(told().DDFFStatus.dwStatus, immediate ? DDFF::STATUS::DDFF_ERROR : DDFF::STATUS::DDFF_PENDING);
    EXPECT_EQ(told().DDFFStatus.bSenseKey, immediate ? 5 : 0);
    machine->reboot();
    EXPECT_EQ(firmware(machine).running(), "SA01");
  }
}

}  // namespace
