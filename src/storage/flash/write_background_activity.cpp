#include "storage/flash/write_background_activity.hpp"

#include "storage/command/controller_command.hpp"
#include "storage/flash/flash_filters.hpp"

namespace Operations {

using Core::CapabilityClass;
using Core::CapabilityInstance;

WriteBackgroundActivity::WriteBackgroundActivity()
    : OperationFor({.name = names::OPERATION_WRITE_SET_BACKGROUND_ACTIVITY_STATE,
                    .kind = Kind::write,
                    .filter = controllerStatus + Schema::notDuringOrBeforeActivation}) {}

Core::Capability WriteBackgroundActivity::getCapability(Core::Device&) const {
  Core::Capability root;
  Core::Capability& state = root.Subscribe(CapabilityClass(names::ATTR_NAME_BACKGROUND_ACTIVITY_STATE));
  state.Subscribe(CapabilityInstance(names::ATTR_VALUE_BACKGROUND_ACTIVITY_STATE_ENABLE));
  state.Subscribe(CapabilityInstance(names::ATTR_VALUE_BACKGROUND_ACTIVITY_STATE_DISABLE));
  Core::Capability& hotplug = root.Subscribe(CapabilityClass(names::ATTR_NAME_DISABLE_HOTPLUG_EVENTS));
  hotplug.Subscribe(CapabilityInstance(names::ATTR_VALUE_DISABLE_HOTPLUG_EVENTS_TRUE, true));
  hotplug.Subscribe(CapabilityInstance(names::ATTR_VALUE_DISABLE_HOTPLUG_EVENTS_FALSE));
  return root;
}

Core::OperationReturn WriteBackgroundActivity::visit(Schema::ArrayController& controller) {
  constexpr std::string_view state = names::ATTR_NAME_BACKGROUND_ACTIVITY_STATE,
                             hotplug = names::ATTR_NAME_DISABLE_HOTPLUG_EVENTS;
  Core::OperationReturn result;
  if (!hasArgument(state)) {
    result.Fail(names::ATTR_VALUE_STATUS_ARGUMENT_MISSING, {{names::ATTR_NAME_ARGUMENT_NAME, state}});
    return result;
  }
  const bool without_hotplug =
      !hasArgument(hotplug) || getArgValue(hotplug) == names::ATTR_VALUE_DISABLE_HOTPLUG_EVENTS_TRUE;
  if (getArgValue(state) == names::ATTR_VALUE_BACKGROUND_ACTIVITY_STATE_DISABLE)
    NoTransferControllerCommand<PauseBackgroundActivityTrait>(without_hotplug ? 1 : 0)(controller);
  else if (getArgValue(state) == names::ATTR_VALUE_BACKGROUND_ACTIVITY_STATE_ENABLE)
    NoTransferControllerCommand<ResumeBackgroundActivityTrait>(without_hotplug ? 1 : 0)(controller);
  return result;
}

}  // namespace Operations
