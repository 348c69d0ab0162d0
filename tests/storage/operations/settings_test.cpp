// The operations that change what the storage library does, not a device.
#include <gtest/gtest.h>

#include "storage/core/capability_mask.hpp"
#include "storage/core/device_operation.hpp"
#include "storage/operations/settings/bus_rescan.hpp"
#include "storage/schema/mod_root.hpp"

namespace {

using namespace Operations;
using Mask = Interface::StorageMod::GlobalCapabilityMaskClass;
using Core::DeviceOperation;

/// The values that the operation says are in force.
std::vector<std::string> current(const DeviceOperation& operation) {
  // A fresh root is enough to see the values in force, as they belong to the library and not to
  // the root on which the operation was performed.
  Schema::ModRoot root;
  std::vector<std::string> values;
  // Kept in a variable because the loops refer to its children and to pointers found in them.
  const Core::Capability capability = operation.getCapability(root);
  // Each argument names the attribute under which its values are stored, so that name is looked up
  // first and then read from the values marked as current.
  for (const Core::Capability& argument : capability.children())
    for (const auto* const value : argument.find(names::ATTR_NAME_CURRENT_VALUE, names::ATTR_VALUE_CURRENT_VALUE_TRUE))
      values.push_back(value->getValueFor(argument.getValueFor(names::ATTR_NAME_ATTRIBUTE_NAME)));
  return values;
}

TEST(WriteBusRescanType, SaysWhenToLookForNewDisks) {
  const auto root = std::make_shared<Schema::ModRoot>();
  // The cases build on each other, since the setting outlasts the operation. The misspelt type is
  // refused and must leave both scans off, as the case before it set them. The last case turns
  // everything on again for the tests that follow.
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
  // Performing uses up the arguments: the same operation, run again without setting the type,
  // finds none.
  EXPECT_EQ(root->perform(operation).getValueFor(names::ATTR_NAME_STATUS), names::ATTR_VALUE_STATUS_ARGUMENT_MISSING);
}

TEST(WriteSetCapabilityMask, SwitchesUpToTheFirstWrongArgument) {
  const auto root = std::make_shared<Schema::ModRoot>();
  DeviceOperation operation(names::OPERATION_WRITE_SET_CAPABILITY_MASK);
  // The masks are static and shared by all tests, so the state is noted here and compared at the
  // end.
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
  // There is no rollback: the experimental switch, taken before the wrong value was met, stays on
  // although the operation reports a failure. The sanitize argument behind it has no effect, so
  // that support remains.
  EXPECT_TRUE(Mask::m_EnableExperimental && Mask::m_SanitizeSupport);
  EXPECT_FALSE(Mask::m_EnableOfflineSupport || Mask::m_EnableRVXMasking);

  operation.SetArgument(names::ATTR_NAME_CAPABILITY_MASK_EXPERIMENTAL,
                        names::ATTR_VALUE_CAPABILITY_MASK_EXPERIMENTAL_DISABLE);
  // Succeeds because the failed run's arguments are gone as well. Had the wrong offline value
  // stayed, this run would fail too.
  EXPECT_TRUE(root->perform(operation));
  EXPECT_EQ(current(operation), before);
}

TEST(WriteAllowedControllerDiscovery, OffersEachModelOnce) {
  const auto root = std::make_shared<Schema::ModRoot>();
  const std::string model = "ATTR_VALUE_CONTROLLER_NAME_ZANTRO_9005_028F_103C_0650";  // three boards have it
  DeviceOperation operation(names::OPERATION_WRITE_ALLOWED_CONTROLLER_DISCOVERY);
  const auto choices = operation.getCapability(*root);
  // The controller names are the last argument offered. A model shared by several boards must
  // appear there once, or a user would have the same choice several times.
  EXPECT_EQ(choices.children().back().find(names::ATTR_NAME_CONTROLLER_NAME, model).size(), 1);

  operation.SetArgument(names::ATTR_NAME_MASK_TYPE, names::ATTR_VALUE_MASK_TYPE_DISABLED);
  operation.SetArgument(names::ATTR_NAME_CONTROLLER_NAME, model);
  EXPECT_TRUE(root->perform(operation));
  EXPECT_EQ(current(operation), (std::vector{std::string(names::ATTR_VALUE_MASK_TYPE_DISABLED), model}));
  // The first run used up both arguments, so this one carries the mask type alone and shows that
  // the controller name may be left out.
  operation.SetArgument(names::ATTR_NAME_MASK_TYPE, names::ATTR_VALUE_MASK_TYPE_DISABLED);
  EXPECT_TRUE(root->perform(operation));
}

}  // namespace
