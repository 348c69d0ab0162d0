#include "engine/hal/device_base.hpp"

#include <algorithm>
#include <utility>

#include "base/text.hpp"
#include "engine/runtime/extensions.hpp"

namespace hal {
namespace {

/// Shows each character that can't be printed by its number, as a signed byte: "<7>".
std::string printable(const std::string& text) {
  std::string shown;
  for (const char c : text) {
    if ((c >= ' ' && c <= '~') || (c >= '\t' && c <= '\r'))
      shown += c;
    else
      shown += "<" + std::to_string(static_cast<signed char>(c)) + ">";
  }
  return shown;
}

std::string indented(const std::string& text, const std::string& indent) {
  return indent + Extensions::String::replaceAll(trimmed_right(text), "\n", "\n" + indent) + "\n";
}

Health all_ok(const DeviceBase::Devices& devices) {
  for (const DeviceBase* device : devices)
    if (Health health = device->isOk(); !health) return health;
  return {};
}

}  // namespace

std::string Health::word() const {
  const std::string first_line = status.substr(0, status.find('\n'));  // a controller's goes on about its cache
  for (const std::string_view prefix : {"ATTR_VALUE_STATUS_", "ATTR_VALUE_STATE_"})
    if (first_line.starts_with(prefix)) return first_line.substr(prefix.size());
  return first_line;
}

DeviceBase::DeviceBase(std::string id, StorageApiInterface* interface) : id_(std::move(id)), interface_(interface) {
  if (is_controller(type())) controller_ = this;
}

DeviceType DeviceBase::type() const { return interface_ ? device_type(getAttr(names::ATTR_NAME_TYPE)) : TypeUnknown; }

std::string DeviceBase::getAttr(std::string_view name) const {
  if (!interface_) throw UseOfNullInterfaceException();
  return interface_->getAttribute(id_, name);
}

std::string DeviceBase::read(const DeviceKind::Source& source) const {
  if (const auto* name = std::get_if<std::string_view>(&source)) return getAttr(*name);
  if (const auto* text_of = std::get_if<DeviceKind::Function>(&source)) return (*text_of)(*this);
  return {};
}

std::string DeviceBase::model() const { return read(DeviceKind::of(type()).family.model); }

std::string DeviceBase::flashModel() const {
  const DeviceKind::Family& family = DeviceKind::of(type()).family;
  return read(family.flash_model.index() == 0 ? family.model : family.flash_model);
}

std::string DeviceBase::firmware() const { return read(DeviceKind::of(type()).family.firmware); }
std::string DeviceBase::serialNumber() const { return read(DeviceKind::of(type()).family.serial_number); }

std::string DeviceBase::title() const { return title(DeviceKind::of(type())); }

std::string DeviceBase::title(const DeviceKind& kind) const {
  if (!interface_) return {};
  std::string text;
  for (const auto& [label, value] : kind.title) text += label + read(value);
  if (controller_ && controller_ != this) text += " (" + controller_->title() + ")";
  return printable(text);
}

std::string DeviceBase::toStr() const {
  const DeviceKind& kind = DeviceKind::of(type());
  std::string text = title(kind);
  if (kind.family.inventory.size() > 0) text += "\n";
  for (const auto& [label, value] : kind.family.inventory) text += label + read(value) + "\n";
  return printable(text);
}

Health DeviceBase::isOk() const {
  if (!interface_) return {false, {}, this};
  const DeviceKind::Family& family = DeviceKind::of(type()).family;
  const std::string status = read(family.status);
  bool ok = family.healthy.size() == 0 || trimmed(status).empty();
  for (const std::string_view good : family.healthy) ok = ok || status == good;
  return {ok, status, this};
}

Health DeviceBase::areParentsOk() const {
  for (const DeviceBase* device = parent_; device && !device->isRoot(); device = device->parent_)
    if (Health health = device->isOk(); !health) return health;
  return {};
}

Health DeviceBase::areAssociatesOk() const {
  const std::string use = is_drive(type()) ? getAttr(names::ATTR_NAME_DRIVE_TYPE) : "";
  const bool is_in_array = use == names::ATTR_VALUE_DRIVE_TYPE_DATA || use == names::ATTR_VALUE_DRIVE_TYPE_SPARE;
  // What was last read of an array is still known when the controller doesn't tell of it any more.
  const auto is_array = [](const DeviceBase* associate) {
    return associate->isType(TypeArray) && associate->is_present();
  };
  if (is_in_array && std::ranges::none_of(associates_, is_array)) return {false, "its array couldn't be read", this};
  return all_ok(associates_);
}

Health DeviceBase::areAcquaintancesOk() const {
  for (const DeviceBase* associate : associates_) {
    if (associate->isType(TypePort)) continue;
    if (Health health = all_ok(associate->associates_); !health) return health;
    if (Health health = all_ok(associate->children_); !health) return health;
  }
  return {};
}

Health DeviceBase::areAllOk() const {
  for (const auto check :
       {&DeviceBase::isOk, &DeviceBase::areParentsOk, &DeviceBase::areAssociatesOk, &DeviceBase::areAcquaintancesOk})
    if (Health health = (this->*check)(); !health) return health;
  return {};
}

void DeviceBase::link(Devices& devices, DeviceBase& other, const char* relation) {
  if (other.id_ == id_) throw RecursiveParentChildException() << "Recursive loop parent<->child device " << id_;
  if (!devices.insert(&other).second)
    throw DuplicateChildException() << "Adding second " << relation << " device ID " << other.id_ << " to device "
                                    << id_;
  if (other.controller_ != &other) other.controller_ = controller_;
}

DeviceBase& DeviceBase::addChild(DeviceBase& child) {
  link(children_, child, "child");
  child.parent_ = this;
  return child;
}

DeviceBase& DeviceBase::addAssociate(DeviceBase& associate) {
  link(associates_, associate, "associate");
  if (!associate.parent_) associate.parent_ = this;
  return associate;
}

std::string DeviceBase::getPath() const {
  if (isRoot()) return "/" + id_;
  return (parent_->isRoot() ? parent_->id_ : parent_->getPath()) + "/" + id_;
}

DeviceBase* DeviceBase::findDevice(const std::string& id) {
  if (id_ == id) return this;
  for (DeviceBase* child : children_)
    if (DeviceBase* found = child->findDevice(id)) return found;
  return nullptr;
}

std::string DeviceBase::printTree() const {
  std::string text;
  print(text, "");
  return text;
}

void DeviceBase::print(std::string& out, const std::string& indent) const {
  out += indented(toStr(), indent);
  if (!associates_.empty()) {
    out += indent + "===== ASSOCIATES =====\n";
    for (const DeviceBase* associate : associates_) out += indented(associate->title(), indent);
    out += indent + "=== END ASSOCIATES ===\n";
  }
  for (const DeviceBase* child : children_) child->print(out, indent + "\t");
}

void DeviceBase::refresh() {
  Devices refreshed = {this};
  if (controller_ && controller_ != this && controller_->is_present())
    controller_->interface_->refresh(controller_->id_);
  for (const DeviceBase* above = parent_; above && above != controller_; above = above->parent_)
    if (above->is_present()) above->interface_->refresh(above->id_);
  refresh_devices(refreshed);
  if (is_present()) interface_->reenumerate(id_);
}

void DeviceBase::refresh_devices(Devices& refreshed) const {
  const auto refresh_once = [&](DeviceBase* device) {
    if (refreshed.insert(device).second && device->is_present()) device->interface_->refresh(device->id_);
  };
  for (DeviceBase* child : children_) {
    child->refresh_devices(refreshed);
    refresh_once(child);
  }
  for (DeviceBase* associate : associates_) {
    // An array can be well while a spare has failed, or while one of its logical drives is being rebuilt. That one says
    // which drives are.
    if (associate->isType(TypeArray))
      for (DeviceBase* drive : associate->associates_) refresh_once(drive);
    for (DeviceBase* child : associate->children_) refresh_once(child);
    refresh_once(associate);
  }
}

DeviceBase& DeviceBase::adopt(std::unique_ptr<DeviceBase> node) { return *nodes_.emplace_back(std::move(node)); }

DeviceBase::Nodes DeviceBase::disassociateNodes() {
  if (!isRoot()) throw NonRootTreeDeleteException() << "Tried to disassociate nodes from non-Root device " << id_;
  unlink();
  for (const auto& node : nodes_) node->unlink();
  return std::exchange(nodes_, {});
}

void DeviceBase::unlink() {
  children_.clear();
  associates_.clear();
  parent_ = nullptr;
  if (controller_ != this) controller_ = nullptr;
}

}  // namespace hal
