#include "storage/service/boot_order.hpp"

#include <algorithm>

#include "base/attribute_names.hpp"
#include "base/health_driver.hpp"
#include "base/text.hpp"
#include "host/host.hpp"
#include "storage/core/publisher.hpp"
#include "storage/system/firmware_variables.hpp"

namespace Core::SysMod {

namespace {

struct IPL_TABLE_ENTRY {
  le16 type;
  std::uint8_t unread1[6];
  le16 description;  ///< where it stands in the ROM
  std::uint8_t unread2[6];
};
static_assert(sizeof(IPL_TABLE_ENTRY) == 16);

constexpr Core::Code types[] = {
    {0x00, names::ATTR_VALUE_BOOT_DEVICE_ORDER_RESERVED},
    {0x01, names::ATTR_VALUE_BOOT_DEVICE_ORDER_FLOPPY},
    {0x02, names::ATTR_VALUE_BOOT_DEVICE_ORDER_HD},
    {0x03, names::ATTR_VALUE_BOOT_DEVICE_ORDER_CDROM},
    {0x04, names::ATTR_VALUE_BOOT_DEVICE_ORDER_PCMCIA},
    {0x05, names::ATTR_VALUE_BOOT_DEVICE_ORDER_USB},
    {0x06, names::ATTR_VALUE_BOOT_DEVICE_ORDER_PXE},
    {0x80, names::ATTR_VALUE_BOOT_DEVICE_ORDER_PXE},
    {0x10, names::ATTR_VALUE_BOOT_DEVICE_ORDER_ZRKCONTROLLER},
};

using Variable = std::vector<std::uint8_t>;

Variable read_order() { return Interface::SysMod::System::ReadLegacyEV(boot_order).value_or(Variable()); }

/// The places of the devices in the table, and others, at which there is none. What stands behind them doesn't count.
Variable places_in(Variable order) {
  constexpr std::size_t longest = 16;
  order.resize(std::min(order.size(), longest));
  return order;
}

}  // namespace

std::vector<BootDevice> readIPLTable() {
  constexpr std::uint64_t rom_address = 0xF0000;
  constexpr std::string_view signature = "$IPL";
  constexpr std::size_t most_devices = 16;
  const std::string rom = host::machine().read_memory(rom_address, 0x10000).value_or("");
  std::vector<BootDevice> table;
  const std::size_t found = rom.find(signature);
  if (found == rom.npos) return table;
  for (std::size_t at = found + signature.size();
       at + sizeof(IPL_TABLE_ENTRY) <= rom.size() && table.size() < most_devices; at += sizeof(IPL_TABLE_ENTRY)) {
    const auto entry = record_at<IPL_TABLE_ENTRY>(bytes_in(rom), at);
    if (entry.type == 0) break;
    const std::string_view name =
        Core::meaning_of(entry.type & 0xFF, types, names::ATTR_VALUE_BOOT_DEVICE_ORDER_UNKNOWN_DEVICE);
    table.push_back({entry.type, name, rom.c_str() + entry.description});
  }
  return table;
}

namespace BootOrder {

std::vector<std::string_view> GetOrder() {
  const auto table = readIPLTable();
  std::vector<std::string_view> names;
  for (const std::uint8_t place : places_in(read_order()))
    if (place < table.size()) names.push_back(table[place].name);
  return names;
}

bool SetFirstBootDevice(std::string_view name) {
  const auto table = readIPLTable();
  const Variable before = read_order();
  Variable order = places_in(before);
  const auto wanted = std::ranges::find_if(
      order, [&](std::uint8_t place) { return place < table.size() && table[place].name == name; });
  if (wanted == order.end()) return false;
  std::rotate(order.begin(), wanted, wanted + 1);
  return Interface::SysMod::System::WriteLegacyEV(boot_order, before, order);
}

}  // namespace BootOrder

}  // namespace Core::SysMod
