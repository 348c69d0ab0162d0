// What hangs on a SAS host bus adapter, on its own phys and behind its expanders.
#pragma once

#include <string>
#include <vector>

namespace Interface::SysMod::Discovery {

/// A handle for each device, however many ways lead to it: drives, enclosure processors and expanders. Empty when the
/// adapter doesn't answer.
std::vector<std::string> DiscoverCSMIPhysicalDevices(const std::string& adapter);

}  // namespace Interface::SysMod::Discovery
