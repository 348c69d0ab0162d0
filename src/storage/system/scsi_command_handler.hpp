// The road that a SCSI command takes to its device. Whether a send succeeded is decided here for every road.
#pragma once

#include <string_view>

#include "base/requests.hpp"
#include "storage/system/open_device_node.hpp"

namespace Core::SysMod {

/// Where a command goes, in the words of the device handle.
struct Target {
  Protocol protocol;
  std::string_view address;
  std::string_view parentAddress;
  std::string_view deviceType;
};

class SCSICommandHandler {
 public:
  /// Whether the command reached the device and the driver did not fail it (command status 4 and above). The device may
  /// still have refused it: its own word is the request's SCSI status. A send that failed without a word of driver or
  /// device has a low-level status.
  static bool SendSCSICommand(OpenDeviceNode& node, const Target& target,
                              Interface::SysMod::Command::SCSIRequest& request);

  /// Whether the expander answered. The answer stands in the request.
  static bool SendSMPCommand(OpenDeviceNode& node, const Target& target,
                             Interface::SysMod::Command::SMPRequest& request);

  /// Asks a controller's driver to register newly attached disks.
  static bool SendRegNewDisk(OpenDeviceNode& node);
};

}  // namespace Core::SysMod
