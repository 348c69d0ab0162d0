// What a cache on solid-state drives can hold.
#pragma once

#include <algorithm>
#include <cstdint>

namespace Operations {

/// The largest volume that can be cached, in blocks of 512 bytes, where so many bits number its lines. A controller
/// that tells of no bits caches none.
constexpr std::uint64_t largest_cached_volume(std::uint64_t line_kib, unsigned bits) {
  constexpr unsigned most_bits = 54;  // so that the size fits into 64 bits
  return bits == 0 ? 0 : 2 * line_kib << std::min(bits, most_bits);
}

}  // namespace Operations
