// The operations that change what the storage library does, not a device.
#include <gtest/gtest.h>

#include <utility>

#include "storage/catalogue.hpp"
#include "storage/core/capability_mask.hpp"
#include "storage/core/device_operation.hpp"
#include "storage/operations/settings/bus_rescan.hpp"
#include "storage/schema/mod_root.hpp"
#include "storage/system/command_gate.hpp"
#include "tests/support/machine.hpp"

namespace {

using namespace Operations;
using Mask = Interface::StorageMod::GlobalCapabilityMaskClass;
using Core::DeviceOperation;

/// The values that the operation says are in force.
std::vector<std::string> current(const DeviceOperation& operation) {
  Schema::ModRoot root;
  std::vector<std::string> values;
  const Core::Capability capability = operation.getCapability(root);
  for (const Core::Capability& argument : capability.children())
    for (const auto* const value : argument.find(names::ATTR_NAME_CURRENT_VALUE, names::ATTR_VALUE_CURRENT_VALUE_TRUE))
      values.push_back(value->getValueFor(argument.getValueFor(names::ATTR_NAME_ATTRIBUTE_NAME)));
  return values;
}

TEST(WriteBusRescanType, SaysWhenToLookForNewDisks) {
  const auto root = std::make_shared<Schema::ModRoot>();
  const struct {
    std::string_view type;
    bool taken, any, discovery;
  } cases[] = {{names::ATTR_VALUE_BUS_RESCAN_TYPE_DISCOVERY_DISABLED, true, true, false},
               {names::ATTR_VALUE_BUS_RESCAN_TYPE_ALL_DISABLED, true, false, false},
               {"all_enabled", false, false, false},
               {names::ATTR_VALUE_BUS_RESCAN_TYPE_ALL_ENABLED, true, true, true}};
  DeviceOperation operation(names::OPERATION_WRITE_BUS_RESCAN_TYPE);
  EXPECT_TRUE(isBusScanAllowed() && isDiscoveryBusScanAllowed());
  for (const auto& [type, taken, any, discovery] : cases) {
    operation.SetArgument(names::ATTR_NAME_BUS_RESCAN_TYPE, type);
    EXPECT_EQ(bool(root->perform(operation)), taken) << type;
    EXPECT_EQ(isBusScanAllowed(), any) << type;
    EXPECT_EQ(isDiscoveryBusScanAllowed(), discovery) << type;
    if (taken) {
      EXPECT_EQ(current(operation), std::vector{std::string(type)});
    }
  }
  EXPECT_EQ(root->perform(operation).getValueFor(names::ATTR_NAME_STATUS), names::ATTR_VALUE_STATUS_ARGUMENT_MISSING);
}

TEST(WriteSetCapabilityMask, SwitchesUpToTheFirstWrongArgument) {
  const auto root = std::make_shared<Schema::ModRoot>();
  DeviceOperation operation(names::OPERATION_WRITE_SET_CAPABILITY_MASK);
  const auto before = current(operation);
  operation.SetArgument(names::ATTR_NAME_CAPABILITY_MASK_EXPERIMENTAL,
                        names::ATTR_VALUE_CAPABILITY_MASK_EXPERIMENTAL_ENABLE);
  operation.SetArgument(names::ATTR_NAME_CAPABILITY_MASK_OFFLINE,
                        names::ATTR_VALUE_CAPABILITY_MASK_EXPERIMENTAL_ENABLE);  // not a value of its own
  operation.SetArgument(names::ATTR_NAME_CAPABILITY_MASK_RVX, names::ATTR_VALUE_CAPABILITY_MASK_RVX_ENABLE,
                        DeviceOperation::EnAction::relative);
  operation.SetArgument(names::ATTR_NAME_CAPABILITY_MASK_SANITIZE_SUPPORT,
                        names::ATTR_VALUE_CAPABILITY_MASK_SANITIZE_SUPPORT_DISABLE);
  EXPECT_EQ(root->perform(operation).getValueFor(names::ATTR_NAME_STATUS), names::ATTR_VALUE_STATUS_ARGUMENT_INVALID);
  EXPECT_TRUE(Mask::m_EnableExperimental && Mask::m_SanitizeSupport);
  EXPECT_FALSE(Mask::m_EnableOfflineSupport || Mask::m_EnableRVXMasking);

  operation.SetArgument(names::ATTR_NAME_CAPABILITY_MASK_EXPERIMENTAL,
                        names::ATTR_VALUE_CAPABILITY_MASK_EXPERIMENTAL_DISABLE);
  EXPECT_TRUE(root->perform(operation));
  EXPECT_EQ(current(operation), before);
}

TEST(WriteAllowedControllerDiscovery, OffersEachModelOnce) {
  const auto root = std::make_shared<Schema::ModRoot>();
  const std::string model = "ATTR_VALUE_CONTROLLER_NAME_ZANTRO_9005_028F_103C_0650";  // three boards have it
  DeviceOperation operation(names::OPERATION_WRITE_ALLOWED_CONTROLLER_DISCOVERY);
  const auto choices = operation.getCapability(*root);
  EXPECT_EQ(choices.children().back().find(names::ATTR_NAME_CONTROLLER_NAME, model).size(), 1);

  operation.SetArgument(names::ATTR_NAME_MASK_TYPE, names::ATTR_VALUE_MASK_TYPE_DISABLED);
  operation.SetArgument(names::ATTR_NAME_CONTROLLER_NAME, model);
  EXPECT_TRUE(root->perform(operation));
  EXPECT_EQ(current(operation), (std::vector{std::string(names::ATTR_VALUE_MASK_TYPE_DISABLED), model}));
  operation.SetArgument(names::ATTR_NAME_MASK_TYPE, names::ATTR_VALUE_MASK_TYPE_DISABLED);
  EXPECT_TRUE(root->perform(operation));
}

TEST(WriteCacheSettings, SwitchesTheMemoryOfRepliesOnFirstForAllThenForOne) {
  constexpr std::string_view settings = names::OPERATION_WRITE_CACHE_SETTINGS;
  const Machine machine{"controller", "sas-drive", "logical-drive"};
  Interface::StorageMod::InitializeModule();
  for (const std::string_view type : {names::ATTR_VALUE_TYPE_MOD_ROOT, names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER})
    Core::Device::RegisterOperation(type, settings);
  const auto root = std::make_shared<Schema::ModRoot>();
  struct Sent {
    std::size_t all, lists;
  };
  auto reenumerate = [&, before = std::size_t{}]() mutable -> Sent {
    root->Reenumerate();
    const auto log = machine->traffic.log();
    const auto lists = std::count_if(log.begin() + static_cast<long>(before), log.end(), simulator::scsi(0xC3));
    return {log.size() - std::exchange(before, log.size()), static_cast<std::size_t>(lists)};
  };
  const std::size_t without_memory = reenumerate().all;
  const auto controller = root->children().front();
  const auto refusal = [&] {
    controller->RefreshOperations();
    const auto& reasons = controller->unavailableOperationReasons();
    const auto reason = reasons.find(settings);
    return reason == reasons.end() ? "" : reason->second.getValueFor(names::ATTR_NAME_UNAVAILABLE_REASON);
  };
  const auto set = [&](Core::Device& device, std::initializer_list<std::pair<std::string_view, std::string_view>> to) {
    DeviceOperation operation(settings);
    for (const auto& [argument, value] : to) operation.SetArgument(argument, value);
    return device.perform(operation).getValueFor(names::ATTR_NAME_ARGUMENT_NAME);
  };
  const std::pair on{names::ATTR_NAME_COMMAND_CACHE, names::ATTR_VALUE_COMMAND_CACHE_ENABLED};
  const std::pair by_default{names::ATTR_NAME_DEVICE_CACHE_DEFAULT, names::ATTR_VALUE_DEVICE_CACHE_DEFAULT_ENABLED};
  EXPECT_EQ(refusal(), names::ATTR_VALUE_UNAVAILABLE_REASON_COMMAND_CACHE_DISABLED);
  EXPECT_EQ(set(*root, {by_default}), names::ATTR_NAME_COMMAND_CACHE);
  EXPECT_EQ(set(*root, {on}), names::ATTR_NAME_DEVICE_CACHE_DEFAULT);
  EXPECT_FALSE(Core::SysMod::GetCommandCacheState());

  EXPECT_EQ(set(*root, {on, by_default}), "");
  EXPECT_EQ(refusal(), names::ATTR_VALUE_UNAVAILABLE_REASON_DEVICE_NOT_YET_CACHED);
  reenumerate();
  EXPECT_EQ(refusal(), "");
  const Sent with_memory = reenumerate();
  EXPECT_LT(with_memory.all, without_memory / 2);
  EXPECT_EQ(with_memory.lists, 0u) << "lists of devices are remembered, too";

  EXPECT_EQ(set(*controller, {}), names::ATTR_NAME_DEVICE_CACHE);
  const std::pair clear{names::ATTR_NAME_CLEAR_DEVICE_CACHE, names::ATTR_VALUE_CLEAR_DEVICE_CACHE_TRUE};
  EXPECT_EQ(set(*controller, {{names::ATTR_NAME_DEVICE_CACHE, names::ATTR_VALUE_DEVICE_CACHE_ENABLED}, clear}), "");
  EXPECT_GT(reenumerate().lists, 0u);
  EXPECT_EQ(set(*controller, {{names::ATTR_NAME_DEVICE_CACHE, "whatever"}}), "");
  EXPECT_EQ(reenumerate().all, without_memory);

  EXPECT_EQ(set(*root, {{names::ATTR_NAME_COMMAND_CACHE, names::ATTR_VALUE_COMMAND_CACHE_DISABLED}}), "");
  EXPECT_FALSE(Core::SysMod::GetCommandCacheState() || Core::SysMod::GetDefaultCacheFlag());
  EXPECT_EQ(refusal(), names::ATTR_VALUE_UNAVAILABLE_REASON_COMMAND_CACHE_DISABLED);
}

}  // namespace
