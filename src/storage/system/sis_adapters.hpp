// Finds the older RAID controllers behind the aacraid driver.
#pragma once

#include <string>
#include <vector>

namespace Interface::SysMod::Discovery {

/// The handles of those that answer. The list of allowed controllers has no say here.
std::vector<std::string> sisAdapters();

}  // namespace Interface::SysMod::Discovery
