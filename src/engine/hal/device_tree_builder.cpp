#include "engine/hal/device_tree_builder.hpp"

#include "engine/hal/flash_device.hpp"

namespace hal {

void DeviceTreeBuilder::build(DeviceBase& root) {
  DeviceBase::Nodes nodes = root.disassociateNodes();
  root_ = &root;
  placed_.clear();
  earlier_.clear();
  for (auto& node : nodes)
    if (node->getInterface() == &interface_) earlier_.emplace(node->getID(), std::move(node));
  interface_.reenumerate();
  add_children(root);
  add_associates(root);
  earlier_.clear();
}

void DeviceTreeBuilder::add_children(DeviceBase& parent) {
  for (const std::string& id : interface_.getAttachedDevices(parent.getID())) {
    // Enclosures can be wired to two controllers, and then their processors and expanders lie below both.
    if (const auto placed = placed_.find(id); placed != placed_.end()) {
      const DeviceType type = placed->second->type();
      if (type != TypeExpander && type != TypeSep)
        throw DuplicateDeviceException() << "Duplicate Device: " << parent.getPath() << "/" << id
                                         << " already in tree @ " << placed->second->getPath();
    }
    add_children(parent.addChild(node(id)));
  }
}

void DeviceTreeBuilder::add_associates(DeviceBase& device) {
  for (DeviceBase* child : device.getChildren()) add_associates(*child);
  for (const std::string& id : interface_.getAssociatedDevices(device.getID())) device.addAssociate(node(id));
}

DeviceBase& DeviceTreeBuilder::node(const std::string& id) {
  DeviceBase*& place = placed_[id];
  if (!place) {
    auto earlier = earlier_.extract(id);
    place = &root_->adopt(earlier ? std::move(earlier.mapped()) : make_node(id));
  }
  return *place;
}

std::unique_ptr<DeviceBase> DeviceTreeBuilder::make_node(const std::string& id) {
  const DeviceType type = device_type(interface_.getAttribute(id, names::ATTR_NAME_TYPE));
  if (is_drive(type)) return std::make_unique<FlashDevice::Disk>(id, &interface_);
  if (is_controller(type)) return std::make_unique<FlashDevice::Ctrl>(id, &interface_);
  if (type == TypeSep) return std::make_unique<FlashDevice::SEP>(id, &interface_);
  return std::make_unique<FlashDeviceBase>(id, &interface_);
}

}  // namespace hal
