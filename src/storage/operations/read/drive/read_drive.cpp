// Reads what a drive behind a RAID controller is and how it is.
#include "storage/operations/read/drive/publishers.hpp"

namespace Operations {

namespace {

/// It succeeds in any case: what is wrong with the drive, or with the answer, is the drive's status. Some publishers
/// build on what those before them published.
void read_drive(Schema::PhysicalDrive& drive) {
  drive.Publish(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_UNKNOWN);  // should the read not get that far
  const auto controller = Core::findUp<Schema::ArrayController>(drive);
  if (!controller) return;
  const auto status = ask<IdentifyPhysicalDriveTrait>(drive);
  const DriveReply reply{drive, *controller, *status};
  publishKind(reply);
  publishWear(reply);
  if (status) publishConnectors(reply);
  publishSanitize(reply);
  publishStatus(reply);
}

const Core::OperationRows rows = {{names::OPERATION_READ_PHYSICAL_DRIVE_INFO, Kind::read, on<read_drive>}};

}  // namespace

}  // namespace Operations
