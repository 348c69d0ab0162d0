// Commands that a caller runs on a device.
#include <gtest/gtest.h>

#include "storage/command/controller_command.hpp"
#include "storage/command/scsi_commands.hpp"
#include "storage/core/operation_registry.hpp"
#include "storage/schema/array_controller.hpp"
#include "storage/schema/enclosure.hpp"
#include "storage/schema/mod_root.hpp"
#include "tests/support/device_handle.hpp"
#include "tests/support/scripted_device.hpp"

namespace {

using Core::AttributeValue;
using Core::DeviceOperation;
using Texts = std::vector<std::string>;

const auto controller_type = names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER,
           drive_type = names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE;

constexpr std::string_view scsi_reading = names::OPERATION_READ_SCSI_COMMAND,
                           scsi_writing = names::OPERATION_WRITE_SCSI_COMMAND,
                           bmic_reading = names::OPERATION_READ_BMIC_COMMAND,
                           bmic_writing = names::OPERATION_WRITE_BMIC_COMMAND;

TEST(PassThrough, RefusesWhatIsNoCommand) {
  const auto device = std::make_shared<ScriptedTreeDevice>(controller_type, "C");
  SCSIIdentify scsi;
  NoTransferControllerCommand<PauseBackgroundActivityTrait> bmic;
  DeviceOperation read_scsi(scsi_reading), write_scsi(scsi_writing), read_bmic(bmic_reading), write_bmic(bmic_writing),
      send_ata(names::OPERATION_SEND_ATA_COMMAND);
  const auto missing = names::ATTR_VALUE_STATUS_ARGUMENT_MISSING, invalid = names::ATTR_VALUE_STATUS_ARGUMENT_INVALID;
  const struct {
    DeviceOperation& operation;
    std::string_view argument;
    AttributeValue value;
    std::string_view status, complaint;
  } cases[] = {
      {read_scsi, "", {}, invalid, names::ATTR_NAME_SCSI_COMMAND},
      {write_scsi, "", {}, missing, names::ATTR_NAME_SCSI_COMMAND},
      {read_bmic, "", {}, missing, names::ATTR_NAME_BMIC_COMMAND},
      {write_bmic, "", {}, invalid, names::ATTR_NAME_BMIC_COMMAND},
      {write_scsi, names::ATTR_NAME_SCSI_COMMAND, static_cast<BmicCommand*>(&bmic), invalid,
       names::ATTR_NAME_SCSI_COMMAND},
      {write_bmic, names::ATTR_NAME_BMIC_COMMAND, static_cast<ScsiCommand*>(&scsi), invalid,
       names::ATTR_NAME_BMIC_COMMAND},
      {read_scsi, names::ATTR_NAME_SCSI_REQUEST, static_cast<SCSIRequest*>(nullptr), invalid,
       names::ATTR_NAME_SCSI_REQUEST},
      {write_bmic, names::ATTR_NAME_BMIC_REQUEST, "a text", invalid, names::ATTR_NAME_BMIC_REQUEST},
      {send_ata, "", {}, missing, names::ATTR_NAME_ATA_COMMAND},
      {send_ata, names::ATTR_NAME_ATA_REQUEST, "a text", invalid, names::ATTR_NAME_ATA_REQUEST},
      {send_ata, names::ATTR_NAME_ATA_COMMAND, static_cast<ScsiCommand*>(&scsi), invalid, names::ATTR_NAME_ATA_COMMAND},
  };
  for (const auto& [operation, argument, value, status, complaint] : cases) {
    if (!argument.empty()) operation.SetArgument(argument, value);
    const Core::OperationReturn result = device->perform(operation);
    EXPECT_EQ(result.getValueFor(names::ATTR_NAME_STATUS), status) << operation.row().name << " " << argument;
    EXPECT_EQ(result.getValueFor(names::ATTR_NAME_ARGUMENT_NAME), complaint);
  }
  EXPECT_TRUE(device->sent.empty());
}

TEST(PassThrough, FailsOnADeviceThatTakesNoCommands) {
  const auto root = std::make_shared<Schema::ModRoot>();
  SCSIIdentify scsi;
  NoTransferControllerCommand<PauseBackgroundActivityTrait> bmic;
  DeviceOperation read_scsi(scsi_reading), write_scsi(scsi_writing), read_bmic(bmic_reading), write_bmic(bmic_writing);
  for (DeviceOperation* operation :
       std::initializer_list<DeviceOperation*>{&read_scsi, &write_scsi, &read_bmic, &write_bmic}) {
    operation->SetArgument(names::ATTR_NAME_SCSI_COMMAND, static_cast<ScsiCommand*>(&scsi));
    operation->SetArgument(names::ATTR_NAME_BMIC_COMMAND, static_cast<BmicCommand*>(&bmic));
    EXPECT_FALSE(root->perform(*operation)) << operation->row().name;
  }
}

TEST(PassThrough, SendsPlainRequestsAsTheyAre) {
  const auto device = std::make_shared<ScriptedTreeDevice>(drive_type, "D");
  const Bytes block{0x12, 0, 0, 0, 8, 0};
  Bytes data(8), sense(18);
  SCSIRequest request;
  request.transferType = EnTransferType::In;
  request.cdb = block;
  request.data = data;
  request.sense = sense;

  DeviceOperation write(scsi_writing);
  device->answers = {{.data = Bytes(8, 7)}, Answer::check(5, 0x20), {.sent = false}};
  const auto run = [&](DeviceOperation& operation) {
    operation.SetArgument(names::ATTR_NAME_SCSI_REQUEST, &request);
    return device->perform(operation);
  };
  EXPECT_TRUE(run(write));
  EXPECT_EQ(data, Bytes(8, 7));
  EXPECT_EQ(run(write).getValueFor(names::ATTR_NAME_SCSI_ASC), "32");
  EXPECT_EQ(sense[12], 0x20);
  EXPECT_EQ(request.scsiStatus, 0) << "the result has it";
  EXPECT_FALSE(run(write)) << "nothing was sent";

  DeviceOperation read(scsi_reading);
  Bytes later(128);
  later[0] = 0x70;
  later[2] = 6;
  later[12] = 0x29;
  device->sent.clear();
  device->answers = {Answer::check(5, 0x20), {.data = later}};
  const Core::OperationReturn result = run(read);
  EXPECT_FALSE(result);
  EXPECT_EQ(result.getValueFor(names::ATTR_NAME_SCSI_SENSE_KEY), "6") << "the device was asked once more";
  EXPECT_EQ(result.getValueFor(names::ATTR_NAME_SCSI_ASC), "41");
  EXPECT_EQ(device->sent.size(), 2);
}

TEST(PassThrough, TellsWhatBecameOfAtaCommands) {
  struct Drive : ScriptedTreeDevice {
    using ScriptedTreeDevice::ScriptedTreeDevice;
    bool sendATACommand(ATACommand& command) override {
      const bool arrived = ScriptedDevice::sendATACommand(command);
      command.Request().returned = {4, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x51};
      return arrived;
    }
  };
  const auto drive = std::make_shared<Drive>(drive_type, "D");
  DeviceOperation send(names::OPERATION_SEND_ATA_COMMAND);
  const std::string registers = "04 00 00 00 00 00 00 00 00 00 51";
  ATARequest request;
  request.timeout = 30;
  request.current[6] = 0xEC;
  ATACommand command;
  for (const bool sent : {true, false}) {
    drive->answers = {{.lowLevelStatus = sent ? 0 : 5, .sent = sent}};
    send.SetArgument(names::ATTR_NAME_ATA_REQUEST, &request);
    send.SetArgument(names::ATTR_NAME_ATA_COMMAND, &command);
    const Core::OperationReturn result = drive->perform(send);
    EXPECT_EQ(static_cast<bool>(result), sent);
    EXPECT_EQ(result.getValueFor(names::ATTR_NAME_ATA_RESULT_REGISTERS), registers);
    EXPECT_EQ(request.returned[10], 0x51);
    EXPECT_EQ(request.lowLevelStatus, sent ? 0 : 5);
    EXPECT_EQ(request.timeout, 30);
  }
  EXPECT_EQ(drive->blocks(), Texts(2, "000000000000EC00")) << "of two commands only the request goes out";
  send.SetArgument(names::ATTR_NAME_ATA_COMMAND, &command);
  EXPECT_TRUE(drive->perform(send));
  EXPECT_EQ(command.ResultRegisters(), registers);

  send.SetArgument(names::ATTR_NAME_ATA_COMMAND, &command);
  EXPECT_EQ(std::make_shared<Schema::ModRoot>()->perform(send).getValueFor(names::ATTR_NAME_STATUS),
            names::ATTR_VALUE_STATUS_NOT_SUPPORTED);
}

TEST(PassThrough, SendsFramesToExpanders) {
  struct Expander : Schema::Expander {
    using Schema::Expander::Expander;
    bool arrives = true;
    bool sendSMPCommand(SMPCommand& command) override {
      command.Request().returned = {2, 0};
      return arrives;
    }
  };
  using Core::SysMod::Protocol;
  const auto expander = std::make_shared<Expander>(device_handle(Protocol::CISS_PQI, "0", "CISS:", "EXPANDER"));
  DeviceOperation send(names::OPERATION_SEND_SMP_COMMAND);
  for (const bool arrives : {true, false}) {
    expander->arrives = arrives;
    SMPRequest request;
    send.SetArgument(names::ATTR_NAME_SMP_REQUEST, &request);
    EXPECT_EQ(static_cast<bool>(expander->perform(send)), arrives);
    EXPECT_EQ(request.returned[0], 2);
  }
  EXPECT_EQ(expander->perform(send).getValueFor(names::ATTR_NAME_ARGUMENT_NAME), names::ATTR_NAME_SMP_COMMAND);

  const Core::Filter& filter = Core::operation(names::OPERATION_SEND_SMP_COMMAND).filter;
  EXPECT_FALSE(filter.refusal(*expander));
  const auto on_old_road = std::make_shared<Expander>(device_handle(Protocol::CISS, "0", "CISS:", "EXPANDER"));
  EXPECT_TRUE(filter.refusal(*on_old_road));
}

TEST(PassThrough, IsNotOfferedWhereItCouldDoHarmOrNothing) {
  const auto root = std::make_shared<Schema::ModRoot>();
  const auto controller = std::make_shared<Schema::ArrayController>("", std::uint16_t{32}, std::uint16_t{128}, "1");
  const auto drive = std::make_shared<ScriptedTreeDevice>(drive_type, "D");
  root->receive(controller);
  controller->receive(drive);
  const auto reason = [](std::string_view operation, Core::Device& device) {
    const auto refusal = Core::operation(operation).filter.refusal(device);
    return refusal ? refusal->getValueFor(names::ATTR_NAME_UNAVAILABLE_REASON) : "";
  };
  const auto reasons = [&](Core::Device& device) {
    return Texts{reason(scsi_reading, device), reason(scsi_writing, device), reason(bmic_reading, device),
                 reason(bmic_writing, device)};
  };
  const std::string active(names::ATTR_VALUE_UNAVAILABLE_REASON_OFA_ACTIVE),
      no_scsi(names::ATTR_VALUE_UNAVAILABLE_REASON_NOT_A_SCSI_DEVICE),
      no_bmic(names::ATTR_VALUE_UNAVAILABLE_REASON_NOT_A_BMIC_DEVICE);
  EXPECT_EQ(reasons(*root), (Texts{no_scsi, no_scsi, no_bmic, no_bmic}));
  EXPECT_EQ(reasons(*drive), Texts(4)) << "also while it isn't well: whoever sends the command has judged that";

  const std::pair<std::string_view, Texts> states[] = {
      {names::ATTR_VALUE_OFA_STATUS_NOT_RUNNING, Texts(4)},
      {names::ATTR_VALUE_OFA_STATUS_INITIATE_DELAYING, Texts(4)},
      {names::ATTR_VALUE_OFA_STATUS_INITIATE_PENDING, {active, active, "", ""}},
      {names::ATTR_VALUE_OFA_STATUS_FLUSHING, {active, active, active, active}}};
  for (const auto& [state, expected] : states) {
    controller->Publish(names::ATTR_NAME_OFA_STATUS, state);
    EXPECT_EQ(reasons(*controller), expected) << state;
  }
  EXPECT_EQ(reasons(*drive), (Texts{"", "", active, active})) << "drives still take commands of their own";

  constexpr std::string_view ata = names::OPERATION_SEND_ATA_COMMAND;
  EXPECT_EQ(reason(ata, *controller), names::ATTR_VALUE_UNAVAILABLE_REASON_NOT_AN_ATA_DEVICE);
  EXPECT_EQ(reason(ata, *drive), names::ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE);
  drive->Publish(names::ATTR_NAME_PROTOCOL, names::ATTR_VALUE_PROTOCOL_SATA);
  EXPECT_EQ(reason(ata, *drive), "");
}

}  // namespace
