// The search for controllers, and what comes of a command.
#include <gtest/gtest.h>

#include "engine/megaraid/controller.hpp"
#include "simulator/megaraid_controller.hpp"
#include "tests/support/machine.hpp"

using simulator::Fault;
using namespace megaraid;

namespace {

TEST(MegaraidControllers, AreListedByDriverAndPlaceAndKeepTheirNumbers) {
  // Numbers are given first and the sorting comes after. The first legacy controller has number 0
  // at place 63 and the second has number 1 at place 62, so the list starts with 1. In the same
  // way the three of lsi_mr3 appear as 5, 4, 3.
  const Machine machine{"megaraid-controller driver=legacy\nmegaraid-controller driver=legacy",
                        "megaraid-controller driver=software-raid\nmegaraid-controller driver=legacy-perc9",
                        "megaraid-controller\nmegaraid-controller\nmegaraid-controller"};
  std::string list;
  for (const Controller& controller : find_controllers().controllers)
    list += std::to_string(controller.id) + " " + std::string(controller.driver) + " " +
            std::to_string(controller.place[0]) + "\n";
  EXPECT_EQ(list,
            "1 megaraid_sas 62\n0 megaraid_sas 63\n2 megaraid_perc9 60\n"
            "5 lsi_mr3 57\n4 lsi_mr3 58\n3 lsi_mr3 59\n6 megasr 61\n");
}

TEST(MegaraidControllers, AreFoundInFilesBeforeESXi4) {
  const Machine machine{"megaraid-controller driver=legacy", "megaraid-controller driver=legacy"};
  machine->version = "3.5.0";
  // 329473 is 0x050701, and its bytes 5, 7 and 1 become the place. The host number 3 comes from
  // the directory's name. The machine has two controllers but one entry, so one is found.
  machine->entries["/proc/scsi/megaraid_sas/hba_map/3/bus_devfn"] = [] { return "329473\n"; };
  const std::vector<Controller> controllers = find_controllers().controllers;
  ASSERT_EQ(controllers.size(), 1);
  EXPECT_EQ(controllers[0].place, (std::array<std::uint32_t, 4>{5, 7, 1, 0}));
  EXPECT_EQ(controllers[0].host, 3);
}

/// Those of other drivers are found all the same.
TEST(MegaraidControllers, OfANativeDriverForOldProgramsAreLeftOut) {
  const Machine machine{"megaraid-controller", "megaraid-controller driver=legacy"};
  // Eight zero bytes as the answer make the native driver count as too old. The one controller
  // left is that of the legacy driver.
  machine->traffic.answer(simulator::driver_ioctl(22), {simulator::Bytes(8)});
  const Found found = find_controllers();
  EXPECT_EQ(found.status, driver_too_old);
  EXPECT_EQ(found.controllers.size(), 1);
}

TEST(MegaraidCommand, SaysWhyItFailed) {
  constexpr auto command = MegaraidCommand::host_info;
  // A busy driver is asked again on the native road: two refusals still end well and the third is
  // final. The older road gives up while the driver is busy. The 2 of a failed command is passed
  // on as it came, the same on both.
  const struct {
    Fault fault;
    unsigned times;
    Status native, older;
  } cases[] = {
      {Fault::refused, 1, unfinished, not_sent},
      {Fault::timed_out, 1, unfinished, unfinished},
      {Fault::failed, 1, 2, 2},
      {Fault::busy, 2, done, driver_busy},
      {Fault::busy, 3, driver_busy, driver_busy},
  };
  for (const auto& [fault, times, native, older] : cases)
    for (const bool is_native : {true, false}) {
      const Machine machine{is_native ? "megaraid-controller" : "megaraid-controller driver=legacy"};
      const Found found = find_controllers();
      // The faults are set after the search, so they meet the command under test and not those
      // that find the controller.
      machine->traffic.disturb(fault, simulator::megaraid(command), times);
      // 77 is there to be overwritten. The check below expects 1 after success and 0 after a
      // failure, so a failed command must clear the reply and not leave old contents in it.
      Megaraid_HostInfo reply{.slot = 77};
      EXPECT_EQ(ask(found.controllers.at(0), command, reply), is_native ? native : older);
      EXPECT_EQ(reply.slot, is_native && native == done);
    }
}

/// A drive's own refusal is one even where the firmware says that all went well.
TEST(MegaraidCommand, ToADriveBringsItsSenseData) {
  const Machine machine{"megaraid-controller", "sas-drive"};
  const Found found = find_controllers();
  std::array<std::uint8_t, 96> reply{};
  ScsiCommand unknown{.drive = 10, .cdb = {0xEE, 0, 0, 0, 0, 0}, .direction = Direction::from_device, .data = reply};
  EXPECT_NE(send(found.controllers.at(0), unknown), done);
  // 2 is SCSI's CHECK CONDITION, the status that comes with sense data.
  EXPECT_EQ(unknown.status, 2);
  EXPECT_EQ(SenseData::parse(unknown.sense), simulator::invalid_opcode);

  const auto sent = machine->traffic.log().size();
  // A number too large for one byte has to be turned down before anything is sent, which the
  // unchanged length of the log shows. Cut to a byte, 300 would become 44 and could mean another
  // drive.
  unknown.drive = 300;
  EXPECT_EQ(send(found.controllers.at(0), unknown), refused);
  EXPECT_EQ(machine->traffic.log().size(), sent);
}

TEST(MegaraidCommand, ToALogicalDriveDoesNotReachTheDriveWithItsNumber) {
  const Machine machine{"megaraid-controller", "sas-drive"};
  const Found found = find_controllers();
  // Six zero bytes are TEST UNIT READY, which moves no data. It works for the physical drive 10
  // first, so the failure after it comes from the flag alone.
  ScsiCommand is_ready{.drive = 10, .cdb = {0, 0, 0, 0, 0, 0}};
  EXPECT_EQ(send(found.controllers.at(0), is_ready), done);
  is_ready.to_logical_drive = true;
  constexpr Status no_such_drive = 12;
  EXPECT_EQ(send(found.controllers.at(0), is_ready), no_such_drive);
}

TEST(MegaraidCommand, ToAnNvmeDriveCanBeAnyThatItTakes) {
  const Machine machine{"megaraid-controller", "nvme-drive on=megaraid-controller"};
  const Found found = find_controllers();
  const auto run = [&](const Nvme_PassThrough& record, Direction direction = {}, host::Bytes data = {}) {
    NvmeCommand command{.drive = 10, .record = record, .direction = direction, .data = data};
    const Status status = send(found.controllers.at(0), command);
    return std::pair(status == done, command.record.commandStatus());
  };
  // 0x107 is type 1, a status of the command's own, with code 7, an invalid firmware image.
  const std::pair<bool, std::uint16_t> succeeded{true, 0}, image_missing{false, 0x107};
  std::array<std::uint8_t, sizeof(NvmeHealthLog)> log{};
  // The low byte asks for log page 2, the health log. 0x7F is a count from zero of 4-byte words,
  // so 128 words or 512 bytes.
  EXPECT_EQ(run({.opcode = 0x02, .dword10 = 0x7F0002}, Direction::from_device, log), succeeded);
  EXPECT_EQ(record_at<NvmeHealthLog>(log).kelvin, 300);
  // A commit before any image was downloaded, so the drive has to refuse it. The 1 in bits 3 to 5
  // is the action, and the slot is 0.
  EXPECT_EQ(run({.opcode = 0x10, .dword10 = 1 << 3}), image_missing);
  // The length again counts words from zero, hence the division by 4 and the minus 1.
  EXPECT_EQ(run({.opcode = 0x11, .dword10 = sizeof log / 4 - 1}, Direction::to_device, log), succeeded);
}

/// Its firmware says that all went well, whatever the drive says.
struct Unconcerned : Road {
  Status send(Megaraid_Packet&, const host::Record& record) const override {
    // Bytes 14 and 15 of an NVMe completion hold the status, with the phase tag in bit 0. So 1 <<
    // 1 is status code 1, an invalid opcode, while the road itself reports done.
    record.attachments.front().buffer[offsetof(Megaraid_NvmeCommand, completion) + 14] = 1 << 1;
    return done;
  }
  std::optional<Megaraid_DriverVersion> driver_version() const override { return {}; }
  bool takes_nvme_commands() const override { return true; }
};

TEST(MegaraidCommand, ToAnNvmeDriveFailsWhenTheDriveRefusesIt) {
  NvmeCommand command{.drive = 10, .record = {.opcode = 0xEE}};
  // The drive's status has to win over the good one of the road, or a refused command would pass
  // for a finished one.
  EXPECT_EQ(send({.road = std::make_shared<const Unconcerned>()}, command), unfinished);
}

/// Keeps the mailbox of the last direct command.
struct Mailbox : Unconcerned {
  Status send(Megaraid_Packet& packet, const host::Record&) const override {
    std::copy_n(&packet.frame.rest[4], last.size(), last.begin());
    return done;
  }

