#include "storage/flash/flash_filters.hpp"

#include "storage/schema/storage_system.hpp"

bool Operations::controllerHas(Core::Device& device, std::string_view flag) {
  const auto controller = Schema::arrayControllerFinder(device);
  return controller && controller->hasAttributeAndIsTrue(flag);
}
