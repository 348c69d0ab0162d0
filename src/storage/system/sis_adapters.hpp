// Finds the older RAID controllers behind the aacraid driver.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "storage/system/device_handle.hpp"

namespace Interface::SysMod::Discovery {

/// The handles of those that may be found and that answer.
std::vector<std::string> sisAdapters(const std::function<bool(const Core::SysMod::PropertyTable&)>& mayDiscover =
                                         [](const auto&) { return true; });

}  // namespace Interface::SysMod::Discovery
