#include "storage/core/device.hpp"

#include <algorithm>
#include <cassert>
#include <utility>

#include "base/text.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/core/device_operation.hpp"
#include "storage/core/module.hpp"
#include "storage/core/operation_registry.hpp"

using Common::DebugLogger;

namespace Core {

Device::Device(std::string_view type, Copy copy) : type_(type), copy_(copy) { Receive(names::ATTR_NAME_TYPE, type); }

Device::Device(const Device& original)
    : AttributeSource(original),
      enable_shared_from_this(),
      type_(original.type_),
      copy_(original.copy_),
      id_(original.id_) {}

std::shared_ptr<Device> Device::find(std::string_view id) {
  const Lock held = lock();
  id = trimmed(id);
  const auto [first, last] = tree_->by_id.equal_range(id);
  for (auto each = first; each != last; ++each)
    if (auto device = each->second.lock(); device && device->isValid()) return device;
  std::shared_ptr<Device> root = getDevicePtr();  // it was never received, so it isn't in the index
  while (auto parent = root->pParent()) root = std::move(parent);
  return id == trimmed(root->toString()) ? root : nullptr;
}

std::shared_ptr<Device> Device::clone() const {
  const Lock held = lock();
  assert(copy_ && "its type has to say how it is copied");
  const auto copy = copy_(*this);
  copyChildrenTo(*copy);
  return copy;
}

void Device::copyChildrenTo(Device& copy) const {
  for (const auto& child : children_) child->copyChildrenTo(copy.take(child->copy_(*child)));
}

Device& Device::take(const std::shared_ptr<Device>& found) {
  const Lock held = lock();
  std::string key = std::string(found->type()) + ' ' + found->key();
  const auto [first, last] = children_by_key_.equal_range(key);
  const auto known = std::find_if(first, last, [&](const auto& each) { return found->isSame(*each.second); });
  const bool is_known = known != last;
  Device& child = is_known ? *known->second : *found;
  assert(!weak_from_this().expired() && "devices are made with std::make_shared");
  assert(found->copy_ && "its type has to say how it is copied");
  found->parent_ = weak_from_this();
  Device* const other = foundElsewhere(*found, child);
  if (&child != found.get() || (other && !is_known)) found->parent_.reset();
  if (other) return *other;
  child.found_ = reenumeration();
  if (is_known) {
    child.deleted_ = false;
    if (&child == found.get()) return child;
    child.UpdateWith(*found);
    child.Receive(*found);
    child.settleId();
    return child;
  }
  const auto place =
      std::ranges::upper_bound(children_, rank(*found), {}, [&](const auto& each) { return rank(*each); });
  children_.insert(place, found);
  children_by_key_.emplace(std::move(key), found.get());
  found->enter(tree_);
  return *found;
}

Device* Device::foundElsewhere(const Device& found, const Device& known) const {
  if (reenumeration() == 0) return nullptr;
  const auto [first, last] = tree_->by_id.equal_range(trimmed(found.toStringImpl()));
  for (auto each = first; each != last; ++each)
    if (const auto device = each->second.lock(); device && device.get() != &known && device->isValid() &&
                                                 device->found_ == reenumeration() && device->pParent().get() != this)
      return device.get();
  return nullptr;
}

void Device::enter(const std::shared_ptr<Tree>& tree) {
  leaveIndex();
  tree_ = tree;
  deleted_ = false;
  settleId();
  for (const auto& child : children_) child->enter(tree);
}

void Device::settleId() {
  leaveIndex();
  id_ = toStringImpl();
  Receive(names::ATTR_NAME_UNIQUE_ID, id_);
  tree_->by_id.emplace(trimmed(id_), weak_from_this());
}

void Device::leaveIndex() {
  const auto [first, last] = tree_->by_id.equal_range(trimmed(id_));
  const auto own = std::find_if(first, last, [&](const auto& each) { return each.second.lock().get() == this; });
  if (own != last) tree_->by_id.erase(own);
}

void Device::leave() {
  leaveIndex();
  deleted_ = true;
  parent_.reset();
  children_by_key_.clear();
  for (const auto& child : std::exchange(children_, {})) child->leave();
}

void Device::removeStaleChildren() {
  std::erase_if(children_by_key_, [](const auto& each) { return each.second->deleted_; });
  const auto stale =
      std::stable_partition(children_.begin(), children_.end(), [](const auto& child) { return child->isValid(); });
  const Devices gone(stale, children_.end());
  children_.erase(stale, children_.end());
  for (const auto& child : gone) child->leave();
}

OperationReturn Device::perform(DeviceOperation& operation) {
  const Lock held = lock();
  const Common::Synchronization::Timer timer;
  const std::string name(operation.row().name);
  OperationReturn result(names::ATTR_VALUE_STATUS_DEVICE_DELETED);
  if (isValid()) {
    DebugLogger::LogCommand("%s %s", "Performing Operation: ", name.c_str());
    result = operation.row().perform(*this, operation);
  }
  operation.arguments_.clear();
  result.Publish(names::ATTR_NAME_UNIQUE_ID, toString());
  result.Publish(names::ATTR_NAME_OPERATION_NAME, name);
  if (Interface::VantleMod::profilingEnabled()) result.Publish(names::ATTR_NAME_PERFORM_TIME, timer.elapsedSeconds());
  if (!result || Interface::VantleMod::profilingEnabled()) {
    for (const auto& [attribute, value] : result.attributes())
      DebugLogger::LogMessage(DebugLogger::command, attribute + " = " + value.toString());
    DebugLogger::LogMessage(DebugLogger::command, "");
  }
  return result;
}

std::vector<std::string_view> Device::operations() {
  const Lock held = lock();
  registerWriteOperations({});
  std::vector<std::string_view> names;
  for (const OperationRow* each : operations_) names.push_back(each->name);
  return names;
}

bool Device::hasOperation(std::string_view name) { return std::ranges::count(operations(), name) > 0; }

std::unique_ptr<DeviceOperation> Device::getOperation(std::string_view name) {
  const Lock held = lock();
  registerWriteOperations({});
  for (const OperationRow* each : operations_)
    if (each->name == name) return std::make_unique<DeviceOperation>(*each);
  return nullptr;
}

const std::map<std::string_view, AttributeSource>& Device::unavailableOperationReasons() {
  const Lock held = lock();
  registerWriteOperations({});
  return unavailable_;
}

void Device::RefreshOperations() {
  const Lock held = lock();
  std::erase_if(operations_, [](const OperationRow* each) { return each->kind == Kind::write; });
  for (const OperationRow* each : registeredOperations(type_))
    if (each->kind == Kind::write) unavailable_.erase(each->name);
  write_operations_pending_ = true;
}

bool Device::offers(const OperationRow& operation) {
  auto refusal = operation.filter.refusal(*this);
  if (!refusal) return true;
  refusal->Publish(names::ATTR_NAME_OPERATION_NAME, operation.name);
  unavailable_[operation.name] = std::move(*refusal);
  return false;
}

void Device::registerWriteOperations(const ReenumeratePredicate& predicate) {
  constexpr int filters = 4100;
  if (!std::exchange(write_operations_pending_, false)) return;
  const std::string id = toString();
  for (const OperationRow* each : registeredOperations(type_)) {
    const std::string name(each->name);
    if (each->kind != Kind::write) continue;
    if (!predicate.canRegisterWriteOperationsFor(*this, name)) continue;
    DebugLogger::Log(filters, "Applying operation filter %s for device %s", name.c_str(), id.c_str());
    const bool allowed = offers(*each);
    if (allowed) operations_.push_back(each);
    DebugLogger::Log(filters, "Operation %s %s for device %s", name.c_str(), allowed ? "allowed" : "NOT allowed",
                     id.c_str());
  }
}

void Device::associate(std::string_view name, Device& other) {
  const Lock held = lock();
  Association& association = associations_[std::string(name)];
  if (association.members.insert(other.weak_from_this()).second) association.devices.push_back(other.weak_from_this());
}

void Device::removeAssociation(std::string_view name) {
  const Lock held = lock();
  if (const auto known = associations_.find(name); known != associations_.end()) associations_.erase(known);
}

void Device::removeAssociation(std::string_view name, const Device& other) {
  const Lock held = lock();
  const auto known = associations_.find(name);
  if (known == associations_.end()) return;
  auto& [devices, members] = known->second;
  std::erase_if(devices, [&](const auto& each) { return each.lock().get() == &other; });
  members = {devices.begin(), devices.end()};
  if (devices.empty()) associations_.erase(known);
}

Device::Devices Device::getAssociation(std::string_view name) const {
  const Lock held = lock();
  Devices devices;
  if (const auto known = associations_.find(name); known != associations_.end())
    for (const auto& each : known->second.devices)
      if (auto device = each.lock(); device && device->isValid()) devices.push_back(std::move(device));
  return devices;
}

std::vector<std::string> Device::associations() const {
  const Lock held = lock();
  std::vector<std::string> names;
  for (const auto& [name, association] : associations_) names.push_back(name);
  return names;
}

}  // namespace Core
