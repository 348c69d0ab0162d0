// A RAID controller keeps which of its drives blink, so that somebody finds them, and for how long. All that changes it
// reads it, and sends it back as a whole.
#pragma once

#include "storage/operations/operation.hpp"
#include "storage/schema/drive_map.hpp"

namespace Operations {

/// Makes drives of the controller that `device` belongs to blink, or lets them be. The operation's arguments say for
/// how long, and what becomes of the controller's other drives.
OperationReturn blinkDevices(BMICDevice& device, const Schema::DriveMap& drives, const DeviceOperation& operation);

}  // namespace Operations
