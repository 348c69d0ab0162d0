// Links a RAID controller with the drives that it could make arrays of.
#include "storage/operations/operation.hpp"
#include "storage/schema/physical_drive.hpp"

namespace Operations {

namespace {

void link_unassigned_drives(Schema::ArrayController& controller) {
  Core::buildAssociation<Schema::PhysicalDrive>(
      controller, names::ASSOCIATION_UNASSIGNED_PHYSICAL_DRIVE, Core::Listing::source, controller,
      [](const Schema::PhysicalDrive& drive) {
        return drive.hasAttributeAndIs(names::ATTR_NAME_DRIVE_TYPE, names::ATTR_VALUE_DRIVE_TYPE_UNASSIGNED);
      });
}

const Core::OperationRows rows = {{names::OPERATION_ASSOCIATION_ARRAY_CONTROLLER_PHYSICAL_DRIVE, Kind::association,
                                   on<link_unassigned_drives>, Schema::onlyWithStatusOk}};

}  // namespace

}  // namespace Operations
