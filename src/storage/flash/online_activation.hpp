// How a controller takes over new firmware while it works, without a reboot. When it objects, the result tells why.
#pragma once

#include "storage/core/device_operation.hpp"
#include "storage/schema/array_controller.hpp"

namespace Operations {

/// Asks whether it could, and succeeds when it answers: without ATTR_NAME_VALIDATE_FAILURE_REASON it can.
void DoOFAValidate(Schema::ArrayController& controller, const Core::DeviceOperation& operation,
                   Core::OperationReturn& result);
/// Has it begin, at once or after a delay.
void DoOFAInitiate(Schema::ArrayController& controller, const Core::DeviceOperation& operation,
                   Core::OperationReturn& result);
/// Calls off what hasn't begun.
void DoOFAAbort(Schema::ArrayController& controller, const Core::DeviceOperation& operation,
                Core::OperationReturn& result);
void DoOFASoftReset(Schema::ArrayController& controller, const Core::DeviceOperation& operation,
                    Core::OperationReturn& result);

}  // namespace Operations
