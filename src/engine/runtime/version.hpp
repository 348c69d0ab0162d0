// Firmware versions, ordered by their numbers: 1.10 is newer than 1.9, and 1.2 is 1.2.0.
#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/runtime/printable.hpp"

/// Versions of different kinds can be compared too.
class VersionBase : public PrintableInterface {
 public:
  /// The text that the version was made from.
  std::string toStr() const override { return text_; }

  bool operator==(const VersionBase& other) const { return parts_ == other.parts_; }
  std::strong_ordering operator<=>(const VersionBase& other) const { return parts_ <=> other.parts_; }

 protected:
  VersionBase(std::string text, std::vector<std::uint32_t> parts);

 private:
  std::string text_;
  std::vector<std::uint32_t> parts_;  ///< without zeros at the end
};

/// The numbers in the text, whatever stands between them.
class SimpleVersion : public VersionBase {
 public:
  explicit SimpleVersion(std::string text);
};

/// The firmware revision of one of the maker's drives. Its letters come before its numbers: QNG1 is newer than QND9.
class QNDriveVersion : public VersionBase {
 public:
  explicit QNDriveVersion(std::string text);
};

/// How the firmware of a controller or an enclosure processor compares with another version; drives have rules of their
/// own. A device may tell more than a package does, or less: 5.20-1 is 20-1. Otherwise the numbers decide, or, where
/// there are letters, the texts as they are written.
std::strong_ordering compare_versions(std::string_view active, std::string_view target);

/// What flashing does to a device whose firmware compares so with the package's: "upgrade", "downgrade" or "rewrite".
std::string flashAction(std::strong_ordering active_to_target);

/// The part of a drive's firmware revision that tells its version.
inline std::string last_four(std::string_view revision) {
  return std::string(revision.substr(revision.size() > 4 ? revision.size() - 4 : 0));
}
