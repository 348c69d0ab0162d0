#include "storage/schema/array.hpp"

#include "storage/schema/storage_system.hpp"

namespace Schema {

Array::Array(std::uint16_t number, Drives drives)
    : Device(names::ATTR_VALUE_TYPE_ARRAY), number_(number), drives_(std::move(drives)) {
  Publish(names::ATTR_NAME_ARRAY_NUMBER, number);
  Publish(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_UNKNOWN);  // until it has been read
}

bool Array::isSame(const Core::Device& known) const {
  const Drives& others = dynamic_cast<const Array&>(known).drives_;
  return drives_.data == others.data || (drives_.logical == others.logical && drives_.data.overlaps(others.data));
}

std::string Array::toStringImpl() const {
  const auto parent = pParent();
  const auto system = parent ? storageSystemFinder(*parent) : nullptr;
  return (system ? system->toString() : "") + ",A:" + std::to_string(number_);
}

void Array::UpdateWith(const Core::Device& found) {
  const auto& array = dynamic_cast<const Array&>(found);
  Clear();
  number_ = array.number_;
  drives_ = array.drives_;
}

LogicalDrive::LogicalDrive(std::uint16_t number, const std::string& handle)
    : AttachedDevice(names::ATTR_VALUE_TYPE_LOGICAL_DRIVE, "LD", std::to_string(number)),
      ConcreteSCSIDevice(handle),
      ConcreteLogicalIODevice(handle),
      number_(number) {
  Publish(names::ATTR_NAME_DRIVE_NUMBER, number);
  Publish(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_UNKNOWN);  // until it has been read
}

void LogicalDrive::UpdateWith(const Core::Device& found) {
  AttachedDevice::UpdateWith(found);
  const auto& drive = dynamic_cast<const LogicalDrive&>(found);
  ConcreteSCSIDevice::operator=(drive);
  ConcreteLogicalIODevice::operator=(drive);
}

void DriveGroup::UpdateWith(const Core::Device& found) {
  AttachedDevice::UpdateWith(found);
  drives_ = dynamic_cast<const DriveGroup&>(found).drives_;
}

}  // namespace Schema
