// How many arrays, logical drives and drives of each kind are behind a RAID controller, and what is wrong with that.
#include "storage/core/relatives.hpp"
#include "storage/operations/read/controller/publishers.hpp"
#include "storage/schema/array.hpp"
#include "storage/schema/physical_drive.hpp"

namespace Operations {

namespace {

using namespace names;

/// A test for those whose attribute has this value.
constexpr auto with(std::string_view attribute, std::string_view value) {
  // The views are captured by copy, since references to the parameters would dangle once the
  // function returns. The text behind them must outlive the test, as the constants used here do.
  return [=](const auto& device) { return device->hasAttributeAndIs(attribute, value); };
}

constexpr auto is_cache = with(ATTR_NAME_ARRAY_TYPE, ATTR_VALUE_ARRAY_TYPE_CACHE);
constexpr auto is_encrypted = with(ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION, ATTR_VALUE_LOGICAL_DRIVE_ENCRYPTION_ON);

// Each count goes over the same list with a test of its own, so one drive can add to several: an
// encrypted data drive is in both of the first two.
void count_logical_drives(Schema::ArrayController& controller) {
  const auto holds_data = with(ATTR_NAME_LOGICAL_DRIVE_TYPE, ATTR_VALUE_LOGICAL_DRIVE_TYPE_DATA),
             is_accelerated = with(ATTR_NAME_ARRAY_ACCELERATOR, ATTR_VALUE_ARRAY_ACCELERATOR_ENABLED);
  const auto drives = Core::findDown<Schema::LogicalDrive>(controller);
  const auto publish = [&](std::string_view attribute, const auto& is_counted) {
    controller.Publish(attribute, std::ranges::count_if(drives, is_counted));
  };
  publish(ATTR_NAME_DATA_LOGICAL_DRIVE_COUNT, holds_data);
  publish(ATTR_NAME_ENCRYPTED_DATA_LOGICAL_DRIVE_COUNT,
          [&](const auto& drive) { return holds_data(drive) && is_encrypted(drive); });
  publish(ATTR_NAME_CACHE_LOGICAL_DRIVE_COUNT, with(ATTR_NAME_LOGICAL_DRIVE_TYPE, ATTR_VALUE_LOGICAL_DRIVE_TYPE_CACHE));
  publish(ATTR_NAME_CACHED_DATA_LOGICAL_DRIVE_COUNT, [&](const auto& drive) {
    // The type only has to be known, whichever it is; what decides is the accelerator.
    return drive->hasAttribute(ATTR_NAME_LOGICAL_DRIVE_TYPE) && is_accelerated(drive);
  });
}

// The counts needn't add up to the number of drives. An unassigned drive that is exposed to the
// system adds one to unassigned and one to passed_on, while one with a pending HBA mode that isn't
// exposed adds to none.
void count_physical_drives(Schema::ArrayController& controller) {
  int data = 0, cache = 0, spare = 0, unassigned = 0, passed_on = 0;
  for (const auto& drive : Core::findDown<Schema::PhysicalDrive>(controller)) {
    const std::string_view type = drive->getValueFor(ATTR_NAME_DRIVE_TYPE);
    const bool is_exposed = drive->hasAttributeAndIsTrue(ATTR_NAME_DRIVE_EXPOSED_TO_OS);
    // A data drive counts either as cache or as data, never as both. With no associated array it
    // is data.
    if (type == ATTR_VALUE_DRIVE_TYPE_DATA)
      ++(std::ranges::any_of(drive->getAssociation(ASSOCIATION_DATA_DRIVE), is_cache) ? cache : data);
    spare += type == ATTR_VALUE_DRIVE_TYPE_SPARE;
    unassigned += type == ATTR_VALUE_DRIVE_TYPE_UNASSIGNED;
    passed_on +=
        type == ATTR_VALUE_DRIVE_TYPE_HBA_MODE ||
        (is_exposed && (type == ATTR_VALUE_DRIVE_TYPE_HBA_MODE_PENDING || type == ATTR_VALUE_DRIVE_TYPE_UNASSIGNED));
  }
  controller.Publish(ATTR_NAME_DATA_PHYSICAL_DRIVE_COUNT, data);
  controller.Publish(ATTR_NAME_CACHE_PHYSICAL_DRIVE_COUNT, cache);
  controller.Publish(ATTR_NAME_SPARE_PHYSICAL_DRIVE_COUNT, spare);
  controller.Publish(ATTR_NAME_UNASSIGNED_PHYSICAL_DRIVE_COUNT, unassigned);
  controller.Publish(ATTR_NAME_HBA_MODE_PHYSICAL_DRIVE_COUNT, passed_on);
}

/// Solid-state drives keep what is to be written, and no battery keeps the controller's part of it.
bool caches_without_battery(Schema::ArrayController& controller) {
  // All five conditions must hold. The walk over the logical drives stands last, so it is skipped
  // as soon as an attribute rules the warning out.
  return controller.hasAttributeAndIs(ATTR_NAME_NO_BATTERY_WRITE_CACHE, ATTR_VALUE_NO_BATTERY_WRITE_CACHE_ENABLED) &&
         !controller.hasAttributeAndIs(ATTR_NAME_BATTERY_STATUS, ATTR_VALUE_BATTERY_STATUS_OK) &&
         controller.hasAttributeAndIsTrue(ATTR_NAME_SSD_CACHING_ENABLED) &&
         !controller.hasAttributeAndIs(ATTR_NAME_SSD_CACHING_VERSION, "1") &&
         std::ranges::any_of(Core::findDown<Schema::LogicalDrive>(controller),
                             with(ATTR_NAME_CACHE_WRITE_POLICY, ATTR_VALUE_CACHE_WRITE_POLICY_WRITEBACK));
}

}  // namespace

// Encryption, battery and caching attributes of the controller are read back here, so whatever
// publishes them has to run earlier in the same read.
void publishDriveTypeCounts(Schema::ArrayController& controller) {
  // These three are published below only under a condition. Without clearing, a warning from an
  // earlier read would stay after its cause is gone.
  for (const std::string_view attribute : {ATTR_NAME_ENCRYPTION_PHYSICAL_DRIVE_COUNT, ATTR_NAME_CACHE_ARRAY_COUNT_ERROR,
                                           ATTR_NAME_SSD_CACHING_NOBATTERY_WARNING})
    controller.Clear(attribute);
  const auto arrays = Core::findDown<Schema::Array>(controller);
  const auto caches = std::ranges::count_if(arrays, is_cache);
  controller.Publish(ATTR_NAME_ARRAY_COUNT, arrays.size());
  controller.Publish(ATTR_NAME_CACHE_ARRAY_COUNT, caches);
  // Two cache arrays or more raise the error; with one or none the attribute stays cleared.
  if (caches > 1) controller.PublishFlag(ATTR_NAME_CACHE_ARRAY_COUNT_ERROR, true);
  count_logical_drives(controller);
  count_physical_drives(controller);

  std::size_t encrypted_drives = 0;
  // One encrypted logical drive makes all data drives of its array count, and the array counts
  // once: with four data drives and two encrypted logical drives it adds 4, not 8.
  for (const auto& array : arrays)
    if (std::ranges::any_of(Core::findDown<Schema::LogicalDrive>(*array), is_encrypted))
      encrypted_drives += array->drives().data.size();
  // The number appears only while encryption is on. A published 0 thus means that it is on but no
  // drives were found to count, whereas a missing attribute means that it isn't on.
  if (controller.hasAttributeAndIsTrue(ATTR_NAME_ENCRYPTION_ENABLED))
    controller.Publish(ATTR_NAME_ENCRYPTION_PHYSICAL_DRIVE_COUNT, encrypted_drives);
  if (caches_without_battery(controller)) controller.PublishFlag(ATTR_NAME_SSD_CACHING_NOBATTERY_WARNING, true);
}

}  // namespace Operations
