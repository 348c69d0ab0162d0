// SCSI commands through the device node of the aacraid driver.
#pragma once

#include "base/requests.hpp"
#include "storage/system/open_device_node.hpp"

namespace Core::SysMod {

/// Returns 0 when the device answered, and otherwise an error number.
int SendARCSCSIPassthrough(OpenDeviceNode& node, const ScsiAddress& address,
                           Interface::SysMod::Command::SCSIRequest& request);

}  // namespace Core::SysMod
