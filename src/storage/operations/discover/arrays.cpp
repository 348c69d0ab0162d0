// Finds the arrays of a RAID controller, and the logical drives in them. The controller doesn't tell of arrays: logical
// drives whose data lies on the same drives are one.
#include "storage/operations/logical_drives.hpp"
#include "storage/schema/array.hpp"

namespace Operations {

namespace {

using Schema::Array;
using Schema::DriveMap;

/// One that touches several arrays belongs to the first.
Array::Drives& array_with(const DriveMap& data, std::vector<Array::Drives>& arrays) {
  for (Array::Drives& array : arrays)
    if (array.data.overlaps(data)) return array;
  return arrays.emplace_back();
}

/// Either all arrays are known or none: a drive whose array isn't known is left alone, and one is well only when all
/// its logical drives are.
OperationReturn discover_arrays(Schema::ArrayController& controller) {
  OperationReturn result;
  std::vector<Array::Drives> arrays;
  DriveMap in_use;
  for (const auto& [number, roles] : find_drive_roles(controller, result)) {
    Array::Drives& array = array_with(roles.data, arrays);
    array.logical.insert(number);
    array.data |= roles.data;
    array.spare |= roles.spare;
    array.transientData |= roles.original;
    in_use |= roles.data;
    in_use |= roles.spare;
  }
  if (!result) return result;
  for (Array::Drives& array : arrays) array.transientData -= in_use;

  for (const auto& known : Core::findDown<Array>(controller, Core::Stale::included))
    if (known->drives().logical.empty() && !known->drives().data.overlaps(in_use)) arrays.push_back(known->drives());
  std::uint16_t number = 0;
  for (Array::Drives& array : arrays) controller.receive(std::make_shared<Array>(number++, std::move(array)));
  return result;
}

void discover_logical_drives(Array& array) {
  const auto controller = Core::findUp<Schema::ArrayController>(array);
  if (!controller) return;
  for (const std::uint16_t drive : array.drives().logical.numbers())
    array.receive(std::make_shared<Schema::LogicalDrive>(drive, controller->logicalDevices().find(drive)));
}

/// Such a controller only passes its drives on, or will do so after the next reboot.
bool is_in_hba_mode(Core::Device& controller) {
  return controller.hasAttributeAndIsTrue(names::ATTR_NAME_HBA_MODE_ENABLED) ||
         controller.hasAttributeAndIs(names::ATTR_NAME_CONTROLLER_MODE, names::ATTR_VALUE_CONTROLLER_MODE_HBA);
}

const Core::OperationRows rows = {
    {names::OPERATION_DISCOVER_ARRAYS, Kind::discover, on<discover_arrays>,
     Schema::onlyWithStatusOk + Schema::notDuringActivation +
         Core::Filter{{is_in_hba_mode, names::ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_IN_HBA_MODE,
                       "Controller is in HBA mode, or scheduled to be in HBA mode after the next reboot"}}},
    {names::OPERATION_DISCOVER_LOGICAL_DRIVES, Kind::discover, on<discover_logical_drives>,
     Schema::notDuringActivation},
};

}  // namespace

}  // namespace Operations
