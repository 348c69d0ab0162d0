#include "storage/schema/physical_drive.hpp"

#include "storage/core/publisher.hpp"
#include "storage/schema/storage_system.hpp"

namespace Schema {

PhysicalDrive::PhysicalDrive(const std::string& handle, std::uint16_t number, EnDriveType type)
    : Device(names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE),
      ConcreteSCSIDevice(handle),
      ConcreteATADevice(handle),
      number_(number),
      driveType_(type) {
  constexpr Core::Code types[] = {{data, names::ATTR_VALUE_DRIVE_TYPE_DATA},
                                  {spare, names::ATTR_VALUE_DRIVE_TYPE_SPARE},
                                  {unassigned, names::ATTR_VALUE_DRIVE_TYPE_UNASSIGNED},
                                  {hbaMode, names::ATTR_VALUE_DRIVE_TYPE_HBA_MODE},
                                  {hbaModePending, names::ATTR_VALUE_DRIVE_TYPE_HBA_MODE_PENDING},
                                  {dataOfArray, names::ATTR_VALUE_DRIVE_TYPE_DATA},
                                  {spareOfArray, names::ATTR_VALUE_DRIVE_TYPE_SPARE},
                                  {unsupportedForRaid, names::ATTR_VALUE_DRIVE_TYPE_UNSUPPORTED_FOR_RAID}};
  Publish(names::ATTR_NAME_DEVICE_NUMBER, number);
  Publish(names::ATTR_NAME_DRIVE_TYPE, Core::meaning_of(type, types));
}

std::string PhysicalDrive::toStringImpl() const { return pathBelowStorageSystem(*this, "PD", number_); }

void PhysicalDrive::UpdateWith(const Core::Device& found) {
  Clear();
  driveType_ = dynamic_cast<const PhysicalDrive&>(found).driveType_;
}

}  // namespace Schema
