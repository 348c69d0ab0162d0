#pragma once

#include <cstdint>
#include <span>
#include <string>

/// The bytes for a log: rows of 16, the highest offset on the left as in a number, and the characters beside them.
std::string byte_table(std::span<const std::uint8_t> bytes);
