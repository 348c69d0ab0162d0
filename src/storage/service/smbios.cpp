#include "storage/service/smbios.hpp"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "base/text.hpp"
#include "host/host.hpp"
#include "storage/system/adapter_entry.hpp"

namespace Core::SysMod {

namespace {

constexpr std::size_t most_bytes = 1 << 20;  // many times what a machine needs

/// What says where the table is: the form of a 64-bit address, and the older one.
struct EntryPoint64 {
  char anchor[5];
  std::uint8_t unread1[2];
  std::uint8_t major, minor;
  std::uint8_t unread2[3];
  le32 length;  ///< the table has no more
  le64 address;
};
struct EntryPoint32 {
  char anchor[4];
  std::uint8_t unread1[2];
  std::uint8_t major, minor;
  std::uint8_t unread2[14];
  le16 length;
  le32 address;
};
static_assert(offsetof(EntryPoint64, length) == 0x0C && offsetof(EntryPoint64, address) == 0x10 &&
              offsetof(EntryPoint32, length) == 0x16 && offsetof(EntryPoint32, address) == 0x18);

struct Table {
  std::string version, bytes;
};

template <class EntryPoint>
std::string version_of(const EntryPoint& entry) {
  return std::to_string(entry.major) + '.' + std::to_string(entry.minor);
}

/// The table of an entry point of the given form. None where there is no such entry point, or it leads nowhere.
template <class EntryPoint>
std::optional<Table> table_of(std::string_view place, std::string_view anchor) {
  if (!place.starts_with(anchor)) return std::nullopt;
  const auto entry = record_at<EntryPoint>(bytes_in(place));
  auto bytes = host::machine().read_memory(entry.address, std::min<std::size_t>(entry.length, most_bytes));
  if (!bytes) return std::nullopt;
  return Table{version_of(entry), std::move(*bytes)};
}

std::optional<Table> table_at(std::string_view address) {
  if (address.empty()) return std::nullopt;
  const auto place = host::machine().read_memory(std::strtoull(std::string(address).c_str(), nullptr, 0), 32);
  if (!place) return std::nullopt;
  if (auto table = table_of<EntryPoint64>(*place, "_SM3_")) return table;
  return table_of<EntryPoint32>(*place, "_SM_");
}

/// ESXi shows a block of memory in which the table stands with its entry point.
std::optional<Table> table_in(std::string_view block) {
  constexpr std::size_t paragraph = 16;
  for (std::size_t at = 0; at < block.size(); at += paragraph)
    if (auto table = table_of<EntryPoint64>(block.substr(at), "_SM3_")) return table;
  for (std::size_t at = 0; at < block.size(); at += paragraph)
    if (block.substr(at).starts_with("_SM_")) {
      const auto entry = record_at<EntryPoint32>(bytes_in(block), at);
      return Table{version_of(entry), std::string(block.substr(0, entry.length))};  // there it comes first
    }
  return std::nullopt;
}

std::optional<Table> find_table() {
  host::Host& machine = host::machine();
  for (const char* const path : {"/sys/firmware/efi/systab", "/proc/efi/systab"})
    if (const auto places = machine.read_entry(path)) {
      using Interface::SysMod::Discovery::value_of;
      const std::string_view address = value_of(*places, "SMBIOS3=");
      return table_at(address.empty() ? value_of(*places, "SMBIOS=") : address);
    }
  return table_in(machine.read_entry("/dev/char/mem/smbios", 0x10000).value_or(""));
}

/// The table comes from outside: a structure that goes on behind the table's end is the last.
std::vector<SmbiosStructure> structures_in(std::string_view table) {
  constexpr std::size_t shortest = 4;
  constexpr std::uint8_t end_of_table = 127;
  std::vector<SmbiosStructure> structures;
  while (table.size() >= shortest) {
    const std::size_t length = static_cast<std::uint8_t>(table[1]);
    if (length < shortest || length > table.size()) break;
    SmbiosStructure& structure = structures.emplace_back(static_cast<std::uint8_t>(table[0]));
    structure.fields.assign(table.begin(), table.begin() + static_cast<std::ptrdiff_t>(length));
    if (structure.type == end_of_table) break;
    table.remove_prefix(length);
    do {  // an empty text ends them, and stands for them where there are none
      const std::string_view text = table.substr(0, table.find('\0'));
      if (!text.empty()) structure.texts.emplace_back(text);
      table.remove_prefix(std::min(text.size() + 1, table.size()));
    } while (!table.empty() && table.front() != '\0');
    table.remove_prefix(std::min<std::size_t>(1, table.size()));
  }
  return structures;
}

}  // namespace

std::string_view SmbiosStructure::text(std::size_t place) const {
  const std::size_t number = place < fields.size() ? fields[place] : 0;
  return number == 0 || number > texts.size() ? std::string_view() : texts[number - 1];
}

Smbios read_smbios() {
  const auto table = find_table();
  return table ? Smbios{table->version, structures_in(table->bytes)} : Smbios();
}

}  // namespace Core::SysMod
