// Links an array with the drives that it is made of, and those that are to replace one of them; and the groups that the
// drives of a logical drive fall into with theirs.
#include "storage/operations/operation.hpp"
#include "storage/schema/array.hpp"
#include "storage/schema/physical_drive.hpp"

namespace Operations {

namespace {

using Core::Listing;

void link(Core::Device& device, std::string_view name, Listing listing, const Schema::DriveMap& drives) {
  const auto controller = Core::findUp<Schema::ArrayController>(device);
  if (!controller || drives.empty()) return;
  Core::buildAssociation<Schema::PhysicalDrive>(
      device, name, listing, *controller,
      [&](const Schema::PhysicalDrive& drive) { return drives.contains(drive.physicalDriveNumber()); });
}

void link_array(Schema::Array& array) {
  link(array, names::ASSOCIATION_DATA_DRIVE, Listing::both, array.drives().data);
  link(array, names::ASSOCIATION_SPARE_DRIVE, Listing::both, array.drives().spare);
  link(array, names::ASSOCIATION_TRANSIENT_DATA_DRIVE, Listing::both, array.drives().transientData);
}

void link_group(Schema::DriveGroup& group) {
  link(group, names::ASSOCIATION_DATA_DRIVE, Listing::source, group.drives());
}

const Core::OperationRows rows = {
    {names::OPERATION_ASSOCIATION_ARRAY_PHYSICAL_DRIVE, Kind::association, on<link_array>},
    {names::OPERATION_ASSOCIATION_MIRROR_GROUP_PHYSICAL_DRIVE, Kind::association, on<link_group>},
    {names::OPERATION_ASSOCIATION_PARITY_GROUP_PHYSICAL_DRIVE, Kind::association, on<link_group>}};

}  // namespace

}  // namespace Operations
