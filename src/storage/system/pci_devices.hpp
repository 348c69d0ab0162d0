// What the system's list of PCI devices knows about the adapters of array controllers.
#pragma once

#include <optional>
#include <string>

namespace Interface::SysMod::Discovery {

/// In the words of a device handle.
struct PciDevice {
  std::string id, location;
};

/// The adapter with that board, which a handle names by eight digits. Where none is named, the first one.
std::optional<PciDevice> pciDevice(const std::string& board);

}  // namespace Interface::SysMod::Discovery
