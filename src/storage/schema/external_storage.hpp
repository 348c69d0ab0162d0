// Storage in boxes with RAID controllers of their own, as a controller of the machine passes it on.
#pragma once

#include "storage/schema/attached_device.hpp"
#include "storage/system/device_handle.hpp"

namespace Schema {

class ExternalArrayController : public ListedDevice {
 public:
  explicit ExternalArrayController(const std::string& handle)
      : ListedDevice(names::ATTR_VALUE_TYPE_EXTERNAL_ARRAY_CONTROLLER, "EAC", handle,
                     std::to_string(Core::SysMod::getDeviceIndex(handle)) +
                         std::to_string(Core::SysMod::getDeviceBusIndex(handle))) {}

 private:
  /// Number 1 in box 11 and number 11 in box 1 have the same key.
  bool isSame(const Core::Device& known) const override {
    return Core::SysMod::isSameDevice(handle(), dynamic_cast<const ExternalArrayController&>(known).handle());
  }
};

/// A disk that the host sees, made by such a controller. It is the same one whichever controller passes it on.
class RemoteVolume : public AttachedDevice {
 public:
  RemoteVolume(const std::string& identifier, std::uint16_t number)
      : AttachedDevice(names::ATTR_VALUE_TYPE_REMOTE_VOLUME, "RV", identifier + ",V:" + std::to_string(number)) {
    Publish(names::ATTR_NAME_VOLUME_UNIQUE_IDENTIFIER, identifier);
    Publish(names::ATTR_NAME_VOLUME_NUMBER, number);
  }

 private:
  std::shared_ptr<Core::Device> owner() const override { return nullptr; }
};

}  // namespace Schema
