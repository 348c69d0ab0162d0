#include "storage/operations/settings/allowed_controllers.hpp"

#include <set>

#include "storage/operations/operation.hpp"
#include "storage/schema/controller_model.hpp"
#include "storage/schema/mod_root.hpp"

namespace Operations {

namespace {

struct Mask {
  std::string type{names::ATTR_VALUE_MASK_TYPE_DISABLED};
  std::set<std::string, std::less<>> controllers;
};

Mask& mask() {
  static Mask& kept = *new Mask;  // never destroyed: an abandoned thread may still ask
  return kept;
}

Core::Capability choices(Core::Device&) {
  const auto& [type, controllers] = mask();
  const bool enabled = type == names::ATTR_VALUE_MASK_TYPE_ENABLED;
  Core::Capability root;
  Core::Capability& mask_type = root.Subscribe(Core::CapabilityClass(names::ATTR_NAME_MASK_TYPE));
  mask_type.Subscribe(Core::CapabilityInstance(names::ATTR_VALUE_MASK_TYPE_DISABLED, true, !enabled));
  mask_type.Subscribe(Core::CapabilityInstance(names::ATTR_VALUE_MASK_TYPE_ENABLED, false, enabled));
  Core::Capability& names_of_controllers =
      root.Subscribe(Core::CapabilityClass(names::ATTR_NAME_CONTROLLER_NAME, names::ATTR_VALUE_INSTANCE_TYPE_STRING,
                                           names::ATTR_VALUE_CARDINALITY_MULTIPLE));
  for (const std::string_view name : Schema::controllerNames())
    names_of_controllers.Subscribe(Core::CapabilityInstance(name, false, controllers.contains(name)));
  return root;
}

/// ATTR_NAME_MASK_TYPE tells whether the ATTR_NAME_CONTROLLER_NAME arguments name the only controllers that are allowed
/// or those that aren't. Each run replaces what the last one said, and one without a mask type allows none.
void allow_controllers(Schema::ModRoot&, const DeviceOperation& operation) {
  Mask& kept = mask();
  kept.type = operation.getArgValue(names::ATTR_NAME_MASK_TYPE);
  kept.controllers.clear();
  for (const auto& [name, value, action] : operation.arguments())
    if (name == names::ATTR_NAME_CONTROLLER_NAME && action == DeviceOperation::EnAction::absolute)
      kept.controllers.insert(value.toString());
}

const Core::OperationRows rows = {
    {names::OPERATION_WRITE_ALLOWED_CONTROLLER_DISCOVERY, Kind::write, on<allow_controllers>, {}, choices}};

}  // namespace

bool isControllerEnabled(std::string_view controllerName) {
  const auto& [type, controllers] = mask();
  const bool listed = controllers.contains(controllerName);
  return type == names::ATTR_VALUE_MASK_TYPE_ENABLED ? listed : type == names::ATTR_VALUE_MASK_TYPE_DISABLED && !listed;
}

}  // namespace Operations
