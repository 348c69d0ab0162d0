/*
 * Publishes what discovery knows of a numbered drive and carries a later discovery over into the
 * known object. The role is held in driveType_ and published from there.
 */
#include "storage/schema/physical_drive.hpp"

#include "storage/core/publisher.hpp"

namespace Schema {

PhysicalDrive::PhysicalDrive(const std::string& handle, std::uint16_t number, EnDriveType type)
    : AttachedDevice(names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE, "PD", std::to_string(number)),
      AskedDrive(handle),
      number_(number),
      driveType_(type) {
  Publish(names::ATTR_NAME_DEVICE_NUMBER, number);
  publishType();
  Publish(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_UNKNOWN);  // until it has been read
}

// Several roles share one text: a drive of an array without logical drives reads as DATA or SPARE
// too. Only driveType_ still tells them apart.
void PhysicalDrive::publishType() {
  constexpr Core::Code types[] = {{data, "DATA"},
                                  {spare, "SPARE"},
                                  {unassigned, "UNASSIGNED"},
                                  {hbaMode, "HBA_MODE"},
                                  {hbaModePending, "HBA_MODE_PENDING"},
                                  {dataOfArray, "DATA"},
                                  {spareOfArray, "SPARE"},
                                  {unsupportedForRaid, "UNSUPPORTED_FOR_RAID"}};
  PublishChoice(names::ATTR_NAME_DRIVE_TYPE, Core::meaning_of(driveType_, types));
}

void PhysicalDrive::UpdateWith(const Core::Device& found) {
  AttachedDevice::UpdateWith(found);
  const auto& drive = dynamic_cast<const PhysicalDrive&>(found);
  ConcreteSCSIDevice::operator=(drive);
  ConcreteATADevice::operator=(drive);
  // The number is const and stays. The new role is only stored here; publishType has to run for
  // the attribute to follow.
  driveType_ = drive.driveType_;
}

}  // namespace Schema
