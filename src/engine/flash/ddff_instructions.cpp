#include "engine/flash/ddff_instructions.hpp"

#include <stdexcept>

namespace KestroComponent {

payload::DDFF_SCSI_INST scsi_instruction(std::span<const std::uint8_t> cdb) try {
  return DDFF::scsi_instruction(cdb);
} catch (const std::length_error&) {
  throw InvalidScsiCdbSizeException() << "scsi cdb length should be between " << 6 << " and " << 16 << "\n";
}

payload::DDFF_CTRL_INST controller_instruction(std::uint8_t command, std::span<const std::uint8_t> parameters) try {
  return DDFF::controller_instruction(command, parameters);
} catch (const std::invalid_argument&) {
  throw InvalidCtrlCmdCodeException() << "Nonzero command code expected\n";
} catch (const std::length_error&) {
  throw MaxParametersException() << "Cannot add " << parameters.size() << "bytes. Only"
                                 << sizeof(payload::DDFF_CTRL_INST::bParameters) << " bytes left\n";
}

}  // namespace KestroComponent
