// The disks that the host sees behind an adapter, and the parts that it has divided them into.
#pragma once

#include "storage/schema/attached_device.hpp"
#include "storage/system/host_bus_adapters.hpp"

namespace Schema {

/// It is known by its identifier. One that has none gets one: of its serial number, or else of its handle.
class StorageVolume : public AttachedDevice, public ConcreteSCSIDevice {
 public:
  StorageVolume(const std::string& handle, const Interface::SysMod::Discovery::StorageVolumeInformation& information);

 private:
  /// The host has to call it the same, too.
  bool isSame(const Core::Device& known) const override;
  void UpdateWith(const Core::Device& found) override;
};

class DiskExtent : public AttachedDevice {
 public:
  explicit DiskExtent(const Interface::SysMod::Discovery::StorageExtentInfo& extent);

 private:
  std::shared_ptr<Core::Device> owner() const override { return pParent(); }
};

}  // namespace Schema
