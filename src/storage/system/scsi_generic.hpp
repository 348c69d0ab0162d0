// SCSI commands to a device node that takes them itself.
#pragma once

#include <chrono>

#include "base/requests.hpp"
#include "storage/system/open_device_node.hpp"

namespace Core::SysMod {

/// Returns 0 when the device answered, and otherwise an error number.
int send_by_scsi_generic(OpenDeviceNode& node, Interface::SysMod::Command::SCSIRequest& request,
                         std::chrono::milliseconds shortest_timeout = {});

}  // namespace Core::SysMod
