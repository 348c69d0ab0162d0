// Has a controller pause its work in the background while something behind it is flashed, and go on afterwards, or a
// SAS adapter its work on one device.
#include "storage/flash/flash_arguments.hpp"
#include "storage/flash/flash_choices.hpp"
#include "storage/flash/flash_filters.hpp"
#include "storage/flash/sep_controllers.hpp"
#include "storage/operations/operation.hpp"
#include "storage/schema/host_bus_adapter.hpp"

namespace Operations {

using namespace names;
using Core::CapabilityClass;
using Core::CapabilityInstance;

namespace {

constexpr std::string_view state = ATTR_NAME_BACKGROUND_ACTIVITY_STATE,
                           enable = ATTR_VALUE_BACKGROUND_ACTIVITY_STATE_ENABLE,
                           disable = ATTR_VALUE_BACKGROUND_ACTIVITY_STATE_DISABLE;

bool is_controller(const Core::Device& device) { return device.type() == ATTR_VALUE_TYPE_ARRAY_CONTROLLER; }

Core::Capability choices(Core::Device& device) {
  Core::Capability root;
  Core::Capability& choice = root.Subscribe(CapabilityClass(state));
  choice.Subscribe(CapabilityInstance(enable));
  choice.Subscribe(CapabilityInstance(disable));
  if (is_controller(device)) offerSwitch(root, ATTR_NAME_DISABLE_HOTPLUG_EVENTS, true);
  return root;
}

// They succeed although the controller or adapter refuses: a pause is a courtesy.

OperationReturn switch_activity(Schema::ArrayController& controller, const DeviceOperation& operation) {
  if (!operation.hasArgument(state)) return argument_missing(state);
  const bool without_hotplug = isSwitchedOn(operation, ATTR_NAME_DISABLE_HOTPLUG_EVENTS);
  if (operation.getArgValue(state) == disable)
    NoTransferControllerCommand<PauseBackgroundActivityTrait>(without_hotplug ? 1 : 0)(controller);
  else if (operation.getArgValue(state) == enable)
    NoTransferControllerCommand<ResumeBackgroundActivityTrait>(without_hotplug ? 1 : 0)(controller);
  return OperationReturn();
}

OperationReturn switch_behind_adapter(ConcreteSCSIDevice& device, const DeviceOperation& operation) {
  if (!operation.hasArgument(state)) return argument_missing(state);
  ConcreteCSMIDevice road(device.handle());
  CSMIPauseResumeActivity{operation.getArgValue(state) != enable}(road);
  return OperationReturn();
}

const Core::Filter filter =
    (controllerStatus + Schema::notDuringOrBeforeActivation).onlyFor(ATTR_VALUE_TYPE_ARRAY_CONTROLLER) +
    Core::Filter{{[](Core::Device& device) {
                    return !is_controller(device) &&
                           (!Core::findUp<Schema::HostBusAdapter>(device) || hasUnfitAdapter(device));
                  },
                  ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE}};

const Core::OperationRows rows = {{OPERATION_WRITE_SET_BACKGROUND_ACTIVITY_STATE, Kind::write,
                                   on<switch_activity, switch_behind_adapter>, filter, choices}};

}  // namespace

}  // namespace Operations
