// Which controllers the storage library knows, by their PCI identifiers.
#pragma once

#include <cstdint>
#include <string_view>

namespace Schema {

struct ControllerModel {
  std::uint32_t device;     ///< vendor and device
  std::uint32_t subsystem;  ///< those of the board
  std::string_view name;
  std::string_view family;
  std::string_view oemId;
};

/// Null for a controller that isn't known.
const ControllerModel* controllerModel(std::uint32_t device, std::uint32_t subsystem);
const ControllerModel* controllerModel(std::string_view name);

}  // namespace Schema
