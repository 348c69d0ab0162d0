#include "engine/runtime/extensions.hpp"

#include <cstdint>
#include <cstdio>

#include "base/text.hpp"

namespace Extensions {

namespace {

/// How many bytes the text's first character has in UTF-8. 1 for a control character, and for what isn't UTF-8.
std::size_t character_size(std::string_view text) {
  const auto byte = [&](std::size_t i) { return i < text.size() ? static_cast<std::uint8_t>(text[i]) : 0u; };
  const unsigned first = byte(0), lowest_second = first == 0xC2 || first == 0xE0 ? 0xA0 : first == 0xF0 ? 0x90 : 0x80;
  const std::size_t size = first < 0xC2 || first > 0xF4 ? 1 : first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4;
  for (std::size_t i = 1; i < size; ++i)
    if (byte(i) < (i == 1 ? lowest_second : 0x80) || byte(i) > 0xBF) return 1;
  return size;
}

}  // namespace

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
  std::string result;
  std::size_t start = 0;
  for (std::size_t at; !from.empty() && (at = text.find(from, start)) != text.npos; start = at + from.size())
    result.append(text.substr(start, at - start)).append(to);
  return result.append(text.substr(start));
}

bool String::startsWithi(std::string_view text, std::string_view prefix) {
  return upper_case(text).starts_with(upper_case(prefix));
}

bool String::endsWithi(std::string_view text, std::string_view suffix) {
  return upper_case(text).ends_with(upper_case(suffix));
}

std::string String::times(std::string_view text, std::size_t count) {
  std::string all;
  all.reserve(text.size() * count);
  while (count-- > 0) all += text;
  return all;
}

std::string String::without_controls(std::string_view text, std::string_view kept) {
  std::string result(text);
  for (std::size_t i = 0; i < text.size(); i += character_size(text.substr(i))) {
    const auto c = static_cast<std::uint8_t>(text[i]);
    const bool obeyed = c < ' ' || (c >= 0x7F && c < 0xA0);
    if (obeyed && kept.find(text[i]) == kept.npos) result[i] = '?';
  }
  return result;
}

std::string Number::toHex(long long value, bool upper) {
  char text[17];
  std::snprintf(text, sizeof text, upper ? "%llX" : "%llx", value);
  return text;
}

}  // namespace Extensions
