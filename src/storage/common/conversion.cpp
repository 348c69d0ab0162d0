#include "storage/common/conversion.hpp"

namespace Conversion {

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

std::string toIpV4String(std::span<const std::uint8_t, 4> address) {
  std::string text = std::to_string(address[0]);
  for (const std::uint8_t byte : address.subspan<1>()) text += '.' + std::to_string(byte);
  return text;
}

std::string hexToVersion(std::span<const std::uint8_t> field) {
  std::string version;
  for (const std::uint8_t byte : field)
    if (byte == '.' || (byte >= '0' && byte <= '9')) version += static_cast<char>(byte);
  return version;
}

}  // namespace Conversion
