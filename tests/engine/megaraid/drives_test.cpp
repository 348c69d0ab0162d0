// What is known of the drives behind MegaRAID controllers, and how they get their firmware.
#include "engine/megaraid/drives.hpp"

#include <gtest/gtest.h>

#include <fstream>

#include "simulator/firmware.hpp"
#include "simulator/megaraid_controller.hpp"
#include "tests/support/impatient.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/temporary_folder.hpp"

using simulator::Fault;
using simulator::Passage;
using namespace megaraid;

namespace {

class Drives : public testing::Test {
 protected:
  std::vector<DunmarDrive> find() {
    controllers = initalizeMegaRaid(logger);
    return PopulateList(controllers, logger);
  }
  bool flash(DunmarDrive& drive, const std::string& kind, std::size_t size) {
    const simulator::Bytes image = simulator::firmware_image(kind, "NEW1", size);
    std::ofstream(folder / "image", std::ios::binary)
        .write(reinterpret_cast<const char*>(image.data()), std::ssize(image));
    const auto may_be_flashed = [&, chosen = drive.serial_number](const DunmarDrive& now) {
      return now.serial_number == chosen;
    };
    return runDunmarFlash(run, controllers, drive, folder / "image", may_be_flashed).value();
  }
  std::string log() { return logger.verboseLog().readBuffer(); }

