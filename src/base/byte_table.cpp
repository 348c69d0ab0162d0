#include "base/byte_table.hpp"

#include <algorithm>
#include <cctype>
#include <cstdio>

std::string byte_table(std::span<const std::uint8_t> bytes) {
  constexpr std::size_t width = 16;
  if (bytes.empty()) return {};
  const auto digits = static_cast<int>(std::snprintf(nullptr, 0, "%zX", (bytes.size() - 1) / width * width));
  // The letter O in "OB" has always stood in these logs.
  std::string table = "0F 0E 0D 0C OB 0A 09 08 07 06 05 04 03 02 01 00 | " + std::string(digits, ' ') +
                      " | 0123456789ABCDEF\n" + "-- -- -- -- -- -- -- -- -- -- -- -- -- -- -- -- | " +
                      std::string(digits, '-') + " | ----------------\n";
  for (std::size_t offset = 0; offset < bytes.size(); offset += width) {
    const auto row = bytes.subspan(offset, std::min(width, bytes.size() - offset));
    table.append(3 * (width - row.size()), ' ');
    char cell[24];
    for (std::size_t i = row.size(); i-- > 0;) {
      std::snprintf(cell, sizeof cell, "%02X ", row[i]);
      table += cell;
    }
    std::snprintf(cell, sizeof cell, "%0*zX", digits, offset);
    table += std::string("| ") + cell + " | ";
    for (const std::uint8_t byte : row) table += std::isprint(byte) ? static_cast<char>(byte) : '.';
    table += std::string(width - row.size(), ' ') + "\n";
  }
  return table;
}
