#include "engine/hal/attribute_cache.hpp"

#include <algorithm>
#include <utility>
#include <vector>

#include "engine/hal/device_kind.hpp"
#include "engine/runtime/extensions.hpp"

namespace hal {

StorageApiExtension::StorageApiExtension(std::shared_ptr<StorageApiInterface> hardware, PrintInterface* log)
    : hardware_(std::move(hardware)), log_(log) {}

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

std::string StorageApiExtension::getAttribute(const std::string& id, std::string_view name) {
  const CommonLock<StorageApiInterface> lock(*this);
  KnownAttributes& known = known_[id];
  std::string& value = known.values[std::string(name)];
  ++(value.empty() ? misses_ : hits_);
  if (!value.empty()) return value;
  if (name == names::ATTR_NAME_TYPE)
    value = device_type(id);
  else if (!read_external_attribute({*hardware_, *this, id, known, log_}, name))
    value = hardware_->getAttribute(id, name);
  return value;
}

/// A host bus adapter's type is the kind of adapter that it is.
std::string StorageApiExtension::device_type(const std::string& id) {
  const std::string type = hardware_->getAttribute(id, names::ATTR_NAME_TYPE);
  if (type != names::ATTR_VALUE_TYPE_HBA) return type;
  const std::string adapter = getAttribute(id, names::ATTR_NAME_ADAPTER_TYPE);
  return is_adapter(hal::device_type(adapter)) ? adapter : std::string(names::ATTR_VALUE_ADAPTER_TYPE_GENERIC_HBA);
}

std::string StorageApiExtension::dumpCache() {
  const CommonLock<StorageApiInterface> lock(*this);
  std::vector<std::pair<std::string, std::string>> entries;
  std::size_t width = 0;
  for (const auto& [id, known] : known_)
    for (const auto& [name, value] : known.values) {
      entries.emplace_back("[" + id + "][" + name + "]", value);
      width = std::max(width, entries.back().first.size());
    }
  std::vector<std::string> lines;
  for (auto& [key, value] : entries) {
    key.resize(width, ' ');
    lines.push_back(key + " => " + value);
  }
  std::ranges::sort(lines);
  return Extensions::Container::join(lines, "\n");
}

std::string StorageApiExtension::getStatisticsReport() {
  const CommonLock<StorageApiInterface> lock(*this);
  std::size_t attributes = 0, bytes = 0;
  for (const auto& [id, known] : known_) {
    attributes += known.values.size();
    for (const auto& [name, value] : known.values) bytes += value.size();
  }
  std::string report;
  for (const auto& [label, number] :
       {std::pair("Devices with cached attributes: ", known_.size()),
        std::pair("Total cached attributes:        ", attributes), std::pair("Total cache size (B):           ", bytes),
        std::pair("Cache hits:                     ", hits_), std::pair("Cache misses:                   ", misses_)})
    report += label + std::to_string(number) + "\n";
  return report;
}

}  // namespace hal
