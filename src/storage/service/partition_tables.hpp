// What a host finds the partitions of a logical drive by: the boot record (MBR) in its first block, and the two headers
// of the GUID partition table (GPT), the second of which lies where the first one says. They are marked as deleted
// before the drive is, so that nothing is found by them when another drive comes to lie in its place. A drive whose
// blocks are shorter than 512 bytes is left alone.
#pragma once

#include "base/payloads.hpp"
#include "storage/schema/array.hpp"

namespace Schema {

bool HasMBR(LogicalDrive& drive);
/// Whether there was one. A mark that couldn't be written, as it seems, may stand there all the same.
bool DeleteMBR(LogicalDrive& drive);
/// Whether the drive has one again.
bool RestoreMBR(LogicalDrive& drive);

/// The blocks of the headers that were there.
std::vector<std::uint64_t> DeleteGPT(LogicalDrive& drive);
/// Whether all of them are headers again.
bool RestoreGPT(LogicalDrive& drive, const std::vector<std::uint64_t>& headers);
/// Overwrites both headers, and the first one's block also when it holds something else. False when a block couldn't be
/// read or written.
bool ZeroGPT(LogicalDrive& drive);

// The same for whoever has only the controller, and the configuration of one of its logical drives. False when nothing
// was written that should have been; a drive with blocks of another length than 512 or 4096 bytes is left alone.

bool ZeroMBR(BMICDevice& controller, std::uint16_t drive, const payload::LOGICAL_DRIVE_CONFIG& configuration);
/// Gives a boot record the configuration's signature, unless it has one. `byteCountTransfer`: the controller is told
/// the length in bytes, not in blocks.
bool SetMBRSignatureIfZero(BMICDevice& controller, std::uint16_t drive, bool byteCountTransfer,
                           const payload::LOGICAL_DRIVE_CONFIG& configuration);

}  // namespace Schema
