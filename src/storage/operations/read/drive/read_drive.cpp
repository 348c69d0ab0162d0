// Reads what a drive behind a RAID controller is and how it is.
#include "storage/operations/logical_drives.hpp"
#include "storage/operations/read/drive/publishers.hpp"

namespace Operations {

namespace {

/// What doesn't outlast the moment in which it was told.
constexpr std::string_view momentary[] = {names::ATTR_NAME_CURRENT_TEMPERATURE,
                                          names::ATTR_NAME_TEMPERATURE_THRESHOLD,
                                          names::ATTR_NAME_MAXIMUM_TEMPERATURE,
                                          names::ATTR_NAME_SANITIZE_ESTIMATED_TIME,
                                          names::ATTR_NAME_SANITIZE_CRYPTO_SCRAMBLE_ESTIMATED_TIME,
                                          names::ATTR_NAME_BOOT_TARGET};

/// Whether a logical drive is made of it, or may be: one that the controller left open.
bool may_be_in_array(const Schema::PhysicalDrive& drive, Schema::ArrayController& controller) {
  OperationReturn result;
  const auto roles = find_drive_roles(controller, result);
  const std::uint16_t number = drive.physicalDriveNumber();
  return !result || std::ranges::any_of(roles, [&](const auto& each) {
    return each.second.data.contains(number) || each.second.spare.contains(number);
  });
}

/// It succeeds in any case: what is wrong with the drive, or with the answer, is the drive's status. Some publishers
/// build on what those before them published.
void read_drive(Schema::PhysicalDrive& drive, const DeviceOperation& operation) {
  drive.Publish(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_UNKNOWN);  // should the read not get that far
  const auto controller = Core::findUp<Schema::ArrayController>(drive);
  if (!controller) return;
  drive.publishType();
  for (const std::string_view attribute : momentary) drive.Clear(attribute);
  const auto status = ask<IdentifyPhysicalDriveTrait>(drive);
  const DriveReply reply{drive, *controller, *status};
  publishKind(reply);
  publishStatus(reply);
  if (!Schema::hasFailed(drive)) {  // these can ask the drive itself
    publishWear(reply);
    publishSanitize(reply);
  }
  publishSecurity(reply);
  if (status) {
    publishLocation(reply);
    publishConnectors(reply);
    publishCapacity(reply);
    publishIdentity(reply);
    publishCondition(reply);
    publishCreator(reply);
  }
  publishUse(reply);
  // Its discovery told what it is used for. Without one, somebody may have made an array of it since.
  const bool is_read_alone = operation.getOperationContext().sourceDeviceId == drive.toString();
  if (is_read_alone && !drive.isInArray() && may_be_in_array(drive, *controller))
    drive.Publish(names::ATTR_NAME_DRIVE_TYPE, names::ATTR_VALUE_DRIVE_TYPE_DATA);
}

const Core::OperationRows rows = {{names::OPERATION_READ_PHYSICAL_DRIVE_INFO, Kind::read, on<read_drive>}};

}  // namespace

}  // namespace Operations
