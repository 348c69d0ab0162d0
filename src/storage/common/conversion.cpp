#include "storage/common/conversion.hpp"

#include "base/text.hpp"

namespace Conversion {

std::optional<std::uint32_t> xtoi(std::string_view text) {
  return text.size() > 8 ? std::nullopt : number_in<std::uint32_t>(text, 16);
}

std::string arrayToString(std::span<const std::uint8_t> bytes, std::string_view separator) {
  constexpr std::string_view digits = "0123456789ABCDEF";
  std::string text;
  for (const std::uint8_t byte : bytes) {
    if (!text.empty()) text += separator;
    text += digits[byte >> 4];
    text += digits[byte & 15];
  }
  return text;
}

std::optional<std::vector<std::uint8_t>> stringToArray(std::string_view text) {
  std::vector<std::uint8_t> bytes;
  for (; !text.empty(); text.remove_prefix(2)) {
    const auto byte = text.size() > 1 ? xtoi(text.substr(0, 2)) : std::nullopt;
    if (!byte) return std::nullopt;
    bytes.push_back(static_cast<std::uint8_t>(*byte));
  }
  return bytes;
}

std::string hexToVersion(std::span<const std::uint8_t> field) {
  std::string version;
  for (const std::uint8_t byte : field)
    if (byte == '.' || (byte >= '0' && byte <= '9')) version += static_cast<char>(byte);
  return version;
}

}  // namespace Conversion
