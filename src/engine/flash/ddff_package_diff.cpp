// What two packages of drive firmware differ in.
#include <algorithm>

#include "base/ddff.hpp"
#include "engine/flash/ddff_package.hpp"

namespace KestroComponent {
namespace {

using Word = le32;

/// The words that change while the package stays the same, by their numbers in a whole one.
constexpr std::size_t changing[] = {
    2,  5,  8,       // the checksums of the header, the status and the request
    13, 14,          // the status
    15, 16, 17, 18,  // when it was requested and when updated
    21, 22,          // the drive's address, and what it said
};

}  // namespace

DDFFPackage::Difference DDFFPackage::diff(std::span<const std::uint8_t> first, std::span<const std::uint8_t> second) {
  if (first.empty()) return Difference::first_is_empty;
  if (second.empty()) return Difference::second_is_empty;

  constexpr std::size_t header = sizeof(payload::DDFF_HEADER);
  const bool with_header = DDFF::is_whole_package(first) && DDFF::is_whole_package(second);
  if (!with_header)
    for (auto* const each : {&first, &second}) *each = DDFF::without_header(*each);

  const std::size_t before = with_header ? 0 : header / sizeof(Word);
  for (std::size_t i = 0; i < std::min(first.size(), second.size()) / sizeof(Word); ++i) {
    const std::size_t offset = i * sizeof(Word);
    if (record_at<Word>(first, offset) != record_at<Word>(second, offset) &&
        std::ranges::find(changing, before + i) == std::end(changing))
      return Difference::some;
  }
  return Difference::none;
}

}  // namespace KestroComponent
