// The adapters that are no RAID controllers, and the volumes that the host makes of what is behind them.
#pragma once

#include <string>
#include <vector>

namespace Interface::SysMod::Discovery {

/// SAS adapters first, then the NVMe drives' own. One that can't be opened is left out.
std::vector<std::string> hostBusAdapters();

/// ESXi tells of one for each NVMe adapter, and of none behind others.
std::vector<std::string> storageVolumes(const std::string& adapter);

}  // namespace Interface::SysMod::Discovery
