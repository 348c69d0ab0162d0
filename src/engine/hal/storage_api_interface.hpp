// The one way from the engine to storage hardware. The bridge implements it over the storage library; a test can put
// anything else in its place. Any thread may call it: requests run one after another.
#pragma once

#include <chrono>
#include <set>
#include <string>
#include <string_view>

#include "engine/hal/attribute_symbols.hpp"
#include "engine/hal/device_commands.hpp"
#include "engine/runtime/exception.hpp"
#include "engine/runtime/synchronization.hpp"

namespace hal {

/// Devices are named by their identities.
class StorageApiInterface {
 public:
  using Identities = std::set<std::string>;

  FW_EXCEPTION(BusyException, RuntimeExceptionBase, "The storage hardware is still busy with an earlier request");

  StorageApiInterface() = default;
  StorageApiInterface(const StorageApiInterface&) = delete;
  StorageApiInterface& operator=(const StorageApiInterface&) = delete;
  virtual ~StorageApiInterface() = default;

  /// Every request holds this lock; a caller holds it over several to make them one. It can be taken again by the same
  /// thread. Throws when it can't be had within lock_limit: then a driver hangs, and until it returns everybody else
  /// is refused at once.
  virtual void lock();
  virtual void unlock();
  /// Shorter than a flash may be silent, so that it ends as failed before it is given up.
  std::chrono::milliseconds lock_limit = std::chrono::seconds(20);

  /// Forgets what is known of a device, or of all.
  virtual void refresh(const std::string& id) = 0;
  virtual void refresh() = 0;
  /// Looks for a device and what is below it again, or for everything.
  virtual void reenumerate(const std::string& id) = 0;
  virtual void reenumerate() = 0;

  virtual bool exists(const std::string& id) = 0;
  /// By its name in base/attribute_names.hpp or attribute_symbols.hpp. Empty when the device lacks it.
  virtual std::string getAttribute(const std::string& id, std::string_view name) = 0;
  /// The devices directly below one.
  virtual Identities getAttachedDevices(const std::string& id) = 0;
  virtual Identities getAssociatedDevices(const std::string& id) = 0;

  virtual DeviceCommands& commands() = 0;

  /// Whether the value of a drive's interface attribute is one of the four that stand for NVMe.
  static bool isNvmeDevice(std::string_view interface_value);

 private:
  CommonRecursiveMutex lock_;
};

/// Sends a command without which the work goes on. False too when the hardware hangs: nothing gets through to it then,
/// and what follows will tell.
template <class Command>
bool succeeds(Command&& command) {
  try {
    return command();
  } catch (const StorageApiInterface::BusyException&) {
    return false;
  }
}

}  // namespace hal
