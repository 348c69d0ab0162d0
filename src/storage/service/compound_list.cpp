#include "storage/service/compound_list.hpp"

#include <algorithm>

namespace Common {

CompoundList::CompoundList(std::string_view text, bool allowDuplicates) : allowDuplicates_(allowDuplicates) {
  if (text.empty()) return;
  constexpr std::string_view delimiter = COMPOUND_ATTRIBUTE_VALUE_DELIMITER;
  for (std::size_t end; (end = text.find(delimiter)) != text.npos; text.remove_prefix(end + delimiter.size()))
    Add(text.substr(0, end));
  Add(text);
}

bool CompoundList::contains(std::string_view item) const { return std::ranges::count(items_, item) != 0; }

void CompoundList::Add(std::string_view item) {
  if (allowDuplicates_ || !contains(item)) items_.emplace_back(item);
}

void CompoundList::Merge(const CompoundList& other) {
  for (const std::string& item : std::vector(other.items_)) Add(item);  // a copy: it can be this very list
}

void CompoundList::Remove(const CompoundList& other) {
  const std::vector<std::string> unwanted = other.items_;
  std::erase_if(items_, [&](const std::string& item) { return std::ranges::count(unwanted, item) != 0; });
}

std::string CompoundList::toString(std::string_view delimiter) const {
  if (delimiter.empty()) delimiter = COMPOUND_ATTRIBUTE_VALUE_DELIMITER;
  std::string text;
  for (const std::string& item : items_) {
    if (&item != &items_.front()) text += delimiter;
    text += item;
  }
  return text;
}

bool CompoundList::operator==(const CompoundList& other) const {
  return std::ranges::is_permutation(items_, other.items_);
}

}  // namespace Common
