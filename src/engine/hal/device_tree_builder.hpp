// Makes the tree of devices out of what the hardware interface reports, anew after each look at the hardware.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "engine/hal/device_base.hpp"

namespace hal {

class DeviceTreeBuilder {
 public:
  FW_EXCEPTION(DuplicateDeviceException, RuntimeExceptionBase, "Device appears more than once in tree");

  explicit DeviceTreeBuilder(StorageApiInterface& interface) : interface_(interface) {}

  /// Looks for the hardware again and rebuilds the tree below the root. A device that is still there keeps its node,
  /// and with it the log and the flash type; the nodes of those that are gone are deleted. When it throws, the tree
  /// holds what was linked until then.
  void build(DeviceBase& root);

 private:
  void add_children(DeviceBase& parent);
  void add_associates(DeviceBase& node);
  /// The device's node, wherever it may be linked by now.
  DeviceBase& node(const std::string& id);
  std::unique_ptr<DeviceBase> make_node(const std::string& id);

  StorageApiInterface& interface_;
  DeviceBase* root_ = nullptr;
  std::map<std::string, DeviceBase*> placed_;
  std::map<std::string, std::unique_ptr<DeviceBase>> earlier_;  ///< from the last tree, and not found again so far
};

}  // namespace hal
