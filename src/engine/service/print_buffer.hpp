// Bytes for a person to count in. In a log they stand as byte_table has them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

namespace Extensions::Data {

/// The bytes as a numbered list, in hexadecimal, octal, binary or decimal. Each line begins with a line feed and the
/// number of its first byte.
std::string printBuffer(std::span<const std::uint8_t> data, std::size_t perLine, int base = 16,
                        std::size_t firstNumber = 0);

}  // namespace Extensions::Data
