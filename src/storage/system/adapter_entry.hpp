// What a driver's entry under /proc says of its adapter.
#pragma once

#include <string_view>

#include "storage/system/device_handle.hpp"

namespace Interface::SysMod::Discovery {

/// What stands behind the key on its line; empty where the text hasn't got the key.
std::string_view value_of(std::string_view text, std::string_view key);

/// Fills in by what the adapter is known. What the entry lacks is looked up among the system's PCI devices.
void identify(std::string_view text, Core::SysMod::PropertyTable& fields);

}  // namespace Interface::SysMod::Discovery
