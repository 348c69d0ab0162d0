// Has a controller pause its work in the background while something behind it is flashed, and go on afterwards.
#include "storage/flash/flash_arguments.hpp"
#include "storage/flash/flash_choices.hpp"
#include "storage/flash/flash_filters.hpp"
#include "storage/operations/operation.hpp"

namespace Operations {

using Core::CapabilityClass;
using Core::CapabilityInstance;

namespace {

Core::Capability choices(Core::Device&) {
  Core::Capability root;
  Core::Capability& state = root.Subscribe(CapabilityClass(names::ATTR_NAME_BACKGROUND_ACTIVITY_STATE));
  state.Subscribe(CapabilityInstance(names::ATTR_VALUE_BACKGROUND_ACTIVITY_STATE_ENABLE));
  state.Subscribe(CapabilityInstance(names::ATTR_VALUE_BACKGROUND_ACTIVITY_STATE_DISABLE));
  offerSwitch(root, names::ATTR_NAME_DISABLE_HOTPLUG_EVENTS, true);
  return root;
}

/// It succeeds although the controller refuses: a pause is a courtesy.
OperationReturn switch_activity(Schema::ArrayController& controller, const DeviceOperation& operation) {
  constexpr std::string_view state = names::ATTR_NAME_BACKGROUND_ACTIVITY_STATE;
  if (!operation.hasArgument(state)) return argument_missing(state);
  const bool without_hotplug = isSwitchedOn(operation, names::ATTR_NAME_DISABLE_HOTPLUG_EVENTS);
  if (operation.getArgValue(state) == names::ATTR_VALUE_BACKGROUND_ACTIVITY_STATE_DISABLE)
    NoTransferControllerCommand<PauseBackgroundActivityTrait>(without_hotplug ? 1 : 0)(controller);
  else if (operation.getArgValue(state) == names::ATTR_VALUE_BACKGROUND_ACTIVITY_STATE_ENABLE)
    NoTransferControllerCommand<ResumeBackgroundActivityTrait>(without_hotplug ? 1 : 0)(controller);
  return OperationReturn();
}

const Core::OperationRows rows = {{names::OPERATION_WRITE_SET_BACKGROUND_ACTIVITY_STATE, Kind::write,
                                   on<switch_activity>, controllerStatus + Schema::notDuringOrBeforeActivation,
                                   choices}};

}  // namespace

}  // namespace Operations
