#include "storage/system/pci_devices.hpp"

#include <algorithm>
#include <cstdio>
#include <sstream>

#include "base/bytes.hpp"
#include "base/text.hpp"
#include "host/host.hpp"
#include "storage/common/conversion.hpp"
#include "storage/common/debug_logger.hpp"

namespace Interface::SysMod::Discovery {

namespace {

/// How the device begins to describe itself.
struct Configuration {
  std::uint8_t unread[0x2C];
  le16 subsystemVendor;
  le16 subsystemDevice;
};

}  // namespace

std::optional<PciDevice> pciDevice(const std::string& board) {
  using Common::DebugLogger;
  constexpr std::string_view drivers[] = {"aacraid", "qnka", "qnvka", "qndka"};
  constexpr std::size_t needed = 49;
  const auto wanted = number_in<std::uint32_t>(board, 16);
  std::istringstream list(host::machine().read_entry("/proc/bus/pci/devices").value_or(""));
  for (std::string line; std::getline(list, line);) {
    const bool served = std::ranges::any_of(drivers, [&](auto driver) { return line.find(driver) != line.npos; });
    unsigned domain, bus, place, id;
    if (!served || std::sscanf(line.c_str(), "%4x%2x\t%2x\t%8x", &domain, &bus, &place, &id) != 4) continue;
    const unsigned device = place >> 3, function = place & 7;
    char text[40];
    std::snprintf(text, sizeof text, "/proc/bus/pci/%02x/%02x.%x", bus, device, function);
    const auto content = host::machine().read_entry(text, needed);
    if (!content) continue;
    const auto configuration = record_at<Configuration>(bytes_in(*content));
    const std::uint32_t found = configuration.subsystemVendor * 0x10000u + configuration.subsystemDevice;
    if (!board.empty() && wanted != found) continue;
    std::snprintf(text, sizeof text, "0000%02X%02X%02X", bus, device, function);
    return PciDevice{Conversion::hexToString(id), text};
  }
  DebugLogger::Log(DebugLogger::adapters,
                   "Error: PCI Device ID was not found in /proc for %s. The device won't be enumerated", board.c_str());
  return std::nullopt;
}

}  // namespace Interface::SysMod::Discovery
