// Finds the array controllers of the machine: those behind drivers that list them under /proc/driver, behind the
// aacraid driver and behind the native ones.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "storage/system/device_handle.hpp"

namespace Interface::SysMod::Discovery {

/// Whether an adapter may be discovered. It's asked before a command is sent to the adapter, when its identifiers and
/// its driver are known.
using AdapterFilter = std::function<bool(const Core::SysMod::PropertyTable&)>;

/// The handles of the array controllers that the filter lets pass. One that can't be reached is left out.
std::vector<std::string> arrayControllers(const AdapterFilter& mayDiscover);

}  // namespace Interface::SysMod::Discovery
