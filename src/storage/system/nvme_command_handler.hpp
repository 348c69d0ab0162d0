// NVMe admin commands on their way to a drive.
#pragma once

#include <string_view>

#include "base/requests.hpp"

namespace Core::SysMod {

class NVMECommandHandler {
 public:
  /// Whether the drive carried the command out; if not, the request says why, as far as that is known. The adapter is
  /// named by its unique key, field 3 of the device handle. Only Out and InOut carry data: what a drive tells of itself
  /// is read with Nvme_Identify.
  static bool SendNVMECommand(std::string_view adapter, Interface::SysMod::Command::NVMERequest& request);
};

}  // namespace Core::SysMod
