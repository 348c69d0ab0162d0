#include "engine/runtime/extensions.hpp"

#include <cstdio>

#include "base/text.hpp"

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

std::string Number::toHex(long long value, bool upper) {
  char text[17];
  std::snprintf(text, sizeof text, upper ? "%llX" : "%llx", value);
  return text;
}

}  // namespace Extensions
