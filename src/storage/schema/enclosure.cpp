#include "storage/schema/enclosure.hpp"

#include <algorithm>
#include <cstdlib>

#include "base/checksum.hpp"
#include "base/text.hpp"
#include "storage/system/device_handle.hpp"

namespace Schema {

namespace {

std::string readable(const std::string& identifier) {
  if (std::ranges::all_of(identifier, [](char c) { return c >= ' ' && c <= '~'; })) return identifier;
  return "CHK_" + std::to_string(checksum(bytes_in(identifier + std::to_string(std::rand()))));
}

}  // namespace

StorageEnclosure::StorageEnclosure(std::uint8_t box, std::string_view serialNumber, const std::string& uniqueIdentifier)
    : AttachedDevice(names::ATTR_VALUE_TYPE_STORAGE_ENCLOSURE, "SE", readable(uniqueIdentifier)) {
  Publish(names::ATTR_NAME_BOX, box);
  Receive(names::ATTR_NAME_SERIAL_NUMBER, serialNumber);
}

void StorageEnclosure::UpdateWith(const Core::Device& found) {
  AttachedDevice::UpdateWith(found);
  locations_ = dynamic_cast<const StorageEnclosure&>(found).locations_;
}

DriveCage::DriveCage(DriveCageLocation location, std::string_view port)
    : AttachedDevice(names::ATTR_VALUE_TYPE_DRIVE_CAGE, "DC", (std::to_string(location.boxIndex) + "0").append(port)),
      location_(std::move(location)) {
  Publish(names::ATTR_NAME_PORT, port);
}

void DriveCage::UpdateWith(const Core::Device& found) {
  AttachedDevice::UpdateWith(found);
  location_ = dynamic_cast<const DriveCage&>(found).location_;
}

SEP::SEP(const std::string& handle, const std::string& sasAddress)
    : AttachedDevice(names::ATTR_VALUE_TYPE_SEP, "S",
                     sasAddress.empty() ? std::to_string(Core::SysMod::getDeviceIndex(handle)) : sasAddress),
      ConcreteSCSIDevice(handle),
      number_(Core::SysMod::getDeviceIndex(handle)) {
  Publish(names::ATTR_NAME_DEVICE_NUMBER, number_);
}

Expander::Expander(const std::string& handle)
    : AttachedDevice(names::ATTR_VALUE_TYPE_EXPANDER, "E", std::to_string(Core::SysMod::getDeviceIndex(handle))),
      ConcreteSCSIDevice(handle),
      number_(Core::SysMod::getDeviceIndex(handle)) {
  Publish(names::ATTR_NAME_DEVICE_NUMBER, number_);
}

}  // namespace Schema
