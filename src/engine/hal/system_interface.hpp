// What a run knows of the system that it runs on.
#pragma once

#include <memory>
#include <string>

namespace hal {
class FlashDeviceBase;
class StorageApiInterface;
}  // namespace hal

class SystemInterface {
 public:
  SystemInterface();

  /// Looks for the storage hardware and rebuilds the tree of devices. Those that are still there keep their nodes.
  void refreshHardwareInventory(hal::StorageApiInterface& api);
  /// The inventory of the whole tree.
  std::string getStorageInfo() const;
  /// The tree's root. Whoever may use a device after the run shares it.
  std::shared_ptr<hal::FlashDeviceBase> getDeviceTree() const { return root_; }

  /// Whether the system is at its ordinary work. False in the environments that boot only to update firmware.
  static bool isOnline();
  /// Whether the update manager drives the run.
  static bool runningFromQuarvel();

  /// The running kernel, in five lines.
  static std::string getKernelInfo();

 private:
  std::shared_ptr<hal::FlashDeviceBase> root_;
};
