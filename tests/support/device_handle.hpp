// Device handles as discovery writes them.
#pragma once

#include "storage/system/device_handle.hpp"

// The node serves as the unique key too, so handles for two addresses on one node share that key.
// The protocol is written as the decimal number of its enumerator.
inline std::string device_handle(Core::SysMod::Protocol protocol, const std::string& node, const std::string& address,
                                 const std::string& type = "PHYSICAL_DRIVE", const std::string& parent_address = "") {
  using Core::SysMod::DeviceField;
  Core::SysMod::PropertyTable table;
  table[DeviceField::unique_key] = table[DeviceField::node] = node;
  table[DeviceField::protocol] = std::to_string(static_cast<int>(protocol));
  table[DeviceField::address] = address;
  table[DeviceField::device_type] = type;
  table[DeviceField::parent_address] = parent_address;
  return toDeviceInfo(table);
}
