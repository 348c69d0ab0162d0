// The CRC-32 that controllers, drives and firmware images use: the one of IEEE 802.3.
#pragma once

#include <zlib.h>

#include <cstdint>
#include <span>

inline std::uint32_t checksum(std::span<const std::uint8_t> bytes) {
  return static_cast<std::uint32_t>(crc32_z(0, bytes.data(), bytes.size()));
}
