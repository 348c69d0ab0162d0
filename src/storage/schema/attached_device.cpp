#include "storage/schema/attached_device.hpp"

#include "storage/command/concrete_devices.hpp"
#include "storage/schema/storage_system.hpp"

namespace Schema {

void AttachedDevice::UpdateWith(const Core::Device& found) {
  Clear();
  if (auto* const road = dynamic_cast<ConcreteSCSIDevice*>(this))
    *road = dynamic_cast<const ConcreteSCSIDevice&>(found);
}

std::string AttachedDevice::toStringImpl() const {
  const auto parent = pParent();
  const auto system = parent ? storageSystemFinder(*parent) : nullptr;
  return (system ? system->toString() : "") + "," + std::string(tag_) + ":" + key_;
}

}  // namespace Schema
