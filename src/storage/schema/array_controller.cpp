#include "storage/schema/array_controller.hpp"

#include "storage/schema/storage_system.hpp"

namespace Schema {

namespace {

bool bit(std::uint32_t word, unsigned number) { return word >> number & 1; }

template <class... Values>
bool is_one_of(std::string_view text, const Values&... values) {
  return ((text == values) || ...);
}

bool isControllerModeFieldValid(const payload::IDENTIFY_CONTROLLER& identify) {
  return bit(identify.dwYetMoreControllerFlags, 20) &&
         identify.dwFixedStructureLength > offsetof(payload::IDENTIFY_CONTROLLER, bCurrentControllerMode);
}

}  // namespace

void ArrayController::InitializeSupport(const payload::IDENTIFY_CONTROLLER& identify, const SenseFeature& senseFeature,
                                        bool hasSenseFeature) {
  const auto raid = getSenseFeaturePage<payload::SENSE_FEATURE_PAGE_2_RAID_SUB_PAGE_1>(senseFeature);
  if (!hasSenseFeature) {
    support.allowRAID56 = support.RAID5Supported = !bit(identify.dwYetMoreControllerFlags, 0);
    support.allowNWayMirror = bit(identify.pbFeaturesSupported[5], 1);
    support.extendedDrivemapSupport = bit(identify.bMoreControllerFlags, 6);
    support.over2TBSupport = bit(identify.bMoreControllerFlags, 7);
    support.splitMirrorSupport = bit(identify.bMoreControllerFlags, 4);
  } else if (raid.PageHeader.bPageCode != 0) {
    support.allowRAID56 = true;
    support.allowNWayMirror = bit(raid.dwRAIDLevelSupportBitmap, 10);
    support.RAID5Supported = bit(raid.dwRAIDLevelSupportBitmap, 3);
    support.extendedDrivemapSupport = bit(raid.bFlags2, 3);
    support.over2TBSupport = bit(raid.bFlags, 5);
    support.splitMirrorSupport = bit(raid.bFlags, 6);
  }
  support.isKestroArrayMode = !isControllerModeFieldValid(identify) || (identify.bCurrentControllerMode & 0xFD) == 0;
}

void ArrayController::SetControllerStatusNotOk(std::string_view state) {
  Publish(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_NOT_OK);
  Publish(names::ATTR_NAME_CONTROLLER_STATE, state);
}

bool ArrayController::IsOFARunning(const Core::AttributeSource& controller) {
  return controller.hasAttribute(names::ATTR_NAME_OFA_STATUS) &&
         !is_one_of(controller.getValueFor(names::ATTR_NAME_OFA_STATUS), names::ATTR_VALUE_OFA_STATUS_NOT_RUNNING,
                    names::ATTR_VALUE_OFA_STATUS_NOT_RUNNING_LAST_ATTEMPT_FAILED,
                    names::ATTR_VALUE_OFA_STATUS_NOT_ENABLED, names::ATTR_VALUE_OFA_STATUS_INITIATE_DELAYING,
                    names::ATTR_VALUE_OFA_STATUS_NOT_RUNNING_LAST_ATTEMPT_ABORTED);
}

bool ArrayController::IsOFADelayedOrPending(const Core::AttributeSource& controller) {
  return is_one_of(controller.getValueFor(names::ATTR_NAME_OFA_STATUS), names::ATTR_VALUE_OFA_STATUS_INITIATE_DELAYING,
                   names::ATTR_VALUE_OFA_STATUS_INITIATE_PENDING);
}

/// Only what the last discovery and the operations after it told counts.
void ArrayController::UpdateWith(const Core::Device& found) {
  Clear();
  const auto& controller = dynamic_cast<const ArrayController&>(found);
  ConcreteBMICDevice::UpdateWith(controller);
  ConcreteSCSIDevice::operator=(controller);
  support = controller.support;
  questions = controller.questions;
}

bool willActivateFirmware(Core::Device& device) {
  const auto controller = arrayControllerFinder(device);
  return controller && ArrayController::IsOFARunning(*controller);
}

bool isActivatingFirmware(Core::Device& device) {
  return willActivateFirmware(device) &&
         !arrayControllerFinder(device)->hasAttributeAndIs(names::ATTR_NAME_OFA_STATUS,
                                                           names::ATTR_VALUE_OFA_STATUS_INITIATE_PENDING);
}

bool hasControllerProblem(Core::Device& device) {
  const auto system = storageSystemFinder(device);
  return !system || !system->hasAttributeAndIs(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK);
}

}  // namespace Schema
