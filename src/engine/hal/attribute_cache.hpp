// The cache of the devices' attributes. It stands in front of the storage hardware and asks it for an attribute once.
// Those that the storage library lacks come from external_attributes.hpp, and are remembered, too.
#pragma once

#include <cstddef>
#include <map>
#include <memory>
#include <string>

#include "engine/hal/external_attributes.hpp"
#include "engine/hal/storage_api_interface.hpp"
#include "engine/runtime/output.hpp"

namespace hal {

/// Only attributes are remembered, until their device is refreshed or looked for again. The library is asked each time
/// for one without a value.
class StorageApiExtension : public StorageApiInterface {
 public:
  explicit StorageApiExtension(std::shared_ptr<StorageApiInterface> hardware, PrintInterface* log = nullptr);

  /// The lock, and the limit for it, are the hardware's.
  void lock() override { hardware_->lock(); }
  void unlock() override { hardware_->unlock(); }

  void refresh(const std::string& id) override;
  void refresh() override;
  void reenumerate(const std::string& id) override;
  void reenumerate() override;
  std::string getAttribute(const std::string& id, std::string_view name) override;

  bool exists(const std::string& id) override { return hardware_->exists(id); }
  Identities getAttachedDevices(const std::string& id) override { return hardware_->getAttachedDevices(id); }
  Identities getAssociatedDevices(const std::string& id) override { return hardware_->getAssociatedDevices(id); }
  DeviceCommands& commands() override { return hardware_->commands(); }

  // To see what the memory is worth:
  /// A line for each attribute that was asked for, also for those without a value.
  std::string dumpCache();
  /// How much is remembered, and how often that spared a question.
  std::string getStatisticsReport();

 private:
  std::string device_type(const std::string& id);

  const std::shared_ptr<StorageApiInterface> hardware_;
  PrintInterface* const log_;
  std::map<std::string, KnownAttributes> known_;  ///< by the device's identity
  std::size_t hits_ = 0, misses_ = 0;
};

}  // namespace hal
