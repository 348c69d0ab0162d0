#include "storage/system/pci_devices.hpp"

#include <algorithm>
#include <cstdio>
#include <sstream>

#include "base/bytes.hpp"
#include "base/text.hpp"
#include "host/host.hpp"

namespace Interface::SysMod::Discovery {

std::map<std::uint32_t, std::uint32_t> pciDevicesByBoard() {
  constexpr std::string_view drivers[] = {"aacraid", "qnka", "qnvka", "qndka"};
  constexpr std::size_t board_offset = 0x2C, needed = 49;
  std::map<std::uint32_t, std::uint32_t> devices;
  std::istringstream list(host::machine().read_entry("/proc/bus/pci/devices").value_or(""));
  for (std::string line; std::getline(list, line);) {
    const bool served = std::ranges::any_of(drivers, [&](auto driver) { return line.find(driver) != line.npos; });
    unsigned domain, bus, function, device;
    if (!served || std::sscanf(line.c_str(), "%4x%2x\t%2x\t%8x", &domain, &bus, &function, &device) != 4) continue;
    char path[40];
    std::snprintf(path, sizeof path, "/proc/bus/pci/%02x/%02x.%x", bus, function >> 3, function & 7);
    const auto configuration = host::machine().read_entry(path, needed);
    if (!configuration) continue;
    const auto vendor = record_at<le16>(bytes_in(*configuration), board_offset);
    const auto board = record_at<le16>(bytes_in(*configuration), board_offset + sizeof vendor);
    devices.try_emplace(vendor * 0x10000u + board, device);
  }
  return devices;
}

}  // namespace Interface::SysMod::Discovery
