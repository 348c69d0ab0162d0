#include "storage/service/conversion.hpp"

#include <algorithm>

#include "base/text.hpp"

namespace Conversion {

std::string dateToString(std::uint32_t date) {
  const auto two_digits = [](std::uint32_t number) { return (number < 10 ? "-0" : "-") + std::to_string(number); };
  return std::to_string(date >> 16) + two_digits(date >> 8 & 0xFF) + two_digits(date & 0xFF);
}

std::optional<std::array<std::uint8_t, 4>> ipToNumber(std::string_view text) {
  std::array<std::uint8_t, 4> address{};
  for (std::uint8_t& byte : address) {
    const std::size_t end = &byte == &address.back() ? text.size() : std::min(text.find('.'), text.size());
    const auto number = number_in<std::uint8_t>(text.substr(0, end));
    if (!number) return std::nullopt;
    byte = *number;
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return address;
}

}  // namespace Conversion