  const TemporaryFolder folder;
  std::ostringstream terminal;
  KestroComponent::RunContext run{.logger = ComponentLogger(terminal, terminal),
                                  .start = CommonTime(std::chrono::system_clock::time_point())};
  ComponentLogger& logger = run.logger;
  std::vector<Controller> controllers;
};

TEST_F(Drives, TellWhoTheyAre) {
  const Machine machine{"megaraid-controller serial=12345678901234567890 model=\"Raid 1\"",
                        "sas-drive model=\"ST 1000NM 0033\" serial=S1 size=900", "sata-drive state=failed serial=S2",
                        "nvme-drive on=megaraid-controller serial=S3 activation=by-reset"};
  const std::vector<DunmarDrive> drives = find();
  EXPECT_EQ(printDunmarTree({drives.at(0)}),
            "\n\t=============================================================\n"
            "\n\t=============================================================\n"
            "\t Raid 1 in slot 1\n\t\tModel:\t\t\t\tRaid 1\n\t\tID:\t\t\t\t0\n\t\tSerial:\t\t\t\t1234567890123456\n"
            "\t\tStatus:\t\t\tATTR_VALUE_STATUS_OPTIMAL\n\t\tDriver:\t\t\t\tlsi_mr3(7.720.04.00)\n"
            "\t\tDrive 0:252:0(Raid 1 in Slot 1)\n\t\t\tID:\t\t\t\t\tMC:1234567890123456,PD:0:252:0\n"
            "\t\t\tWWID:\t\t\t\t\t\n\t\t\tModel:\t\t\t\t\tST1000NM0033\n\t\t\tType:\t\t\t\t\tATTR_VALUE_INTERFACE_SAS\n"
            "\t\t\tFirmware:\t\t\t\tSA01\n\t\t\tSerial:\t\t\t\t\tS1\n\t\t\tPending Firmware:\t\t\tN/A\n"
            "\t\t\tVendor:\t\t\t\t\tQNV\n\t\t\tDrive Size:\t\t\t\t858306              (MB)\n"
            "\t\t\tStatus:\t\t\t\t\tATTR_VALUE_STATE_JBOD\n\t\t\tEID:\t\t\t\t\t252\n\t\t\tEID slot:\t\t\t\t0\n"
            "\t\t\tDrive ID:\t\t\t\t10\n\t\t\tController:\t\t\t\tRaid 1 in slot 1\n"
            "\t=============================================================\n");
  EXPECT_EQ(drives.at(1).state, names::ATTR_VALUE_STATE_FAILED);
  EXPECT_EQ(drives.at(1).interface_type, names::ATTR_VALUE_INTERFACE_SATA);
  EXPECT_EQ(drives.at(2).serial_number + drives.at(2).model + drives.at(2).firmware, "S3NVME800SN01");
  EXPECT_NE(drives.at(2).getDrivedata().find("FRMW:\t\t\t\t0\n"), std::string::npos);
}

/// The health of a controller, by what it says of a logical drive and its battery.
TEST_F(Drives, KnowTheHealthOfTheirController) {
  constexpr std::uint8_t write_back = 1, always_write_back = 1 << 4, optimal = 3, degraded = 2;
  constexpr std::uint32_t missing = 1 << 3, charged = 1 << 5;
  const struct {
    Megaraid_LogicalDriveInfo drive;
    std::uint32_t battery;
    std::string_view health;
  } cases[] = {
      {{.wantedCache = write_back, .cache = write_back, .state = optimal}, missing, names::ATTR_VALUE_STATUS_OPTIMAL},
      {{.wantedCache = write_back, .state = optimal}, charged, names::ATTR_VALUE_STATUS_OPTIMAL},
      {{.wantedCache = write_back, .state = optimal}, missing, names::ATTR_VALUE_STATUS_NEED_ATTENTION},
      {{.wantedCache = always_write_back, .state = optimal}, missing, names::ATTR_VALUE_STATUS_NEED_ATTENTION},
      {{.state = optimal}, missing, names::ATTR_VALUE_STATUS_OPTIMAL},
      {{.state = degraded}, charged, names::ATTR_VALUE_STATUS_NEED_ATTENTION},
  };
  for (const auto& [drive, battery, health] : cases) {
    const Machine machine{"megaraid-controller\nsas-drive"};
    const auto answer = [&](MegaraidCommand question, const auto& reply) {
      machine->traffic.answer(simulator::megaraid(question), {bytes_of(reply)});
    };
    answer(MegaraidCommand::logical_drive_list, Megaraid_LogicalDriveList{.count = 1});
    answer(MegaraidCommand::logical_drive_info, drive);
    answer(MegaraidCommand::battery_status, Megaraid_BatteryStatus{.status = battery});
    EXPECT_EQ(find().at(0).controller.health, health);
    machine->traffic.disturb(Fault::failed, simulator::megaraid(MegaraidCommand::logical_drive_info), 2);
    EXPECT_EQ(find().at(0).controller.health, names::ATTR_VALUE_STATUS_UNKNOWN);
    machine->traffic.disturb(Fault::cut_short, simulator::megaraid(MegaraidCommand::logical_drive_list), 2, 12);
    EXPECT_EQ(find().at(0).controller.health, names::ATTR_VALUE_STATUS_UNKNOWN);
  }
}

TEST_F(Drives, AreMissingWithAReasonWhereTheDriverIsTooOld) {
  const Machine machine{"megaraid-controller\nsas-drive"};
  machine->traffic.answer(simulator::driver_ioctl(22), {simulator::Bytes(8)});
  EXPECT_TRUE(find().empty());
  EXPECT_NE(log().find("Failed to inatialize the MegaRaid Controllers\n"), std::string::npos) << log();
}

TEST_F(Drives, AreNoMoreThanAListCanHold) {
  const Machine machine{"megaraid-controller\nsas-drive"};
  machine->traffic.answer(simulator::megaraid(MegaraidCommand::drive_list),
                          {bytes_of(Megaraid_DriveList{.count = 0xFFFFFFFF, .entries = {{.drive = 1}}})});
  EXPECT_EQ(find().size(), 1);
}

TEST_F(Drives, GetTheirFirmwareInPieces) {
  const Machine machine{"megaraid-controller\nsas-drive"};
  std::vector<DunmarDrive> drives = find();
  EXPECT_TRUE(flash(drives.at(0), "sas-drive", 100'000)) << log();
  EXPECT_EQ(drives[0].firmware, "NEW1");
  std::vector<Passage> pieces;
  for (const Passage& passage : machine->traffic.log())
    if (simulator::scsi(0x3B)(passage)) pieces.push_back(passage);
  ASSERT_EQ(pieces.size(), 4);
  EXPECT_EQ(pieces[1].block, (simulator::Bytes{0x3B, 7, 0, 0, 0x80, 0, 0, 0x80, 0, 0}));
  EXPECT_EQ(pieces[3].sent, 100'000 - 3 * 32768);
}

/// An ATA command counts in blocks, and takes over where the other failed.
TEST_F(Drives, GetTheirFirmwareByAtaCommandsWhereOthersFail) {
  for (const std::size_t size : {100 * 1024, 17 << 20, 100'000}) {
    const Machine machine{"megaraid-controller\nsata-drive"};
    std::vector<DunmarDrive> drives = find();
    machine->traffic.disturb(Fault::failed, simulator::scsi(0x3B), 1000);
    const bool is_whole_blocks = size % 512 == 0;
    EXPECT_EQ(flash(drives.at(0), "sata-drive", size), is_whole_blocks) << log();
    EXPECT_EQ(terminal.str(), "") << "an attempt that another one follows alarms nobody";
    const std::vector<Passage> sent = machine->traffic.log();
    EXPECT_EQ(std::ranges::any_of(sent, simulator::ata(0x92)), is_whole_blocks);
    EXPECT_EQ(std::ranges::any_of(sent, simulator::scsi(0x3B)), size < 1 << 24) << "its offsets have 24 bits";
  }
}

TEST_F(Drives, GetNoFirmwareThatTheyCannotTakeNow) {
  const auto forbid = [](Megaraid_DriveInfo& info) { info.refusals = 1; };
  const auto change_type = [](Megaraid_DriveInfo& info) { info.interface = 4 << 4; };
  const auto exchange = [](Megaraid_DriveInfo& info) { info.inquiry.serialNumber[0] = 'X'; };
  const struct {
    std::function<void(Megaraid_DriveInfo&)> event;
    const char* reason;
  } cases[] = {{forbid, "Fw download is not allowed on this PD\n"},
               {change_type, "Device type should be either SAS or SATA or NVMe\n"},
               {exchange, "may not be flashed any more\n"}};
  for (const auto& [event, reason] : cases) {
    const Machine machine{"megaraid-controller\nsas-drive"};
    std::vector<DunmarDrive> drives = find();
    machine->device<simulator::MegaraidController>("megaraid-controller").tells = event;
    EXPECT_FALSE(flash(drives.at(0), "sas-drive", 1024));
    EXPECT_NE(log().find(reason), std::string::npos) << log();
    EXPECT_TRUE(
        std::ranges::none_of(machine->traffic.log(), simulator::megaraid(MegaraidCommand::prepare_drive_firmware)));
  }

  const Machine machine{"megaraid-controller\nsas-drive"};
  std::vector<DunmarDrive> drives = find();
  machine->device<simulator::MegaraidController>("megaraid-controller").tells = [times = 3](auto& info) mutable {
    info.refusals = --times > 0;
  };
  EXPECT_TRUE(flash(drives.at(0), "sas-drive", 1024)) << log();
}

/// A controller that never waits for the firmware gets none.
TEST_F(Drives, GetNoFirmwareThatTheirControllerDoesNotWaitFor) {
  const Machine machine{"megaraid-controller\nsas-drive"};
  std::vector<DunmarDrive> drives = find();
  machine->traffic.disturb(Fault::ignored, simulator::megaraid(MegaraidCommand::prepare_drive_firmware));
  EXPECT_FALSE(flash(drives.at(0), "sas-drive", 1024));
  EXPECT_TRUE(std::ranges::none_of(machine->traffic.log(), simulator::scsi(0x3B)));
}

TEST_F(Drives, SayWhyTheyAreNotKnown) {
  const struct {
    std::uint8_t status;
    const char* reason;
  } cases[] = {{12, ": Device ID not found\n"}, {3, ": GetPDInfo : ProcessLibCommandCall failed; rval =3\n"}};
  for (const auto& [status, reason] : cases) {
    const Machine machine{"megaraid-controller\nsas-drive"};
    machine->traffic.answer(simulator::megaraid(MegaraidCommand::drive_info), {.status = status});
    EXPECT_EQ(find().size(), 1);
    EXPECT_NE(log().find(reason), std::string::npos) << log();
  }
  DunmarDrive stray;
  stray.controller.id = 99;
  EXPECT_FALSE(flash(stray, "sas-drive", 1024));
  EXPECT_NE(log().find("Invalid controller\n"), std::string::npos) << log();
}

/// A driver that loses inquiries.
struct LossyRoad : Road {
  explicit LossyRoad(std::shared_ptr<const Road> whole) : road(std::move(whole)) {}
  Status send(Megaraid_Packet& packet, const host::Record& record) const override {
    const bool inquires =
        packet.frame.kind == Megaraid_Frame::scsi && packet.frame.rest[offsetof(Megaraid_ScsiPart, cdb)] == 0x12;
    return inquires ? not_sent : road->send(packet, record);
  }
  std::optional<Megaraid_DriverVersion> driver_version() const override { return road->driver_version(); }
  bool takes_nvme_commands() const override { return road->takes_nvme_commands(); }
  const std::shared_ptr<const Road> road;
};

TEST_F(Drives, SayWhichStepOfTheirActivationFailed) {
  for (const bool activates : {false, true}) {
    const Machine machine{"megaraid-controller\nnvme-drive on=megaraid-controller"};
    std::vector<DunmarDrive> drives = find();
    if (activates)
      controllers[0].road = std::make_shared<LossyRoad>(controllers[0].road);
    else
      machine->traffic.disturb(Fault::failed, simulator::nvme(0x10), 2);
    EXPECT_FALSE(flash(drives.at(0), "nvme-drive", 1024)) << log();
    const char* const text = activates ? "Scsi status: 0x0\nSendInquirycommand failed " : "ModeFPdFwDownload failed ";
    EXPECT_NE(terminal.str().find(text), std::string::npos) << terminal.str();
  }
}

/// Whenever the flash is given up, no NVMe drive stays offline, and none is taken offline any more: the process may end
/// before it comes back.
TEST_F(Drives, ComeBackWhenTheirFlashIsGivenUp) {
  bool given_up = true;
  for (int calls = 1; given_up; ++calls) {
    SCOPED_TRACE(calls);
    const Machine machine{"megaraid-controller\nnvme-drive on=megaraid-controller"};
    std::vector<DunmarDrive> drives = find();
    Impatient watch(calls);
    bool taken_too_late = false;
    machine->traffic.disturb(Fault::failed, [&](const Passage& passage) {
      const bool takes = simulator::megaraid(MegaraidCommand::take_drive_offline)(passage) && passage.block[4] == 1;
      taken_too_late |= takes && watch.abandoned();
      return false;
    });
    try {
      const host::Watched thread(watch);
      given_up = !flash(drives.at(0), "nvme-drive", 40000);
      EXPECT_FALSE(given_up) << log();
    } catch (const host::Abandoned&) {
    }
    EXPECT_FALSE(machine->device<simulator::MegaraidController>("megaraid-controller").is_drive_offline);
    EXPECT_FALSE(taken_too_late);
  }
}

}  // namespace
