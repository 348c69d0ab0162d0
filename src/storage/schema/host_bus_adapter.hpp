// An adapter that passes its drives and enclosures on as they are.
#pragma once

#include "storage/command/concrete_devices.hpp"
#include "storage/core/device.hpp"
#include "storage/schema/listed.hpp"

namespace Schema {

/// It is known by what its discovery published of it: by its node, or by what else there is.
class HostBusAdapter : public Core::Device, public ConcreteSCSIDevice {
 public:
  explicit HostBusAdapter(const std::string& handle) : Device(names::ATTR_VALUE_TYPE_HBA), ConcreteSCSIDevice(handle) {}

  /// The handles of all that hangs on a SAS adapter.
  const std::vector<std::string>& physicalDevices();

 private:
  std::string key() const override;
  std::string toStringImpl() const override { return "HBA:" + key(); }
  void UpdateWith(const Core::Device& found) override;

  Listed<std::vector<std::string>> physicalDevices_;
};

}  // namespace Schema
