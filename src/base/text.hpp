// Text as devices and drivers send it: in fields of fixed width, filled up with blanks or NULs.
#pragma once

#include <charconv>
#include <cstddef>
#include <cstring>
#include <optional>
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

/// The number that the text consists of; none when there is anything else in it, or when it doesn't fit.
template <class Number>
std::optional<Number> number_in(std::string_view text, int base = 10) {
  Number number{};
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
  if (error != std::errc{} || end != text.data() + text.size()) return std::nullopt;
  return number;
}
