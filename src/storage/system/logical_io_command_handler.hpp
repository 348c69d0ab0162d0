// Blocks of a logical drive, read and written by SCSI commands.
#pragma once

#include "base/requests.hpp"
#include "storage/system/scsi_command_handler.hpp"

namespace Core::SysMod {

class LogicalIOCommandHandler {
 public:
  /// Whether all blocks were read (In) or written (any other transfer type). The request's status says why the command
  /// was not sent, as far as that is known.
  static bool SendLogicalIOCommand(OpenDeviceNode& node, const Target& drive,
                                   Interface::SysMod::Command::LogicalIORequest& request);
};

}  // namespace Core::SysMod
