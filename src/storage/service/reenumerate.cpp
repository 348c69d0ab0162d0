// Re-enumerates what is below a controller on request: all of it, or only a part.
#include <algorithm>

#include "storage/operations/logical_drives.hpp"
#include "storage/schema/array.hpp"
#include "storage/schema/enclosure.hpp"

namespace Operations {

namespace {

using Results = std::vector<OperationReturn>;

/// Whether the controller still has it. The numbers of its logical drives may have been given to others.
bool is_there(Schema::Array& array) {
  const auto controller = Core::findUp<Schema::ArrayController>(array);
  if (!controller) return false;
  OperationReturn result;
  const auto roles = find_drive_roles(*controller, result);
  if (!result) return true;  // nobody can tell
  Schema::DriveMap data;
  for (const auto& [number, drives] : roles)
    if (array.drives().logical.contains(number)) data |= drives.data;
  return data == array.drives().data;
}

/// Finds arrays and logical drives anew. What else hangs on the controller is read, but stays as it is. So does an
/// array that is gone, without its logical drives.
struct LogicalReenumeratePredicate : Core::Device::ReenumeratePredicate {
  static bool is_logical(const Core::Device& device) {
    return device.type() == names::ATTR_VALUE_TYPE_ARRAY || device.type() == names::ATTR_VALUE_TYPE_LOGICAL_DRIVE;
  }
  static bool is_controller(const Core::Device& device) {
    return device.type() == names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER;
  }
  bool canPerformDiscoverFor(Core::Device& device, std::string_view operation) const override {
    if (auto* const array = dynamic_cast<Schema::Array*>(&device)) return is_there(*array);
    return is_logical(device) || (is_controller(device) && operation == names::OPERATION_DISCOVER_ARRAYS);
  }
  bool canReenumerateChildrenFor(Core::Device& device) const override {
    return is_logical(device) || is_controller(device);
  }
  bool canRemoveStaleChildrenFor(Core::Device& device) const override { return is_logical(device); }
};

bool all_succeeded(const Results& results) {
  return std::ranges::all_of(results, [](const OperationReturn& result) { return bool(result); });
}

bool rebuild_enclosures(Schema::ArrayController& controller) {
  if (const auto discover = controller.getOperation(names::OPERATION_DISCOVER_STORAGE_ENCLOSURES))
    if (!controller.perform(*discover)) return false;
  bool succeeded = true;
  for (const auto& enclosure : Core::findDown<Schema::StorageEnclosure>(controller))
    succeeded = all_succeeded(enclosure->Reenumerate()) && succeeded;
  return succeeded;
}

OperationReturn reenumerate(Schema::ArrayController& controller, const DeviceOperation& operation) {
  const std::string& type = operation.getArgValue(names::ATTR_NAME_REENUMERATE_TYPE);
  bool succeeded = false;
  if (type == names::ATTR_VALUE_REENUMERATE_TYPE_LOGICAL) {
    succeeded = all_succeeded(controller.Reenumerate(LogicalReenumeratePredicate()));
  } else if (type == names::ATTR_VALUE_REENUMERATE_TYPE_PHYSICAL) {
    const bool refreshed = all_succeeded(controller.Refresh());
    succeeded = rebuild_enclosures(controller) && refreshed;
  } else {
    succeeded = all_succeeded(controller.Reenumerate());
  }
  return OperationReturn(succeeded ? names::ATTR_VALUE_STATUS_SUCCESS : names::ATTR_VALUE_STATUS_FAILURE);
}

Core::Capability choices(Core::Device&) {
  Core::Capability root;
  Core::Capability& type = root.Subscribe(Core::CapabilityClass(names::ATTR_NAME_REENUMERATE_TYPE));
  type.Subscribe(Core::CapabilityInstance(names::ATTR_VALUE_REENUMERATE_TYPE_DEFAULT, true));
  type.Subscribe(Core::CapabilityInstance(names::ATTR_VALUE_REENUMERATE_TYPE_LOGICAL));
  type.Subscribe(Core::CapabilityInstance(names::ATTR_VALUE_REENUMERATE_TYPE_PHYSICAL));
  return root;
}

const Core::OperationRows rows = {
    {names::OPERATION_WRITE_REENUMERATE, Kind::write, on<reenumerate>, Schema::onlyWithStatusOk, choices}};

}  // namespace

}  // namespace Operations
