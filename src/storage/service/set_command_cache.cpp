// Switches the memory of what controllers answered (system/command_gate.hpp): on the root for the library, on a
// controller for itself.
#include "storage/operations/operation.hpp"
#include "storage/schema/mod_root.hpp"
#include "storage/system/command_gate.hpp"

namespace Operations {

namespace {

using namespace Core::SysMod;
using Core::Capability;
using Core::CapabilityClass;
using Core::CapabilityInstance;

const std::string& handle_of(Core::Device& controller) {
  return dynamic_cast<ConcreteSCSIDevice&>(controller).handle();
}

bool is_off(Core::Device&) { return !GetCommandCacheState(); }
bool is_off_and_activating(Core::Device& controller) {
  return is_off(controller) && Schema::willActivateFirmware(controller);
}
bool is_unknown(Core::Device& controller) { return !IsValidDeviceHandle(handle_of(controller)); }

const Core::Filter only_known_controllers =
    Core::Filter{
        {is_off_and_activating, names::ATTR_VALUE_UNAVAILABLE_REASON_COMMAND_CACHE_DISABLED, Schema::activationComment},
        {is_off, names::ATTR_VALUE_UNAVAILABLE_REASON_COMMAND_CACHE_DISABLED}} +
    Schema::notDuringOrBeforeActivation +
    Core::Filter{{is_unknown, names::ATTR_VALUE_UNAVAILABLE_REASON_DEVICE_NOT_YET_CACHED}};

/// Returns the instance that switches on: it can take arguments of its own.
Capability& add_switch(Capability& parent, std::string_view argument, std::string_view off, std::string_view on,
                       bool is_on) {
  Capability& choice = parent.Subscribe(CapabilityClass(argument));
  choice.Subscribe(CapabilityInstance(off, false, !is_on));
  return choice.Subscribe(CapabilityInstance(on, true, is_on));
}

Capability choices(Core::Device& device) {
  Capability root;
  if (device.type() == names::ATTR_VALUE_TYPE_MOD_ROOT) {
    Capability& enabled = add_switch(root, names::ATTR_NAME_COMMAND_CACHE, names::ATTR_VALUE_COMMAND_CACHE_DISABLED,
                                     names::ATTR_VALUE_COMMAND_CACHE_ENABLED, GetCommandCacheState());
    add_switch(enabled, names::ATTR_NAME_DEVICE_CACHE_DEFAULT, names::ATTR_VALUE_DEVICE_CACHE_DEFAULT_DISABLED,
               names::ATTR_VALUE_DEVICE_CACHE_DEFAULT_ENABLED, GetDefaultCacheFlag());
    return root;
  }
  const std::string& handle = handle_of(device);
  Capability& enabled = add_switch(root, names::ATTR_NAME_DEVICE_CACHE, names::ATTR_VALUE_DEVICE_CACHE_DISABLED,
                                   names::ATTR_VALUE_DEVICE_CACHE_ENABLED, GetCacheStateForDevice(handle));
  if (GetCacheHasContentsForDevice(handle)) {
    Capability& clear = enabled.Subscribe(CapabilityClass(names::ATTR_NAME_CLEAR_DEVICE_CACHE));
    clear.Subscribe(CapabilityInstance(names::ATTR_VALUE_CLEAR_DEVICE_CACHE_FALSE, true));
    clear.Subscribe(CapabilityInstance(names::ATTR_VALUE_CLEAR_DEVICE_CACHE_TRUE));
  }
  return root;
}

// Whatever isn't the value that switches on switches off.

OperationReturn set_for_library(Schema::ModRoot&, const DeviceOperation& operation) {
  const bool on = operation.getArgValue(names::ATTR_NAME_COMMAND_CACHE) == names::ATTR_VALUE_COMMAND_CACHE_ENABLED;
  const bool has_default = operation.hasArgument(names::ATTR_NAME_DEVICE_CACHE_DEFAULT);
  if (!operation.hasArgument(names::ATTR_NAME_COMMAND_CACHE)) return argument_missing(names::ATTR_NAME_COMMAND_CACHE);
  if (on && !has_default) return argument_missing(names::ATTR_NAME_DEVICE_CACHE_DEFAULT);
  SetCommandCacheState(on);
  if (has_default)
    SetDefaultCacheFlag(operation.getArgValue(names::ATTR_NAME_DEVICE_CACHE_DEFAULT) ==
                        names::ATTR_VALUE_DEVICE_CACHE_DEFAULT_ENABLED);
  return OperationReturn();
}

OperationReturn set_for_controller(Schema::ArrayController& controller, const DeviceOperation& operation) {
  if (!operation.hasArgument(names::ATTR_NAME_DEVICE_CACHE)) return argument_missing(names::ATTR_NAME_DEVICE_CACHE);
  const std::string& handle = handle_of(controller);
  const bool on = operation.getArgValue(names::ATTR_NAME_DEVICE_CACHE) == names::ATTR_VALUE_DEVICE_CACHE_ENABLED;
  SetCacheStateForDevice(handle, on);
  if (on && operation.getArgValue(names::ATTR_NAME_CLEAR_DEVICE_CACHE) == names::ATTR_VALUE_CLEAR_DEVICE_CACHE_TRUE)
    ClearCacheContentsForDevice(handle);
  return OperationReturn();
}

const Core::OperationRows rows = {{names::OPERATION_WRITE_CACHE_SETTINGS, Kind::write,
                                   on<set_for_library, set_for_controller>,
                                   only_known_controllers.onlyFor(names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER), choices}};

}  // namespace

}  // namespace Operations
