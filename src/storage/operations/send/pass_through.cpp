// Runs a caller's own command on a device. The command arrives as a pointer, stays the caller's, and tells afterwards
// how it ended:
//
//   Inquiry inquiry;
//   operation->SetArgument(names::ATTR_NAME_SCSI_COMMAND, static_cast<ScsiCommand*>(&inquiry));
//   device.perform(*operation);
#include "storage/command/scsi_commands.hpp"
#include "storage/operations/operation.hpp"
#include "storage/schema/array_controller.hpp"
#include "storage/schema/enclosure.hpp"

namespace Operations {

namespace {

constexpr std::string_view scsi_command = names::ATTR_NAME_SCSI_COMMAND, scsi_request = names::ATTR_NAME_SCSI_REQUEST,
                           bmic_command = names::ATTR_NAME_BMIC_COMMAND, bmic_request = names::ATTR_NAME_BMIC_REQUEST,
                           ata_command = names::ATTR_NAME_ATA_COMMAND, ata_request = names::ATTR_NAME_ATA_REQUEST,
                           smp_command = names::ATTR_NAME_SMP_COMMAND, smp_request = names::ATTR_NAME_SMP_REQUEST;

template <class Transport>
bool lacks(Core::Device& device) {
  return !dynamic_cast<Transport*>(&device);
}

/// What is behind a controller may still take commands while it activates firmware.
const Core::Filter for_scsi = {{[](Core::Device& device) {
                                  return device.type() == names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER &&
                                         Schema::ArrayController::IsOFARunning(device);
                                },
                                names::ATTR_VALUE_UNAVAILABLE_REASON_OFA_ACTIVE, Schema::activationComment},
                               {lacks<SCSIDevice>, names::ATTR_VALUE_UNAVAILABLE_REASON_NOT_A_SCSI_DEVICE}};
const Core::Filter for_bmic = Schema::notDuringActivation +
                              Core::Filter{{lacks<BMICDevice>, names::ATTR_VALUE_UNAVAILABLE_REASON_NOT_A_BMIC_DEVICE}};
const Core::Filter for_ata = {{lacks<ATADevice>, names::ATTR_VALUE_UNAVAILABLE_REASON_NOT_AN_ATA_DEVICE},
                              {[](Core::Device& drive) {
                                 return !drive.hasAttributeAndIs(names::ATTR_NAME_PROTOCOL,
                                                                 names::ATTR_VALUE_PROTOCOL_SATA);
                               },
                               names::ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE}};
const Core::Filter for_smp = {{[](Core::Device& device) {
                                 const auto* const expander = dynamic_cast<SCSIDevice*>(&device);
                                 return !expander || !expander->CanSendSMPCommand();
                               },
                               names::ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE}};

/// Null when the device takes no such commands. The result says so then.
SCSIDevice* scsi_device(Core::Device& device, OperationReturn& result) {
  auto* const found = dynamic_cast<SCSIDevice*>(&device);
  if (!found)
    result.Fail(names::ATTR_VALUE_STATUS_FAILURE, {{names::ATTR_NAME_OPERATION_FAILURE_REASON,
                                                    names::ATTR_VALUE_OPERATION_FAILURE_REASON_INVALID_SCSI_DEVICE}});
  return found;
}
BMICDevice* bmic_device(Core::Device& device, OperationReturn& result) {
  auto* const found = dynamic_cast<BMICDevice*>(&device);
  if (!found) result.Fail(names::ATTR_VALUE_STATUS_FAILURE);
  return found;
}

/// Null when the argument is of another type. The result says so then.
template <class T>
T* object(const DeviceOperation& operation, std::string_view name, OperationReturn& result) {
  T* const found = operation.getArgAnyValue(name).get<T*>();
  if (!found) result.Fail(names::ATTR_VALUE_STATUS_ARGUMENT_INVALID, {{names::ATTR_NAME_ARGUMENT_NAME, name}});
  return found;
}

template <class Command, class Device>
void run(const DeviceOperation& operation, std::string_view name, Device& device, OperationReturn& result) {
  if (auto* const command = object<Command>(operation, name, result)) executeCommand(*command, device, result);
}

/// Sends a request as its owner made it, sense buffer and time-out included.
class PrivateSCSICommand : public ScsiCommand {
 public:
  explicit PrivateSCSICommand(const SCSIRequest& request) : request_(request) {}

 protected:
  bool sendCommand(SCSIDevice& device) override {
    Request() = request_;
    return device.sendSCSICommand(*this) && Request().good();
  }

 private:
  const SCSIRequest& request_;
};

class PrivateBMICCommand : public BmicCommand {
 public:
  explicit PrivateBMICCommand(const BMICRequest& request) : request_(request) {}

 protected:
  bool sendCommand(BMICDevice& device) override {
    Request() = request_;
    return device.sendBMICCommand(*this) && Request().good();
  }

