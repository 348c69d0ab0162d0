// Which controllers the storage library knows, by their PCI identifiers. The list itself is controller_models.def.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

namespace Schema {

struct ControllerModel {
  std::uint32_t device;  ///< vendor and device; 0: any
  std::uint32_t board;   ///< those of the subsystem; its device 0: any
  std::string_view name;
  std::string_view family;
  std::string_view oemId;
  std::string_view marketingName;
  bool hostBusAdapter = false;
};

/// Null for a controller that isn't known. Without a device the board alone decides.
const ControllerModel* controllerModel(std::uint32_t device, std::uint32_t board);
const ControllerModel* controllerModel(std::string_view name);

/// Of all models; some stand there more than once.
std::vector<std::string_view> controllerNames();

}  // namespace Schema
