// Links an array with the drives that it is made of, and those that are to replace one of them.
#include "storage/operations/operation.hpp"
#include "storage/schema/array.hpp"
#include "storage/schema/physical_drive.hpp"

namespace Operations {

namespace {

void link_drives(Schema::Array& array) {
  const auto controller = Core::findUp<Schema::ArrayController>(array);
  if (!controller) return;
  const auto link = [&](std::string_view name, const Schema::DriveMap& drives) {
    Core::buildAssociation<Schema::PhysicalDrive>(
        array, name, Core::Listing::both, *controller,
        [&](const Schema::PhysicalDrive& drive) { return drives.contains(drive.physicalDriveNumber()); });
  };
  link(names::ASSOCIATION_DATA_DRIVE, array.drives().data);
  link(names::ASSOCIATION_SPARE_DRIVE, array.drives().spare);
  link(names::ASSOCIATION_TRANSIENT_DATA_DRIVE, array.drives().transientData);
}

const Core::OperationRows rows = {
    {names::OPERATION_ASSOCIATION_ARRAY_PHYSICAL_DRIVE, Kind::association, on<link_drives>}};

}  // namespace

}  // namespace Operations
