// Sets of physical drives in a controller's replies: a bit for each drive number. A controller that numbers more than
// 128 drives has the set behind the reply's fixed part, and a field says where.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace Schema {

/// `offset` is that of the map for 128 drives. Drives that the reply doesn't reach aren't in the set, and without an
/// offset there are none.
inline std::vector<bool> driveMap(std::span<const std::uint8_t> reply, std::size_t offset, std::size_t extendedOffset,
                                  std::uint16_t maxPhysicalUnits) {
  constexpr std::uint16_t least = 128;
  const std::size_t start = maxPhysicalUnits <= least ? offset : extendedOffset;
  std::vector<bool> drives(std::max(maxPhysicalUnits, least));
  for (std::size_t drive = 0; start != 0 && drive < drives.size() && start + drive / 8 < reply.size(); ++drive)
    drives[drive] = (reply[start + drive / 8] >> drive % 8 & 1) != 0;
  return drives;
}

}  // namespace Schema
