// Text as devices and drivers send it, in fields of fixed width filled up with blanks or NULs; and what all parts do
// with text: trim it, change its case, read a number from it.
#pragma once

#include <algorithm>
#include <charconv>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <limits>
#include <optional>
#include <span>
#include <string>
#include <string_view>

/// The field up to its first NUL. The view lives as long as the field.
template <class Byte, std::size_t Width>
requires(sizeof(Byte) == 1) std::string_view field_text(const Byte (&field)[Width]) {
  const char* const text = reinterpret_cast<const char*>(field);
  return {text, strnlen(text, Width)};
}

/// The same for one of several texts that share a field: `Length` bytes from `At` on.
template <std::size_t At, std::size_t Length, std::size_t Width>
std::string_view text_in(const char (&field)[Width]) {
  static_assert(At + Length <= Width);
  return {field + At, strnlen(field + At, Length)};
}

/// Writes a text into a field, as much of it as there is room for, and fills up the rest.
template <std::size_t Width>
void fill_field(char (&field)[Width], std::string_view text, char rest = ' ') {
  std::ranges::fill(field, rest);
  std::ranges::copy(text.substr(0, Width), field);
}

/// The text as a command or a record carries it. They live as long as the text.
inline std::span<const std::uint8_t> bytes_in(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

inline constexpr std::string_view text_blanks(" \t\r\n\v\f\0", 7);

inline std::string_view trimmed_right(std::string_view text) {
  return text.substr(0, text.find_last_not_of(text_blanks) + 1);
}

inline std::string_view trimmed(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(text_blanks), text.size()));
  return trimmed_right(text);
}

/// Only ASCII letters have two cases.
inline std::string upper_case(std::string_view text) {
  std::string upper(text);
  for (char& c : upper)
    if (c >= 'a' && c <= 'z') c = static_cast<char>(c - 'a' + 'A');
  return upper;
}

inline std::string lower_case(std::string_view text) {
  std::string lower(text);
  for (char& c : lower)
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
  return lower;
}

/// The number that the text consists of; none when there is anything else in it, or when it doesn't fit.
template <class Number>
std::optional<Number> number_in(std::string_view text, int base = 10) {
  Number number{};
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
  if (error != std::errc{} || end != text.data() + text.size()) return std::nullopt;
  return number;
}

/// The number that the text begins with, after blanks and a sign: "12abc" is 12. 0 when there is none, or when it
/// doesn't fit. Whoever wants the lower bits of one that is too large asks for a wide number and casts it.
template <std::integral Number>
Number leading_number(std::string_view text, int base = 10) {
  text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n\v\f"), text.size()));
  const bool negative = text.starts_with('-');
  if (negative || text.starts_with('+')) text.remove_prefix(1);
  std::uint64_t number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number, base);
  const std::uint64_t most = std::numeric_limits<Number>::max();
  if (number > most + (std::signed_integral<Number> && negative)) return 0;
  return static_cast<Number>(negative ? -number : number);
}
