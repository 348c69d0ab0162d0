/*
 * Builds SMBIOS structures as byte strings, joins them into a table and puts an entry point behind
 * it.
 */
#include "simulator/smbios.hpp"

namespace simulator {

// The length byte counts the 4 bytes of the header and the fields but not the texts, so 13 fields
// give 17. A further zero ends the list of texts; without texts, two zeros stand there.
std::string smbios_structure(std::uint8_t type, const Bytes& fields, std::initializer_list<std::string_view> texts) {
  std::string structure{static_cast<char>(type), static_cast<char>(4 + fields.size()), 0, 0};
  structure.append(fields.begin(), fields.end());
  for (const std::string_view text : texts) structure.append(text) += '\0';
  return structure.append(texts.size() == 0 ? 2 : 1, '\0');
}

std::string smbios_table(unsigned slots) {
  std::string table = smbios_structure(0, {1, 2, 0, 0, 3}, {"Simulated BIOS", "1.20", "12/24/2025"}) +
                      smbios_structure(1, {1, 2, 0, 3}, {"Simulator", "Server 2", "SN-0001"});
  for (int i = 0; i < 2; ++i) table += smbios_structure(4, {}, {});
  for (unsigned slot = 1; slot <= slots; ++slot) {
    constexpr std::uint8_t pci_express = 0xA5, eight_lanes = 0x0B, in_use = 4, full_length = 4;
    const auto number = static_cast<std::uint8_t>(slot);
    table += smbios_structure(9, {1, pci_express, eight_lanes, in_use, full_length, number, 0, 0, 0, 0, 0, number, 0},
                              {"PCIe Slot " + std::to_string(slot)});
  }
  return table + smbios_structure(127, {}, {});
}

std::string smbios_block(std::string table) {
  constexpr std::size_t paragraph = 16;
  // The length is taken before the padding, and stands at offset 0x16 of the entry point. The
  // padding lets the entry point begin at a multiple of 16: a table of 100 bytes is filled up to
  // 112.
  const auto length = static_cast<std::uint16_t>(table.size());
  std::string entry_point{"_SM_\0\x1F\x02\x07", 8};
  entry_point.resize(0x16);
  for (const std::uint8_t byte : bytes_of(le16(length))) entry_point += static_cast<char>(byte);
  entry_point.resize(0x1F);
  table.resize((table.size() + paragraph - 1) / paragraph * paragraph);
  return table + entry_point;
}

}  // namespace simulator
