/*
 * Forms the ids of attached devices from the owner's id, a tag and a key, and refreshes a device
 * with what a later discovery found.
 */
#include "storage/schema/attached_device.hpp"

#include "storage/schema/storage_system.hpp"
#include "storage/system/device_handle.hpp"

namespace Schema {

std::shared_ptr<Core::Device> AttachedDevice::owner() const {
  const auto parent = pParent();
  return parent ? storageSystemFinder(*parent) : nullptr;
}

std::string AttachedDevice::toStringImpl() const {
  const auto above = owner();
  // Owner "X", tag "S" and key "5" give "X,S:5"; without an owner the id is just "S:5".
  return (above ? above->toString() + "," : "") + std::string(tag_) + ":" + key_;
}

ListedDevice::ListedDevice(std::string_view type, std::string_view tag, const std::string& handle,
                           const std::string& key)
    : AttachedDevice(type, tag, key.empty() ? std::to_string(Core::SysMod::getDeviceIndex(handle)) : key),
      ConcreteSCSIDevice(handle) {
  Publish(names::ATTR_NAME_DEVICE_NUMBER, bmicIndex());
}

std::uint16_t ListedDevice::bmicIndex() const { return Core::SysMod::getDeviceIndex(handle()); }

void ListedDevice::UpdateWith(const Core::Device& found) {
  AttachedDevice::UpdateWith(found);
  // The key is const and stays, while the SCSI side is taken from the found device; one of another
  // type makes the cast throw std::bad_cast.
  ConcreteSCSIDevice::operator=(dynamic_cast<const ListedDevice&>(found));
}

}  // namespace Schema
