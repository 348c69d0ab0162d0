// Reads how an array is and what it is made of. None of its drives is flashed unless its status is good.
#include "base/text.hpp"
#include "storage/operations/read/array/publishers.hpp"

namespace Operations {

namespace {

using namespace names;

/// Counted like the columns of a spreadsheet: A to Z, AA, AB and so on.
std::string label_of(std::uint16_t number) {
  std::string label;
  for (int rest = number; rest >= 0; rest = rest / 26 - 1)
    label.insert(label.begin(), static_cast<char>('A' + rest % 26));
  return label;
}

/// The first trouble is the one that is told.
std::string_view status_of(const ArrayTroubles& troubles, std::string_view spares) {
  if (troubles.hasFailedDrive) return ATTR_VALUE_STATUS_HAS_FAILED_PHYSICAL_DRIVE;
  if (troubles.hasErasingDrive) return ATTR_VALUE_STATUS_HAS_ERASING_DRIVE;
  if (troubles.hasGaps) return ATTR_VALUE_STATUS_LOGICAL_DRIVES_NOT_CONTIGUOUS;
  if (!spares.empty()) return spares;
  if (troubles.hasInitializingLogicalDrive) return ATTR_VALUE_STATUS_HAS_INITIALIZING_LOGICAL_DRIVE;
  if (troubles.hasQualifyingLogicalDrive) return ATTR_VALUE_STATUS_HAS_LOGICAL_DRIVE_WITH_SED_QUAL_STATUS;
  return ATTR_VALUE_STATUS_OK;
}

OperationReturn read_from_controller(Schema::Array& array) {
  array.Publish(ATTR_NAME_STATUS, ATTR_VALUE_STATUS_UNKNOWN);  // should the read not get that far
  if (const auto number = number_in<std::uint16_t>(array.getValueFor(ATTR_NAME_ARRAY_NUMBER)))
    array.Publish(ATTR_NAME_ARRAY_LABEL, label_of(*number));

  OperationReturn result;
  ArrayTroubles troubles;
  const auto size = publishCommonDriveSize(array, troubles);
  publishLogicalDriveInfo(array, size, troubles, result);
  if (result) array.Publish(ATTR_NAME_STATUS, status_of(troubles, size ? checkSpareDriveSize(array, *size) : ""));

  const auto controller = Core::findUp<Schema::ArrayController>(array);
  if (controller &&
      controller->hasAttributeAndIs(ATTR_NAME_PREDICTIVE_SPARE_REBUILD, ATTR_VALUE_PREDICTIVE_SPARE_REBUILD_ENABLED))
    array.PublishFlag(ATTR_NAME_HAS_FAILED_DRIVES_FROM_PREDICTIVE_SPARE_REBUILD,
                      checkForPredictiveFailedDataDrive(array));
  array.PublishFlag(ATTR_NAME_ARRAY_ON_BOOT_CONNECTOR, arrayIsOnBootconnector(array));
  return result;
}

OperationReturn read_array(Schema::Array& array, const DeviceOperation& operation) {
  OperationReturn result;
  if (operation.getOperationContext().isBottomUp)
    publishArrayType(array);
  else
    result = read_from_controller(array);
  if (const auto drives = array.getAssociation(ASSOCIATION_DATA_DRIVE); !drives.empty())
    array.Publish(ATTR_NAME_ARRAY_DRIVE, drives.front()->getValueFor(ATTR_NAME_ARRAY_DRIVE));
  return result;
}

const Core::OperationRows rows = {{.name = OPERATION_READ_ARRAY_INFO,
                                   .kind = Kind::read,
                                   .perform = on<read_array>,
                                   .modifier = EnTypeModifier::twice}};

}  // namespace

}  // namespace Operations
