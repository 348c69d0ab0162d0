// What a device of the tree belongs to: an array controller, or one that can't be used, or a host bus adapter.
#pragma once

#include "storage/core/device.hpp"

namespace Schema {

// From the device itself upwards. Null when there is none.
std::shared_ptr<Core::Device> arrayControllerFinder(Core::Device& device);
/// For what holds behind any adapter.
std::shared_ptr<Core::Device> storageSystemFinder(Core::Device& device);

/// Whether a flag of the controller that the device belongs to is true.
bool controllerHas(Core::Device& device, std::string_view flag);

}  // namespace Schema
