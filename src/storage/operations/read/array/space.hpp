// How the logical drives of an array share the room on its drives. An array with a hole in it isn't flashed, so this is
// plain arithmetic on what the controller told, apart from asking it. That can be nonsense: nothing wraps round here,
// and a logical drive that begins inside another is as bad as a hole.
#pragma once

#include <algorithm>
#include <vector>

#include "storage/operations/drive_extent.hpp"

namespace Operations {

struct DriveSize {
  std::uint64_t blocks;
  std::uint32_t reserved;   ///< blocks of these that the controller keeps for itself
  std::uint16_t blockSize;  ///< in bytes
  std::uint8_t physicalBlockExponent = 0;
};

/// What each drive of an array can give.
struct CommonSize {
  std::uint64_t blocks = 0;
  std::uint32_t reserved = 0;
  std::uint16_t blockSize = 512;  ///< 0 when the drives don't tell
  std::uint32_t alignment = 512;  ///< in bytes: logical drives are fast when they begin at a multiple

  std::uint64_t usable() const { return blocks - std::min<std::uint64_t>(blocks, reserved); }
};

CommonSize common_size(const std::vector<DriveSize>& drives);

struct LogicalDrivePlace {
  std::uint16_t number;
  DriveExtent extent;
  std::uint8_t alignmentExponent = 0;  ///< it was laid out on 2 to the power of this blocks of 512 bytes
};

/// Numbers of blocks are those of each drive.
struct ArraySpace {
  std::uint64_t used = 0;  ///< up to the end of the last one, less what only their alignment leaves between them
  std::uint64_t free = 0;
  std::uint64_t nextOffset = 0;  ///< where another logical drive would begin
  std::uint64_t largestGap = 0;
  std::uint64_t largestAlignedBlock = 0;  ///< all logical drives but one at the very beginning start at a multiple
  bool hasGaps = false;
  bool hasUnaligned = false;
  std::uint16_t lastDrive = 0;  ///< the logical drive behind all others
  double percentUsed = 0;
};

ArraySpace space_of(const std::vector<LogicalDrivePlace>& logicalDrives, const CommonSize& drive);

}  // namespace Operations
