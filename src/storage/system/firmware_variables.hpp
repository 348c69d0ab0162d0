// The variables in which the machine's firmware keeps its settings. A BIOS is asked for them through the health driver;
// UEFI shows them among the system's entries.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "host/host.hpp"

namespace Interface::SysMod::System {

bool IsUEFISystemBIOS();

/// What became of a request to UEFI, in its own codes.
enum EfiStatus : std::uint64_t {
  EFI_SUCCESS = 0,
  EFI_INVALID_PARAMETER = 0x8000000000000002,
  EFI_NOT_FOUND = 0x800000000000000E,
  EFI_ACCESS_DENIED = 0x800000000000000F,
};

struct efi_var {
  std::string name;
  std::string vendor;  ///< its GUID, in small letters
  std::vector<std::uint8_t> data;
  std::uint32_t attributes = 7;  ///< 1: it outlives a reboot; 2 and 4: it is seen before the system runs, and after
};

/// Fills in data and attributes. Data that are longer than those in the variable so far are refused.
EfiStatus readEFIVar(efi_var& variable);
/// Only a variable that is there can be written.
EfiStatus writeEFIVar(const efi_var& variable);
EfiStatus deleteEFIVar(const efi_var& variable);

/// Whether the machine has a BIOS whose variables can be asked for.
bool IsLegacyEVSupported();

/// What a variable of the BIOS holds; none when it can't be read. UEFI has one that goes by such a name: ZRHRRAC.
std::optional<std::vector<std::uint8_t>> ReadLegacyEV(std::string_view name);

/// Gives such a variable another content in place of the one that was read. False: it doesn't hold that one, because it
/// was changed or read wrongly, and nothing is written; or the firmware didn't take the whole, and gets the old content
/// back.
bool WriteLegacyEV(std::string_view name, const std::vector<std::uint8_t>& before,
                   const std::vector<std::uint8_t>& content);

/// Gives a variable that is there this text as its content, or the bytes whose digits follow in it on "0x".
bool WriteEV(std::string_view name, std::string_view text);

}  // namespace Interface::SysMod::System
