#include "engine/runtime/extensions.hpp"

#include <bitset>
#include <cstdio>
#include <utility>

#include "base/text.hpp"

namespace {

/// `searched` is the text as it is compared. Inserted text is not searched again.
std::string replaced(std::string_view text, std::string_view searched, std::string_view from, std::string_view to) {
  std::string result;
  std::size_t start = 0;
  for (std::size_t at; !from.empty() && (at = searched.find(from, start)) != searched.npos; start = at + from.size())
    result.append(text.substr(start, at - start)).append(to);
  return result.append(text.substr(start));
}

}  // namespace

namespace Extensions {

std::vector<std::string> String::split(std::string_view text, std::string_view delimiters, bool keepEmpty) {
  std::vector<std::string> pieces;
  if (text.empty()) return pieces;
  for (std::size_t start = 0; start <= text.size();) {
    const std::size_t end = std::min(text.find_first_of(delimiters, start), text.size());
    if (keepEmpty || end > start) pieces.emplace_back(text.substr(start, end - start));
    start = end + 1;
  }
  return pieces;
}

std::string String::replaceAll(std::string_view text, std::string_view from, std::string_view to) {
  return replaced(text, text, from, to);
}

std::string String::replaceAlli(std::string_view text, std::string_view from, std::string_view to) {
  return replaced(text, toUpper(text), toUpper(from), to);
}

std::string String::toUpper(std::string_view text) { return upper_case(text); }

bool String::startsWithi(std::string_view text, std::string_view prefix) {
  return toUpper(text).starts_with(toUpper(prefix));
}

bool String::endsWithi(std::string_view text, std::string_view suffix) {
  return toUpper(text).ends_with(toUpper(suffix));
}

std::string String::rtrim(std::string_view text) { return std::string(trimmed_right(text)); }
std::string String::trim(std::string_view text) { return std::string(trimmed(text)); }

std::string String::times(std::string_view text, std::size_t count) {
  std::string all;
  all.reserve(text.size() * count);
  while (count-- > 0) all += text;
  return all;
}

int Number::numberDigits(int value, int base) {
  int digits = 1;
  while ((value /= base) != 0) ++digits;
  return digits;
}

std::string Number::toHex(long long value, bool upper) {
  char text[17];
  std::snprintf(text, sizeof text, upper ? "%llX" : "%llx", value);
  return text;
}

std::string Data::printBuffer(std::span<const std::uint8_t> data, std::size_t perLine, int base,
                              std::size_t firstNumber) {
  if (perLine == 0) return {};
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

}  // namespace Extensions
