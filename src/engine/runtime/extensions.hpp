// What the engine does with text and lists of it. Blanks, cases and numbers in a text are read by base/text.hpp.
#pragma once

#include <algorithm>
#include <cstddef>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

namespace Extensions {

namespace String {

/// Cuts the text at each character of the set. An empty text has no pieces; with keepEmpty, "a," has two.
std::vector<std::string> split(std::string_view text, std::string_view delimiters, bool keepEmpty = false);

/// Inserted text is not searched again.
std::string replaceAll(std::string_view text, std::string_view from, std::string_view to);

/// The tests that end in i don't look at the case.
bool startsWithi(std::string_view text, std::string_view prefix);
bool endsWithi(std::string_view text, std::string_view suffix);

std::string times(std::string_view text, std::size_t count);

/// With "?" for each control character but the kept ones. A terminal obeys them, whoever sent them.
std::string without_controls(std::string_view text, std::string_view kept = "");

}  // namespace String

namespace Number {

/// Without prefix or leading zeros.
std::string toHex(long long value, bool upper = false);

}  // namespace Number

namespace Container {

/// The elements as a stream writes them, with the separator between two of them.
template <class Range>
std::string join(const Range& range, std::string_view separator) {
  std::ostringstream text;
  std::string_view before;
  for (const auto& element : range) {
    text << before << element;
    before = separator;
  }
  return text.str();
}

}  // namespace Container

namespace Vector {

/// Consecutive pages, of which the last can be shorter. A page size of 0 gives one page.
template <class T>
std::vector<std::vector<T>> split(const std::vector<T>& items, std::size_t page_size) {
  if (page_size == 0) return {items};
  std::vector<std::vector<T>> pages;
  for (std::size_t start = 0; start < items.size(); start += page_size) {
    const auto first = items.begin() + static_cast<std::ptrdiff_t>(start);
    pages.emplace_back(first, first + static_cast<std::ptrdiff_t>(std::min(page_size, items.size() - start)));
  }
  return pages;
}

}  // namespace Vector

}  // namespace Extensions
