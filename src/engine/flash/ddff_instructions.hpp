// The commands in a DDFF package's program. What none of them can hold is refused by an exception of the engine.
#pragma once

#include "base/ddff.hpp"
#include "engine/runtime/exception.hpp"

namespace KestroComponent {

FW_EXCEPTION(InvalidScsiCdbSizeException, RuntimeExceptionBase, "Invalid cdb size.");
FW_EXCEPTION(InvalidCtrlCmdCodeException, RuntimeExceptionBase, "Invalid Controller command code");
FW_EXCEPTION(MaxParametersException, RuntimeExceptionBase, "Will exceed maximum parameters limit");

/// For the drive.
payload::DDFF_SCSI_INST scsi_instruction(std::span<const std::uint8_t> cdb);
/// For the controller itself.
payload::DDFF_CTRL_INST controller_instruction(std::uint8_t command, std::span<const std::uint8_t> parameters = {});

}  // namespace KestroComponent
