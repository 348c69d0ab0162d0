// What the machine's firmware tells of itself: a BIOS does, by variables that the health driver reads.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace Interface::SysMod::System {

/// Whether the variables can be asked for. On a machine with UEFI they can't.
bool IsLegacyEVSupported();

/// A variable's first 256 bytes, with zeros behind its end; none when it can't be read.
std::optional<std::vector<std::uint8_t>> ReadLegacyEV(std::string_view name);

}  // namespace Interface::SysMod::System

namespace Core::SysMod::BootUtils {

/// Whether the machine boots from the RAID controller with this place and board; none when it can't be told.
std::optional<bool> IsBootController(std::uint8_t slot, std::uint32_t subsystemId);

}  // namespace Core::SysMod::BootUtils
