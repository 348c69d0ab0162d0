// Reads what a logical drive is and how it is. Its drives are flashed only when its status is good.
#include "storage/operations/read/logical_drive/publishers.hpp"

namespace Operations {

namespace {

using namespace names;

/// What doesn't outlast the moment in which it was told.
constexpr std::string_view momentary[] = {ATTR_NAME_STATE,
                                          ATTR_NAME_ERASE_STATUS,
                                          ATTR_NAME_ERASE_PATTERN,
                                          ATTR_NAME_ERASE_PERCENT_COMPLETE,
                                          ATTR_NAME_BACKUP_TIMESTAMP,
                                          ATTR_NAME_BOOT_TARGET};

/// Not every controller can encrypt a logical drive whose array uses the accelerated path.
void warn_of_mixed_encryption(Schema::LogicalDrive& drive) {
  drive.Clear(ATTR_NAME_ENCRYPTION_PRENDAL_MIXING_WARNING);
  const auto array = Core::findUp<Schema::Array>(drive);
  const auto controller = Core::findUp<Schema::ArrayController>(drive);
  if (array &&
      array->hasAttributeAndIs(ATTR_NAME_ACCELERATION_MODE, ATTR_VALUE_ACCELERATION_MODE_ACCELERATED_IO_PATH) &&
      drive.hasAttributeAndIs(ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION, ATTR_VALUE_LOGICAL_DRIVE_ENCRYPTION_ON) &&
      controller && controller->hasAttributeAndIsFalse(ATTR_NAME_ENCRYPTION_PRENDAL_MIXING_SUPPORTED))
    drive.PublishFlag(ATTR_NAME_ENCRYPTION_PRENDAL_MIXING_WARNING, true);
}

void publish_boot_target(Schema::LogicalDrive& drive) {
  const auto controller = Core::findUp<Schema::ArrayController>(drive);
  const std::string& identifier = drive.getValueFor(ATTR_NAME_VOLUME_UNIQUE_IDENTIFIER);
  if (!controller || identifier.empty() || !controller->hasAttribute(ATTR_NAME_BOOT_VOLUME_PRIMARY)) return;
  for (const std::string_view volume : {ATTR_NAME_BOOT_VOLUME_PRIMARY, ATTR_NAME_BOOT_VOLUME_SECONDARY})
    if (controller->hasAttributeAndIs(volume, identifier)) drive.PublishFlag(ATTR_NAME_BOOT_TARGET, true);
}

/// Some publishers build on what those before them published.
void publish_all(Schema::LogicalDrive& drive, OperationReturn& result) {
  const auto configuration = ask<SenseLogicalDriveConfigurationTrait>(drive, result);
  // The controller tells of one that it doesn't have any more, too, as if all were well.
  if (configuration->wAssignedDrives == 0) result.Fail(ATTR_VALUE_STATUS_FAILURE);
  if (!result) return;
  publishIdentity(drive, *configuration);
  publishSizeInfo(drive, *configuration);
  publishAcceleratorInfo(drive, *configuration);
  publishStripeInfo(drive, *configuration);
  const auto status = ask<SenseLogicalDriveStatusTrait>(drive, result);
  if (!status) return;
  publishStatusInfo(drive, status);
  publishSpareInfo(drive, *status);
  publishManagedSEDVolumeInfo(drive, *status);
  warn_of_mixed_encryption(drive);
  if (drive.hasAttributeAndIs(ATTR_NAME_STATUS, ATTR_VALUE_STATUS_ERASE_IN_PROGRESS)) publishEraseProgress(drive);
  publishSurfaceInfo(drive, ask<SenseSurfaceStatusTrait>(drive));
}

OperationReturn read_logical_drive(Schema::LogicalDrive& drive, const DeviceOperation& operation) {
  OperationReturn result;
  if (operation.getOperationContext().isBottomUp) {
    publishLogicalDriveType(drive);
  } else {
    drive.Publish(ATTR_NAME_STATUS, ATTR_VALUE_STATUS_UNKNOWN);  // should the read not get that far
    for (const std::string_view attribute : momentary) drive.Clear(attribute);
    publish_all(drive, result);
  }
  if (result) publish_boot_target(drive);
  return result;
}

const Core::OperationRows rows = {{.name = OPERATION_READ_LOGICAL_DRIVE_INFO,
                                   .kind = Kind::read,
                                   .perform = on<read_logical_drive>,
                                   .modifier = EnTypeModifier::twice}};

}  // namespace

}  // namespace Operations
