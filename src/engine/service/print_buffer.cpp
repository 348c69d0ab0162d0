/*
 * Lists bytes in lines of perLine, where 0 gives an empty text. A base other than 16, 8 or 2 means
 * decimal.
 */
#include "engine/service/print_buffer.hpp"

#include <bitset>
#include <cstdio>

namespace Extensions::Data {

std::string printBuffer(std::span<const std::uint8_t> data, std::size_t perLine, int base, std::size_t firstNumber) {
  if (perLine == 0) return {};
  // Wide enough for the end of the list, so the columns line up: 100 bytes from 0 take 3 digits.
  const auto digits = static_cast<int>(std::to_string(firstNumber + data.size()).size());
  const char* const format = base == 16 ? "0x%02X " : base == 8 ? "0%03o " : "%3d ";
  std::string list;
  for (std::size_t i = 0; i < data.size(); ++i) {
    char text[32];
    if (i % perLine == 0) {
      std::snprintf(text, sizeof text, "\n%*zu: ", digits + 1, firstNumber + i);
      list += text;
    }
    std::snprintf(text, sizeof text, format, data[i]);
    list += base == 2 ? std::bitset<8>(data[i]).to_string() + " " : text;
  }
  return list;
}

}  // namespace Extensions::Data
