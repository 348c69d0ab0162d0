// From what a machine with a BIOS starts: its ROM has a table of the devices, and a variable the order in which it
// tries them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace Core::SysMod {

struct BootDevice {
  std::uint16_t type;
  std::string_view name;  ///< of the type: ATTR_VALUE_BOOT_DEVICE_ORDER_HD and so on
  std::string description;
};

/// Empty where the ROM has no such table.
std::vector<BootDevice> readIPLTable();

namespace BootOrder {

/// The names of the devices, the first to be tried first; empty when it can't be told.
std::vector<std::string_view> GetOrder();

/// Has the first device of that name tried before all others, which keep their order.
bool SetFirstBootDevice(std::string_view name);

}  // namespace BootOrder

}  // namespace Core::SysMod
