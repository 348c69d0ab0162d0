// Numbers and bytes as the text of an attribute. For the other way, a number that a text holds, see base/text.hpp.
#pragma once

#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Conversion {

/// Two upper-case digits a byte, the highest byte first.
std::string arrayToString(std::span<const std::uint8_t> bytes, std::string_view separator = "");

template <std::unsigned_integral T>
std::string hexToString(T number) {
  std::vector<std::uint8_t> bytes(sizeof number);
  for (std::size_t i = 0; i < sizeof number; ++i)
    bytes[sizeof number - 1 - i] = static_cast<std::uint8_t>(number >> 8 * i);
  return arrayToString(bytes);
}

/// The digits and points of a version that stands in a field of bytes.
std::string hexToVersion(std::span<const std::uint8_t> field);

/// "10.0.0.1".
std::string toIpV4String(std::span<const std::uint8_t, 4> address);

/// To the nearest multiple of 5.
constexpr unsigned clampPercentage(unsigned percentage) { return (percentage + 2) / 5 * 5; }

}  // namespace Conversion
