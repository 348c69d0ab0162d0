#include "storage/system/adapter_entry.hpp"

#include "storage/common/debug_logger.hpp"
#include "storage/system/pci_devices.hpp"

namespace Interface::SysMod::Discovery {

namespace {

/// The vendor comes last in the drivers' entries, and first in a handle.
std::string swapIDBytes(std::string_view digits) {
  digits = digits.substr(0, 8);
  return digits.size() == 8 ? std::string(digits.substr(4)).append(digits.substr(0, 4)) : std::string(digits);
}

}  // namespace

std::string_view value_of(std::string_view text, std::string_view key) {
  const auto at = text.find(key);
  if (at == text.npos) return {};
  text.remove_prefix(at + key.size());
  return text.substr(0, text.find('\n'));
}

void identify(std::string_view text, Core::SysMod::PropertyTable& fields) {
  using Common::DebugLogger;
  using Core::SysMod::DeviceField;
  const std::string& board = fields[DeviceField::board_id] = swapIDBytes(value_of(text, "Board ID: 0x"));
  std::string& id = fields[DeviceField::pci_id] = swapIDBytes(value_of(text, "PCI ID: 0x"));
  if (!id.empty()) return;
  const auto device = pciDevice(board);
  if (!device) return;
  id = device->id;
  DebugLogger::Log(DebugLogger::adapters, "Found PCI ID --> %s\n", id.c_str());
}

}  // namespace Interface::SysMod::Discovery
