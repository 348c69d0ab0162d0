// What holds for a few models of drives only. Which ones isn't known yet.
#pragma once

#include <algorithm>
#include <string_view>
#include <vector>

namespace Schema {

struct DriveQuirk {
  enum Kind {
    firmware_qng6_needed,  ///< that before it is known to be bad
    sanitizes_well,        ///< though neither the drive nor its controller says so
  };
  std::string_view model;  ///< with the vendor in front of it, in eight characters
  Kind kind;
};

/// A test may add some.
inline std::vector<DriveQuirk>& driveQuirks() {
  static std::vector<DriveQuirk> quirks;
  return quirks;
}

inline bool hasQuirk(std::string_view model, DriveQuirk::Kind kind) {
  return std::ranges::any_of(driveQuirks(), [&](const auto& each) { return each.model == model && each.kind == kind; });
}

}  // namespace Schema
