// Makes a drive behind a RAID controller erase ALL THAT IT HOLDS, for good. No operation does that: whoever offers it
// asks people first.
#pragma once

#include "storage/core/operation_return.hpp"
#include "storage/schema/physical_drive.hpp"

namespace Operations {

/// Starts it. How far it is, the next read of the drive tells. The request says how, as controllers put it: in the bits
/// 5 to 7 one of four patterns (0 to 3), a restricted (4) or unrestricted (5) sanitize, or unmap (6); for a sanitize in
/// the bits 3 and 4 crypto scramble (0), block erase (1) or overwrite (2). A drive that does it itself, because its
/// controller can't, is overwritten when no sanitize is asked for. To a controller a request of 0 means nothing: it
/// fails.
///
/// The result tells a failure. When it already holds one, nothing is erased.
void DoSanitizeErase(Schema::PhysicalDrive& drive, std::uint16_t request, Core::OperationReturn& result);

}  // namespace Operations
