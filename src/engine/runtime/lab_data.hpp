// Values that a laboratory sets in place of a device's own. Outside of one there are none, so nothing is ever replaced.
#pragma once

#include <string_view>

struct LabData {
  static bool hasVar(std::string_view) { return false; }
};
