/*
 * Finds the adapter that a device belongs to by going up the tree; the two finders differ only in
 * whether a host bus adapter counts.
 */
#include "storage/schema/storage_system.hpp"

#include "storage/core/relatives.hpp"
#include "storage/schema/array_controller.hpp"
#include "storage/schema/failed_array_controller.hpp"
#include "storage/schema/host_bus_adapter.hpp"

namespace Schema {

std::shared_ptr<Core::Device> arrayControllerFinder(Core::Device& device) {
  return Core::findUp<ArrayController, FailedArrayController>(device);
}

std::shared_ptr<Core::Device> storageSystemFinder(Core::Device& device) {
  return Core::findUp<ArrayController, HostBusAdapter, FailedArrayController>(device);
}

// Behind a host bus adapter alone this is false, whatever that adapter's own attributes say.
bool controllerHas(Core::Device& device, std::string_view flag) {
  const auto controller = arrayControllerFinder(device);
  return controller && controller->hasAttributeAndIsTrue(flag);
}

}  // namespace Schema
