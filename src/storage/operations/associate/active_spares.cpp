// Links a spare drive that has taken over with the drive that it stands in for.
#include "storage/operations/operation.hpp"
#include "storage/schema/array.hpp"
#include "storage/schema/drive_table.hpp"
#include "storage/schema/physical_drive.hpp"
#include "storage/schema/storage_system.hpp"

namespace Operations {

namespace {

using Schema::DriveMap;
using Schema::PhysicalDrive;
using Status = payload::LOGICAL_DRIVE_STATUS;

/// One for each logical drive at most.
DriveMap replaced_by(const PhysicalDrive& spare, Schema::ArrayController& controller) {
  constexpr Schema::DriveTable<&Status::pbBigSpareToReplaceMap, &Status::wOffsetToExtendedSpareToReplaceMap, le16>
      replaced_drives;
  const std::uint16_t number = spare.physicalDriveNumber(), units = controller.maxPhysicalUnits();
  DriveMap replaced;
  for (const auto& logical : Core::findDown<Schema::LogicalDrive>(controller)) {
    const auto status = ask<SenseLogicalDriveStatusTrait>(*logical);
    const auto active =
        Schema::driveMap<&Status::pbBigActiveSpareMap, &Status::wOffsetToExtendedActiveSpareMap>(status, units);
    if (const auto drive = replaced_drives.of(number, status, units); drive && active.contains(number))
      replaced.insert(*drive);
  }
  return replaced;
}

void link_active_spare(PhysicalDrive& spare) {
  const auto controller = Core::findUp<Schema::ArrayController>(spare);
  if (!controller) return;
  const DriveMap replaced = replaced_by(spare, *controller);
  Core::buildAssociation<PhysicalDrive>(
      spare, names::ASSOCIATION_ACTIVE_SPARE, Core::Listing::both, *controller, [&](const PhysicalDrive& drive) {
        return replaced.contains(drive.physicalDriveNumber()) &&
               drive.hasAttributeAndIs(names::ATTR_NAME_DRIVE_TYPE, names::ATTR_VALUE_DRIVE_TYPE_DATA);
      });
}

bool is_without_logical_drives(Core::Device& drive) {
  const auto system = Schema::storageSystemFinder(drive);
  return !system || number_in<unsigned>(system->getValueFor(names::ATTR_NAME_LOGICAL_DRIVE_COUNT)).value_or(0) == 0;
}
bool is_no_spare(Core::Device& drive) {
  return !drive.hasAttributeAndIs(names::ATTR_NAME_DRIVE_TYPE, names::ATTR_VALUE_DRIVE_TYPE_SPARE);
}

const Core::OperationRows rows = {
    {names::OPERATION_ASSOCIATION_PHYSICAL_DRIVE_PHYSICAL_DRIVE,
     Kind::association,
     on<link_active_spare>,
     {{is_without_logical_drives, names::ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_NOT_CONFIGURED},
      {is_no_spare, names::ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE,
       "Device is not a spare drive - ATTR_NAME_DRIVE_TYPE != ATTR_VALUE_DRIVE_TYPE_SPARE"}}}};

}  // namespace

}  // namespace Operations
