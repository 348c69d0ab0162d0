// Blocks of a logical drive, read and written by SCSI commands.
#pragma once

#include <cstdint>
#include <string>

#include "base/requests.hpp"

namespace Core::SysMod {

class OpenDeviceNode;

class LogicalIOCommandHandler {
 public:
  /// Whether the blocks were read (In) or written (any other transfer type). Protocol and addresses are the fields 20,
  /// 21 and 24 of the device handle. The request's status says why the command was not sent, as far as that is known.
  static bool SendLogicalIOCommand(OpenDeviceNode& node, std::uint16_t protocol, const std::string& address,
                                   const std::string& parentAddress,
                                   Interface::SysMod::Command::LogicalIORequest& request);
};

}  // namespace Core::SysMod
