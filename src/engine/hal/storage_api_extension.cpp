#include "engine/hal/storage_api_extension.hpp"

#include <utility>
#include <vector>

#include "engine/runtime/extensions.hpp"

namespace hal {

StorageApiExtension::StorageApiExtension(std::shared_ptr<StorageApiInterface> hardware, PrintInterface* log)
    : hardware_(std::move(hardware)), log_(log) {
  static_cast<AttributeSymbols&>(*this) = *hardware_;
}

void StorageApiExtension::refresh(const std::string& id) {
  const CommonLock<StorageApiInterface> lock(*this);
  known_.erase(id);
  hardware_->refresh(id);
}

void StorageApiExtension::refresh() {
  const CommonLock<StorageApiInterface> lock(*this);
  known_.clear();
  hardware_->refresh();
}

void StorageApiExtension::reenumerate(const std::string& id) {
  const CommonLock<StorageApiInterface> lock(*this);
  known_.erase(id);
  hardware_->reenumerate(id);
}

void StorageApiExtension::reenumerate() {
  const CommonLock<StorageApiInterface> lock(*this);
  known_.clear();
  hardware_->reenumerate();
}

std::string StorageApiExtension::getAttribute(const std::string& id, const std::string& name) {
  const CommonLock<StorageApiInterface> lock(*this);
  if (name.empty()) {
    std::vector<std::string> unnamed;
    for (const auto& [symbol, text] : by_symbol)
      if (text.empty()) unnamed.push_back(symbol);
    throw InvalidAttributeIdentiferException() << "Attribute uninitialized. "
                                               << "May have asked for: " << Extensions::Container::join(unnamed, ",");
  }
  AttributeValues& values = known_[id];
  if (const auto known = values.find(name); known != values.end() && !known->second.empty()) return known->second;
  if (name == AttrType)
    values[name] = device_type(id);
  else if (!read_external_attribute({*hardware_, *this, id, values, log_}, name))
    values[name] = hardware_->getAttribute(id, name);
  return values[name];
}

/// A host bus adapter's type is the kind of adapter that it is.
std::string StorageApiExtension::device_type(const std::string& id) {
  const std::string type = hardware_->getAttribute(id, AttrType);
  if (type != HbaAttrNameType) return type;
  const std::string adapter = getAttribute(id, HbaAttrAdapterType);
  const bool known = adapter == HbaAttrAdapterTypeValueCsmi || adapter == HbaAttrAdapterTypeValueNVMe;
  return known ? adapter : HbaAttrAdapterTypeValueGeneric;
}

}  // namespace hal
