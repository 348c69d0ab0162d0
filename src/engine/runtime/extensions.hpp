// What the standard library lacks for text, numbers, bytes and containers. Only ASCII letters have two cases.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <set>
#include <span>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

namespace Extensions {

namespace String {

/// Cuts the text at each character of the set. An empty text has no pieces; with keepEmpty, "a," has two.
std::vector<std::string> split(std::string_view text, std::string_view delimiters, bool keepEmpty = false);

std::string replaceAll(std::string_view text, std::string_view from, std::string_view to);
/// Finds `from` in either case.
std::string replaceAlli(std::string_view text, std::string_view from, std::string_view to);

std::string toUpper(std::string_view text);

/// The tests that end in i don't look at the case.
bool startsWithi(std::string_view text, std::string_view prefix);
bool endsWithi(std::string_view text, std::string_view suffix);

std::string rtrim(std::string_view text);
std::string trim(std::string_view text);
std::string times(std::string_view text, std::size_t count);

/// The number that the text begins with, as a stream reads it: "12abc" is 12. 0 when there is none or it doesn't fit.
template <class Number>
Number toNumber(std::string_view text, int base = 10) {
  std::istringstream stream{std::string(text)};
  if (base == 16) stream >> std::hex;
  Number number{};
  return stream >> number ? number : Number{};
}

}  // namespace String

namespace Number {

/// How many digits the number has without its sign.
int numberDigits(int value, int base);

/// Without prefix or leading zeros.
std::string toHex(long long value, bool upper = false);

/// Decimal, or upper-case hexadecimal.
template <class T>
std::string toStr(T value, int base = 10) {
  std::ostringstream text;
  if (base == 16) text << std::hex << std::uppercase;
  text << value;
  return text.str();
}

}  // namespace Number

namespace Data {

/// The bytes as a numbered list, in hexadecimal, octal, binary or decimal. Each line begins with a line feed and the
/// number of its first byte.
std::string printBuffer(std::span<const std::uint8_t> data, std::size_t perLine, int base = 16,
                        std::size_t firstNumber = 0);

}  // namespace Data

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

namespace Set {

template <class T, class Order>
std::set<T, Order> difference(const std::set<T, Order>& all, const std::set<T, Order>& without) {
  std::set<T, Order> left;
  std::ranges::set_difference(all, without, std::inserter(left, left.end()), Order());
  return left;
}

}  // namespace Set

}  // namespace Extensions
