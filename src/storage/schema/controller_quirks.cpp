/*
 * Keeps one list of model-specific exceptions and tells from a controller's attributes whether one
 * applies.
 */
#include "storage/schema/controller_quirks.hpp"

#include <algorithm>
#include <cstdlib>

#include "base/attribute_names.hpp"

namespace Schema {

// Built at the first call and shared afterwards, so entries added through the reference count in
// later hasQuirk() calls.
std::vector<ControllerQuirk>& controllerQuirks() {
  static std::vector<ControllerQuirk> quirks = {
#define QUIRK(name, kind, before) {"ATTR_VALUE_CONTROLLER_NAME_" #name, ControllerQuirk::kind, before##f},
#include "storage/schema/controller_quirks.def"
#undef QUIRK
  };
  return quirks;
}

bool hasQuirk(const Core::AttributeSource& controller, ControllerQuirk::Kind kind) {
  const std::string& model = controller.getValueFor(names::ATTR_NAME_CONTROLLER_NAME);
  // Reading stops at the first character that can't belong to a number: "2.04b" gives 2.04, and
  // text without a number gives 0, which lies below any positive bound.
  const float version = std::strtof(controller.getValueFor(names::ATTR_NAME_FIRMWARE_VERSION).c_str(), nullptr);
  return std::ranges::any_of(controllerQuirks(), [&](const ControllerQuirk& quirk) {
    return quirk.model == model && quirk.kind == kind && version < quirk.before;
  });
}

}  // namespace Schema
