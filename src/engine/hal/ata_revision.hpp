// The whole firmware revision of a SATA drive. By SCSI commands a drive tells four of its eight characters at most.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

#include "base/bytes.hpp"

namespace hal {

/// The revision in what the drive answers to IDENTIFY DEVICE, without blanks. It lies in words 23 to 26, which hold
/// their first character in the high byte.
inline std::string ata_revision(std::span<const std::uint8_t> identity) {
  const auto words = record_at<std::array<char, 8>>(identity, 46);
  std::string revision;
  for (std::size_t i = 0; i < words.size(); ++i)
    if (const char c = words[i ^ 1]; c != ' ' && c != '\0') revision += c;
  return revision;
}

}  // namespace hal
