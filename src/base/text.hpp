// Text as devices and drivers send it: in fields of fixed width, filled up with blanks or NULs.
#pragma once

#include <cstddef>
#include <cstring>
#include <string_view>

/// The field up to its first NUL. The view lives as long as the field.
template <std::size_t Width>
std::string_view field_text(const char (&field)[Width]) {
  return {field, strnlen(field, Width)};
}

inline std::string_view trimmed(std::string_view text) {
  constexpr std::string_view blanks(" \t\r\n\v\f\0", 7);
  const auto first = text.find_first_not_of(blanks);
  return first == text.npos ? text.substr(0, 0) : text.substr(first, text.find_last_not_of(blanks) - first + 1);
}
