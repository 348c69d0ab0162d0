// What the storage library takes in place of a command block: a request with the block, the data and room for the
// device's words. It borrows all three, which must outlive it.
#pragma once

#include <cstdint>
#include <span>

#include "base/requests.hpp"
#include "engine/hal/command/cdb.hpp"
#include "engine/runtime/exception.hpp"

namespace hal {

namespace SCSIRequestSupport {

FW_EXCEPTION(DataBufferUnsupportedException, RuntimeExceptionBase, "Command does not support a data buffer");
FW_EXCEPTION(DataBufferRequiredException, RuntimeExceptionBase, "Data buffer pointer required but NULL");
FW_EXCEPTION(BufferOverRunException, RuntimeExceptionBase, "Segment size exceeds remaining buffer length");

/// `data` is all of the caller's data. The request gets the block's segment of it.
Interface::SysMod::Command::SCSIRequest build(const CDB& cdb, std::span<std::uint8_t> data,
                                              std::span<std::uint8_t> sense);

}  // namespace SCSIRequestSupport

namespace AtaRequest {

FW_EXCEPTION(InconsistentCountBufferSizeException, RuntimeExceptionBase,
             "Inconsistent combination of count, buffer and size parameter values");
FW_EXCEPTION(InconsistentSizeDirectionException, RuntimeExceptionBase,
             "Inconsistent combination of size and direction parameter values");
FW_EXCEPTION(CountExceedsSizeException, RuntimeExceptionBase, "Count parameter value exceeds size parameter value");
FW_EXCEPTION(UnsupportedCommandFeatureException, RuntimeExceptionBase, "Unsupported ATA command and/or feature values");
FW_EXCEPTION(ParameterValueTooLargeException, RuntimeExceptionBase, "Parameter value too large for a 28b command");

/// The same command for a device that takes ATA commands as they are. The SCSI command must be ATA PASS-THROUGH(16),
/// and the ATA command in it one that the engine uses.
Interface::SysMod::Command::ATARequest build(const Interface::SysMod::Command::SCSIRequest& pass_through);

}  // namespace AtaRequest

}  // namespace hal