 private:
  const BMICRequest& request_;
};

/// For commands that bring data or have none.
OperationReturn read_by_scsi(Core::Device& device, const DeviceOperation& operation) {
  OperationReturn result;
  SCSIDevice* const target = scsi_device(device, result);
  if (!target) return result;
  if (!operation.hasArgument(scsi_request)) {
    run<ScsiCommand>(operation, scsi_command, *target, result);
  } else if (const auto* const request = object<SCSIRequest>(operation, scsi_request, result)) {
    PrivateSCSICommand command(*request);
    command.PassThrough(true);
    command.NoCache(true);
    executeCommand(command, *target, result);
    result.Receive(names::ATTR_NAME_SCSI_STATUS, command.bScsiStatus());
    SCSIRequestSense<128> sense;
    if (command.bScsiStatus() == 0 || !sense(*target)) return result;
    const SenseData data = sense.sense();
    result.Receive(names::ATTR_NAME_SCSI_SENSE_KEY, data.key);
    result.Receive(names::ATTR_NAME_SCSI_ASC, data.asc);
    result.Receive(names::ATTR_NAME_SCSI_ASCQ, data.ascq);
  }
  return result;
}

/// For commands that send data, and for plain requests (ATTR_NAME_SCSI_REQUEST) in any direction. A request gets its
/// data and sense bytes, and whether all of the data went over. The operation's result has its status.
OperationReturn write_by_scsi(Core::Device& device, const DeviceOperation& operation) {
  OperationReturn result;
  SCSIDevice* const target = scsi_device(device, result);
  if (!target) return result;
  if (operation.hasArgument(scsi_request)) {
    if (auto* const request = object<SCSIRequest>(operation, scsi_request, result)) {
      PrivateSCSICommand command(*request);
      executeCommand(command, *target, result);
      request->commandStatus = command.Request().commandStatus;
      request->rest = command.Request().rest;
    }
  } else if (operation.hasArgument(scsi_command)) {
    run<ScsiCommand>(operation, scsi_command, *target, result);
  } else {
    return argument_missing(scsi_command);
  }
  return result;
}

OperationReturn read_by_bmic(Core::Device& device, const DeviceOperation& operation) {
  if (!operation.hasArgument(bmic_command)) return argument_missing(bmic_command);
  OperationReturn result;
  if (BMICDevice* const target = bmic_device(device, result))
    run<BmicCommand>(operation, bmic_command, *target, result);
  return result;
}

/// It takes plain requests (ATTR_NAME_BMIC_REQUEST) too.
OperationReturn write_by_bmic(Core::Device& device, const DeviceOperation& operation) {
  OperationReturn result;
  BMICDevice* const target = bmic_device(device, result);
  if (!target) return result;
  if (operation.hasArgument(bmic_request) && !operation.hasArgument(bmic_command)) {
    if (const auto* const request = object<BMICRequest>(operation, bmic_request, result))
      executeCommand(PrivateBMICCommand(*request), *target, result);
  } else {
    run<BmicCommand>(operation, bmic_command, *target, result);
  }
  return result;
}

/// Runs the caller's command, or one made of a plain request, which then has all that became of it. `run` records in
/// the result how the command went.
template <class Command, class Request, class Run>
OperationReturn run_either(const DeviceOperation& operation, std::string_view request_name,
                           std::string_view command_name, Run run) {
  OperationReturn result;
  if (operation.hasArgument(request_name)) {
    if (auto* const request = object<Request>(operation, request_name, result)) {
      Command command;
      command.Request() = *request;
      run(command, result);
      *request = command.Request();
    }
  } else if (!operation.hasArgument(command_name)) {
    return argument_missing(command_name);
  } else if (auto* const command = object<Command>(operation, command_name, result)) {
    run(*command, result);
  }
  return result;
}

OperationReturn send_by_ata(ATADevice& drive, const DeviceOperation& operation) {
  return run_either<ATACommand, ATARequest>(
      operation, ata_request, ata_command, [&](ATACommand& command, OperationReturn& result) {
        if (!command(drive)) result.Fail(names::ATTR_VALUE_STATUS_FAILURE);
        result.Receive(names::ATTR_NAME_ATA_RESULT_REGISTERS, command.ResultRegisters());
      });
}
OperationReturn takes_no_ata(Core::Device&) { return OperationReturn(names::ATTR_VALUE_STATUS_NOT_SUPPORTED); }

OperationReturn send_by_smp(Schema::Expander& expander, const DeviceOperation& operation) {
  return run_either<SMPCommand, SMPRequest>(operation, smp_request, smp_command,
                                            [&](SMPCommand& command, OperationReturn& result) {
                                              if (!command(expander)) result.Fail(names::ATTR_VALUE_STATUS_FAILURE);
                                            });
}

const Core::OperationRows rows = {
    {names::OPERATION_READ_SCSI_COMMAND, Kind::write, on<read_by_scsi>, for_scsi},
    {names::OPERATION_WRITE_SCSI_COMMAND, Kind::write, on<write_by_scsi>, for_scsi},
    {names::OPERATION_READ_BMIC_COMMAND, Kind::write, on<read_by_bmic>, for_bmic},
    {names::OPERATION_WRITE_BMIC_COMMAND, Kind::write, on<write_by_bmic>, for_bmic},
    {.name = names::OPERATION_SEND_ATA_COMMAND,
     .kind = Kind::read,
     .perform = on<send_by_ata, takes_no_ata>,
     .filter = for_ata,
     .modifier = EnTypeModifier::on_request},
    {.name = names::OPERATION_SEND_SMP_COMMAND,
     .kind = Kind::read,
     .perform = on<send_by_smp>,
     .filter = for_smp,
     .modifier = EnTypeModifier::on_request},
};

}  // namespace

}  // namespace Operations
