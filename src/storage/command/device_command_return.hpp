// Runs a command on behalf of an operation:
//
//   SenseControllerCommand<IdentifyControllerTrait> identify;
//   if (!DeviceCommandReturn::executeCommand(identify, controller, result)) return result;
//   publish(controller, *identify.result(), rules);
#pragma once

#include "storage/command/command.hpp"
#include "storage/core/operation_return.hpp"

class FlashSESFirmware;

namespace DeviceCommandReturn {

// Records how a command failed.
void recordFailure(const SCSIStatus& command, Core::OperationReturn& result);
void recordFailure(const NVMECommand& command, Core::OperationReturn& result);
void recordFailure(const FlashSESFirmware& command, Core::OperationReturn& result);

/// Returns whether the device carried the command out, and records in the result why not. When the result already holds
/// a failure nothing is sent, so that of several commands none follows the first that failed.
template <class Command, class Device>
bool executeCommand(Command&& command, Device& device, Core::OperationReturn& result) {
  if (!result) return false;
  const bool done = command(device);
  if (!done) recordFailure(command, result);
  return done;
}

}  // namespace DeviceCommandReturn
