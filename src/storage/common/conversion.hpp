// Numbers and bytes as the storage library writes them, and back. For text as devices send it, see base/text.hpp.
#pragma once

#include <algorithm>
#include <cctype>
#include <concepts>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace Conversion {

/// The decimal number that the text begins with, after blanks and a sign; 0 when there is none. One that is too large
/// loses its upper bits.
template <std::integral T>
T toNumber(std::string_view text) {
  const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
  const auto is_blank = [](unsigned char c) { return std::isspace(c); };
  text.remove_prefix(std::ranges::find_if_not(text, is_blank) - text.begin());
  const bool negative = text.starts_with('-');
  if (negative || text.starts_with('+')) text.remove_prefix(1);
  std::uint64_t value = 0;
  for (std::size_t i = 0; i < text.size() && is_digit(text[i]); ++i)
    value = 10 * value + static_cast<std::uint64_t>(text[i] - '0');
  return static_cast<T>(negative ? -value : value);
}

/// Up to eight digits of a hexadecimal number, in either case and nothing else.
std::optional<std::uint32_t> xtoi(std::string_view text);

/// Two upper-case digits a byte, the highest byte first.
std::string arrayToString(std::span<const std::uint8_t> bytes, std::string_view separator = "");

template <std::unsigned_integral T>
std::string hexToString(T number) {
  std::vector<std::uint8_t> bytes(sizeof number);
  for (std::size_t i = 0; i < sizeof number; ++i)
    bytes[sizeof number - 1 - i] = static_cast<std::uint8_t>(number >> 8 * i);
  return arrayToString(bytes);
}

/// The bytes that arrayToString wrote without a separator. Nothing when the text is anything else.
std::optional<std::vector<std::uint8_t>> stringToArray(std::string_view text);

/// The digits and points of a version that stands in a field of bytes.
std::string hexToVersion(std::span<const std::uint8_t> field);

/// To the nearest multiple of 5.
constexpr unsigned clampPercentage(unsigned percentage) { return (percentage + 2) / 5 * 5; }

}  // namespace Conversion
