/*
 * Turns version texts into lists of numbers, which VersionBase compares from the front.
 * SimpleVersion and QNDriveVersion differ in how they take the parts out of the text.
 * compare_versions builds SimpleVersions only when neither the texts' ends nor letters have
 * decided, and flashAction puts such a result into a word.
 */
#include "engine/runtime/version.hpp"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <limits>
#include <string_view>
#include <utility>

namespace {

using Parts = std::vector<std::uint32_t>;

/// Appends the runs of digits. One above the limit ends the list.
Parts with_numbers(Parts parts, std::string_view text, std::uint32_t limit) {
  const char* const end = text.data() + text.size();
  for (const char* at = text.data(); at != end;) {
    std::uint32_t number = 0;
    const auto [rest, error] = std::from_chars(at, end, number);
    // No digit stands here. For an unsigned type from_chars takes no minus sign either, so 20-1
    // gives 20 and 1.
    if (error == std::errc::invalid_argument) {
      ++at;
      continue;
    }
    if (error != std::errc() || number > limit) break;
    parts.push_back(number);
    at = rest;
  }
  return parts;
}

Parts drive_parts(std::string_view text) {
  constexpr std::string_view maker = "QN";
  // A text that is nothing but the prefix keeps it, so its letters still count.
  if (text.size() > maker.size() && text.starts_with(maker)) text.remove_prefix(maker.size());
  Parts letters;
  std::string others;  // a letter doesn't separate digits: 1A2 is A, 12
  for (const char c : text) {
    const char lower = static_cast<char>(c | 0x20);
    if (lower >= 'a' && lower <= 'z') {
      // Letters count from 10, as in base 36: QNG1 becomes 16, 1 and QND9 becomes 13, 9.
      letters.push_back(static_cast<std::uint32_t>(lower - 'a' + 10));
    } else {
      others += c;
    }
  }
  return with_numbers(std::move(letters), others, std::numeric_limits<std::int32_t>::max());
}

bool is_letter(unsigned char c) { return std::isalpha(c) != 0; }

/// Whether the text ends with the other, and that begins behind a separator: 20-1 is such an end of 5.20-1, but 1.98
/// isn't one of 11.98.
bool is_end_of(std::string_view end, std::string_view text) {
  // The strict size test also keeps the index of the separator from falling below 0.
  return !end.empty() && text.size() > end.size() && text.ends_with(end) &&
         std::isalnum(static_cast<unsigned char>(text[text.size() - end.size() - 1])) == 0;
}

}  // namespace

// A longer list would otherwise be the greater one. A text of zeros and one without numbers both
// end as the empty list.
VersionBase::VersionBase(std::string text, Parts parts) : text_(std::move(text)), parts_(std::move(parts)) {
  while (!parts_.empty() && parts_.back() == 0) parts_.pop_back();
}

SimpleVersion::SimpleVersion(std::string text)
    : VersionBase(text, with_numbers({}, text, std::numeric_limits<std::uint32_t>::max())) {}

QNDriveVersion::QNDriveVersion(std::string text) : VersionBase(text, drive_parts(text)) {}

std::strong_ordering compare_versions(std::string_view active, std::string_view target) {
  if (active == target || is_end_of(active, target) || is_end_of(target, active)) return std::strong_ordering::equal;
  // Here 1.10a is older than 1.9a, since the character 1 sorts before 9.
  if (std::ranges::any_of(active, is_letter) || std::ranges::any_of(target, is_letter)) return active <=> target;
  return SimpleVersion(std::string(active)) <=> SimpleVersion(std::string(target));
}

std::string flashAction(std::strong_ordering active_to_target) {
  if (active_to_target < 0) return "upgrade";
  return active_to_target > 0 ? "downgrade" : "rewrite";
}
