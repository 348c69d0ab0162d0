#include "storage/command/device_command_return.hpp"

#include "storage/command/firmware_commands.hpp"

namespace DeviceCommandReturn {

void recordFailure(const SCSIStatus& command, Core::OperationReturn& result) {
  if (command.i32LowLevelStatus() != 0)
    result.Fail(command.statusDescription(), {{names::ATTR_NAME_LOW_LEVEL_STATUS, command.i32LowLevelStatus()}});
  else
    result.Fail(command.statusDescription(), {{names::ATTR_NAME_SCSI_COMMAND_STATUS, command.wCommandStatus()},
                                              {names::ATTR_NAME_SCSI_STATUS, command.bScsiStatus()},
                                              {names::ATTR_NAME_SCSI_SENSE_KEY, command.bSenseKey()},
                                              {names::ATTR_NAME_SCSI_ASC, command.bASC()},
                                              {names::ATTR_NAME_SCSI_ASCQ, command.bASCQ()}});
}

void recordFailure(const NVMECommand& command, Core::OperationReturn& result) {
  const NVMERequest& request = command.Request();
  if (request.lowLevelStatus != 0)
    result.Fail(names::ATTR_VALUE_STATUS_FAILURE, {{names::ATTR_NAME_LOW_LEVEL_STATUS, request.lowLevelStatus}});
  else
    result.Fail(names::ATTR_VALUE_STATUS_FAILURE, {{names::ATTR_NAME_SCSI_COMMAND_STATUS, request.commandStatus},
                                                   {names::ATTR_NAME_NVME_COMMAND_STATUS, request.commandStatus}});
}

void recordFailure(const FlashSESFirmware& command, Core::OperationReturn& result) {
  recordFailure(static_cast<const SCSIStatus&>(command), result);
  if (result.hasAttributeAndIs(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_DEVICE_FLASH_ERROR))
    result.Publish(names::ATTR_NAME_ADDITIONAL_STATUS, command.addtionalStatus());
}

}  // namespace DeviceCommandReturn