  // Mutable because send is const for a road, and the test reads the bytes through a pointer to
  // const.
  mutable std::array<std::uint8_t, 12> last{};
};

TEST(MegaraidCommand, BringsItsWholeMailboxAndAsksForAllLogicalDrives) {
  const auto mailbox = std::make_shared<const Mailbox>();
  // The word 0x11223344 goes out with its lowest byte first, so the mailbox starts with 0x44, and
  // the eight further bytes follow as they are.
  const std::array<std::uint8_t, 12> whole{0x44, 0x33, 0x22, 0x11, 5, 6, 7, 8, 9, 10, 11, 12};
  // Each opcode is paired with the mailbox byte that becomes 1 when the controller has many
  // logical drives. For 0x04060500 that is byte 1, so 0x33 turns into 1 and the other eleven bytes
  // stay.
  const std::pair<std::uint32_t, std::size_t> cases[] = {{0x01010000, 0}, {0x04070000, 0}, {0x04060500, 1},
                                                         {0x030D0100, 2}, {0x03100300, 4}, {0x03090000, 5}};
  for (const auto& [opcode, byte] : cases) {
    const Megaraid_DirectPart command{.opcode = opcode, .word = 0x11223344, .more = {5, 6, 7, 8, 9, 10, 11, 12}};
    send({.road = mailbox}, command);
    EXPECT_EQ(mailbox->last, whole) << opcode;
    send({.road = mailbox, .has_many_logical_drives = true}, command);
    auto for_all = whole;
    for_all[byte] = 1;
    EXPECT_EQ(mailbox->last, for_all) << opcode;
  }
  // An opcode outside the table keeps its mailbox even with the flag set: the drive's number 10 in
  // front and zeros behind it.
  send({.road = mailbox, .has_many_logical_drives = true}, MegaraidCommand::drive_info, 10);
  EXPECT_EQ(mailbox->last, (std::array<std::uint8_t, 12>{10}));
}

/// Only a system that says so is that old.
TEST(MegaraidControllers, AreFoundByTheirDriverWhateverTheSystemCallsItself) {
  const Machine machine{"megaraid-controller driver=legacy"};
  // None of these texts is a version before 4, so the search must go by the driver. The machine
  // has no hba_map entries, and a search in files would find nothing.
  for (const char* version : {"", "VMware ESXi 8.0.2", "8.0.2", "0"}) {
    machine->version = version;
    EXPECT_EQ(find_controllers().controllers.size(), 1) << version;
  }
}

}  // namespace
