#include "storage/operations/settings/write_allowed_controller_discovery.hpp"

#include <set>

#include "storage/schema/controller_model.hpp"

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

}  // namespace

bool WriteAllowedControllerDiscovery::isControllerEnabled(std::string_view controllerName) {
  const auto& [type, controllers] = mask();
  const bool listed = controllers.contains(controllerName);
  return type == names::ATTR_VALUE_MASK_TYPE_ENABLED ? listed : type == names::ATTR_VALUE_MASK_TYPE_DISABLED && !listed;
}

Core::Capability WriteAllowedControllerDiscovery::getCapability(Core::Device&) const {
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

Core::OperationReturn WriteAllowedControllerDiscovery::visit(Schema::ModRoot&) {
  Mask& kept = mask();
  kept.type = getArgValue(names::ATTR_NAME_MASK_TYPE);
  kept.controllers.clear();
  for (const Argument& argument : arguments())
    if (argument.name == names::ATTR_NAME_CONTROLLER_NAME && argument.action == EnAction::absolute)
      kept.controllers.insert(argument.value.toString());
  return Core::OperationReturn();
}

}  // namespace Operations
