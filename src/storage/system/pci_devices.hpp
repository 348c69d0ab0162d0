// What the system's list of PCI devices knows about the adapters of array controllers.
#pragma once

#include <cstdint>
#include <map>

namespace Interface::SysMod::Discovery {

/// By the identifiers of the board, those of the device: the vendor in the upper half.
std::map<std::uint32_t, std::uint32_t> pciDevicesByBoard();

}  // namespace Interface::SysMod::Discovery
