#include "storage/operations/read/array/space.hpp"

#include <limits>
#include <map>

namespace Operations {

namespace {

constexpr std::uint64_t most = std::numeric_limits<std::uint64_t>::max();

std::uint64_t sum(std::uint64_t a, std::uint64_t b) { return b > most - a ? most : a + b; }

std::uint64_t next_multiple(std::uint64_t value, std::uint64_t step) {
  const std::uint64_t excess = value % step;
  return excess == 0 ? value : sum(value, step - excess);
}

/// One that doesn't fit into 16 bits isn't believed.
std::uint32_t physical_block_size(const DriveSize& drive) {
  const std::uint32_t size = std::uint32_t{drive.blockSize} << std::min<unsigned>(drive.physicalBlockExponent, 16);
  return size <= 0xFFFF ? size : drive.blockSize;
}

/// In blocks. One that doesn't begin where its own alignment would have it has none.
std::uint64_t alignment_of(const LogicalDrivePlace& drive, std::uint16_t block_size) {
  constexpr unsigned unit = 9, too_large = 64 - unit;
  if (block_size == 0 || drive.alignmentExponent >= too_large) return 1;
  const std::uint64_t blocks = (std::uint64_t{1} << (drive.alignmentExponent + unit)) / block_size;
  return blocks == 0 || drive.extent.offset % blocks != 0 ? 1 : blocks;
}

}  // namespace

CommonSize common_size(const std::vector<DriveSize>& drives) {
  CommonSize common{.blocks = most, .blockSize = 0, .alignment = 1};
  for (const DriveSize& drive : drives) {
    if (drive.blocks < common.blocks) {
      common.blocks = drive.blocks;
      common.reserved = drive.reserved;
    }
    if (drive.blockSize != 0) common.blockSize = drive.blockSize;
    common.alignment = std::max(common.alignment, physical_block_size(drive));
  }
  return common;
}

ArraySpace space_of(const std::vector<LogicalDrivePlace>& logicalDrives, const CommonSize& drive) {
  ArraySpace space{.free = drive.usable()};
  if (logicalDrives.empty()) return space;

  struct Part {
    std::uint64_t length, alignment;
    std::uint16_t number;
  };
  std::map<std::uint64_t, Part> parts;  // by their offsets
  const std::uint64_t alignment = drive.blockSize == 0 ? 1 : std::max(1u, drive.alignment / drive.blockSize);
  for (const LogicalDrivePlace& each : logicalDrives) {
    const std::uint64_t offset = each.extent.offset, own = alignment_of(each, drive.blockSize);
    parts.insert_or_assign(offset, Part{each.extent.length, own, each.number});
    if (own < alignment && offset % alignment != 0) space.hasUnaligned = true;
    constexpr std::uint64_t larger_than_counts = 1 << 21;
    const std::uint64_t block = offset & (~offset + 1);
    if (block != 0 && block < larger_than_counts)
      space.largestAlignedBlock = std::min(block, space.largestAlignedBlock ? space.largestAlignedBlock : block);
  }
  const auto& [last_offset, last] = *parts.rbegin();
  space.lastDrive = last.number;
  space.nextOffset = next_multiple(sum(last_offset, last.length), alignment);

  std::uint64_t end = 0, end_when_closed_up = parts.begin()->first;
  for (const auto& [offset, part] : parts) {
    const std::uint64_t gap = offset - std::min(end, offset);
    space.largestGap = std::max(space.largestGap, gap);
    space.hasGaps = offset < end || gap >= part.alignment;  // a smaller one comes from the alignment
    if (space.hasGaps) break;
    end = sum(offset, part.length);
    const std::uint64_t step = part.alignment % alignment == 0 ? part.alignment : alignment;
    end_when_closed_up = sum(next_multiple(end_when_closed_up, step), part.length);
  }
  space.used = space.hasGaps ? space.nextOffset : next_multiple(end_when_closed_up, alignment);

  constexpr std::uint64_t too_few = 32130;  // for another logical drive
  space.free -= std::min(space.free, space.used);
  space.percentUsed =
      space.free < too_few ? 100 : 100 * static_cast<double>(space.used) / static_cast<double>(drive.usable());
  return space;
}

}  // namespace Operations
