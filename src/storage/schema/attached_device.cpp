#include "storage/schema/attached_device.hpp"

#include "storage/schema/storage_system.hpp"

namespace Schema {

std::string AttachedDevice::toStringImpl() const {
  const auto parent = pParent();
  const auto system = parent ? storageSystemFinder(*parent) : nullptr;
  return (system ? system->toString() : "") + "," + std::string(tag_) + ":" + key_;
}

}  // namespace Schema
