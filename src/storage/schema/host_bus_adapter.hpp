// An adapter that passes its drives and enclosures on as they are.
#pragma once

#include "base/checksum.hpp"
#include "base/text.hpp"
#include "storage/command/concrete_devices.hpp"
#include "storage/core/device.hpp"
#include "storage/system/device_handle.hpp"

namespace Schema {

class HostBusAdapter : public Core::Device, public ConcreteSCSIDevice {
 public:
  explicit HostBusAdapter(const std::string& handle) : Device(names::ATTR_VALUE_TYPE_HBA), ConcreteSCSIDevice(handle) {}

 private:
  std::string key() const override {
    using Core::SysMod::DeviceField;
    return std::to_string(checksum(bytes_in(device_field(handle(), DeviceField::node))));
  }
  std::string toStringImpl() const override { return "HBA:" + key(); }
};

}  // namespace Schema
