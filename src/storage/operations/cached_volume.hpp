// What a cache on solid-state drives can hold.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

namespace Operations {

/// The largest volume that can be cached, in blocks of 512 bytes, where so many bits number its lines. A controller
/// that tells of no bits caches none.
constexpr std::uint64_t largest_cached_volume(std::uint64_t line_kib, unsigned bits) {
  const std::uint64_t line = 2 * line_kib, most_lines = std::numeric_limits<std::uint64_t>::max() / line;
  if (bits == 0) return 0;
  const std::uint64_t lines = bits == 64 ? (1ull << 56) - 1 : 1ull << std::min(bits, 63u);
  return line * std::min(lines, most_lines);
}

}  // namespace Operations
