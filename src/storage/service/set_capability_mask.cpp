// Switches what the storage library may do at all.
#include <algorithm>

#include "storage/core/capability_mask.hpp"
#include "storage/operations/operation.hpp"
#include "storage/schema/mod_root.hpp"

namespace Operations {

namespace {

using Mask = Interface::StorageMod::GlobalCapabilityMaskClass;

struct Switch {
  std::string_view argument, enable, disable;
  bool& on;
  bool on_by_default;
};

#define SWITCH(name)                                                                          \
  names::ATTR_NAME_CAPABILITY_MASK_##name, names::ATTR_VALUE_CAPABILITY_MASK_##name##_ENABLE, \
      names::ATTR_VALUE_CAPABILITY_MASK_##name##_DISABLE
constexpr Switch switches[] = {
    {SWITCH(EXPERIMENTAL), Mask::m_EnableExperimental, false},
    {SWITCH(RVX), Mask::m_EnableRVXMasking, false},
    {SWITCH(GENERIC_CONTROLLER), Mask::m_EnableGenericControllerSupport, false},
    {SWITCH(OFFLINE), Mask::m_EnableOfflineSupport, false},
    {SWITCH(ACOUSTIC_DEBUG), Mask::m_EnableAcousticDebug, false},
    {SWITCH(KVT_SCRIPTING), Mask::m_EnableKVTScripting, false},
    {SWITCH(KVT_SCRIPTING_SPLITJOIN), Mask::m_EnableKVTScriptingSplitJoin, false},
    {SWITCH(ANY_SEP_FLASH), Mask::m_EnableAnySEPFlash, false},
    {SWITCH(READ_PDRIVE_CONTROLLER_INFO), Mask::m_PDriveControllerInfo, false},
    {SWITCH(ENCRYPTION_SUPPORT), Mask::m_EncryptionSupport, true},
    {SWITCH(KESTRO_CACHE_SUPPORT), Mask::m_KestroCacheSupport, true},
    {SWITCH(KESTRO_PATH_SUPPORT), Mask::m_KestroPathSupport, true},
    {SWITCH(SANITIZE_SUPPORT), Mask::m_SanitizeSupport, true},
    {SWITCH(DIRECT_ACCESS_SANITIZE_SUPPORT), Mask::m_DirectAccessSanitizeSupport, true},
    {SWITCH(DEVELOPMENT_MOCK_INTERFACE_SUPPORT), Mask::m_DevelopmentMockInterfaceSupport, false},
    {SWITCH(SSD_KESTRO_PATH_DEFAULT), Mask::m_SSDKestroPathDefault, true},
};
#undef SWITCH

Core::Capability choices(Core::Device&) {
  Core::Capability root;
  for (const Switch& each : switches) {
    Core::Capability& argument = root.Subscribe(Core::CapabilityClass(each.argument));
    argument.Subscribe(Core::CapabilityInstance(each.enable, each.on_by_default, each.on));
    argument.Subscribe(Core::CapabilityInstance(each.disable, !each.on_by_default, !each.on));
  }
  return root;
}

/// Each argument switches one thing. The first that isn't known ends the run: those before it have their effect.
OperationReturn set_capabilities(Schema::ModRoot&, const DeviceOperation& operation) {
  for (const auto& [name, given, action] : operation.arguments()) {
    const auto known = std::ranges::find(switches, name, &Switch::argument);
    if (known == std::end(switches) || action != DeviceOperation::EnAction::absolute)
      return OperationReturn(names::ATTR_VALUE_STATUS_ARGUMENT_INVALID);
    const std::string& value = given.toString();
    if (value == known->enable) known->on = true;
    if (value == known->disable) known->on = false;
  }
  return OperationReturn();
}

const Core::OperationRows rows = {
    {names::OPERATION_WRITE_SET_CAPABILITY_MASK, Kind::write, on<set_capabilities>, {}, choices}};

}  // namespace

}  // namespace Operations
