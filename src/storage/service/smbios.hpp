// How the machine describes itself, by the table that its firmware leaves in memory (SMBIOS).
//
//   const Smbios machine = read_smbios();
//   for (const SmbiosStructure& system : machine.structures)
//     if (system.type == 1) system.text(0x05);  // the product's name
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace Core::SysMod {

struct SmbiosStructure {
  std::uint8_t type;
  std::vector<std::uint8_t> fields;  ///< from the type on: places are counted from there
  std::vector<std::string> texts;

  /// The text whose number stands at the place; empty when there is none.
  std::string_view text(std::size_t place) const;
};

struct Smbios {
  std::string version;
  std::vector<SmbiosStructure> structures;  ///< none where the machine has no such table
};

Smbios read_smbios();

}  // namespace Core::SysMod
