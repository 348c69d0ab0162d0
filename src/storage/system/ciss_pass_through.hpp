// SCSI commands through the device node of an array controller's legacy driver.
#pragma once

#include "storage/system/open_device_node.hpp"

namespace Core::SysMod {

/// Returns 0 when the command reached the device, and otherwise an error number. A block-SCSI node leads only to the
/// controller itself, whatever the address.
int SendCISSPassthruCommand(OpenDeviceNode& node, const LunAddress& lun,
                            Interface::SysMod::Command::SCSIRequest& request);

/// The same for a message to a device, to the task that it has at hand for example. It carries no data.
int SendCISSPassthruMessage(OpenDeviceNode& node, const LunAddress& lun,
                            Interface::SysMod::Command::SCSIRequest& request);

}  // namespace Core::SysMod
