// Finds the storage adapters of the machine. So far: KestroArray controllers behind their native drivers.
#pragma once

#include <string>
#include <vector>

namespace Interface::SysMod::Discovery {

/// The handles of the array controllers.
std::vector<std::string> arrayControllers();

}  // namespace Interface::SysMod::Discovery
