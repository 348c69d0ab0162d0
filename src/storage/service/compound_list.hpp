// Several texts in the value of one attribute: "red*-*blue".
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace Common {

inline constexpr std::string_view COMPOUND_ATTRIBUTE_VALUE_DELIMITER = "*-*";

class CompoundList {
 public:
  /// Without duplicates, what is in the list already isn't added again.
  explicit CompoundList(std::string_view text, bool allowDuplicates = false);

  const std::vector<std::string>& items() const { return items_; }
  bool contains(std::string_view item) const;

  void Add(std::string_view item);
  void Merge(const CompoundList& other);
  /// All that the other list has, however often it is here.
  void Remove(const CompoundList& other);

  /// Without a delimiter, a text that can be read again.
  std::string toString(std::string_view delimiter = "") const;
  /// In whatever order.
  bool operator==(const CompoundList& other) const;

 private:
  std::vector<std::string> items_;
  bool allowDuplicates_;
};

}  // namespace Common
