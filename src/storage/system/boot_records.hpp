// The RAID controllers as the machine's BIOS lists them: it boots from the first. Without the list nothing is known and
// nothing is written.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

namespace Core::SysMod::BootUtils {

/// Whether the machine boots from the RAID controller with this place and board; none when it can't be told.
std::optional<bool> IsBootController(std::uint8_t slot, std::uint32_t subsystemId);

/// The board of the controller that the machine boots from; none when it can't be told.
std::optional<std::uint32_t> GetBootControlerPciID();

/// The controller's place in the list; none when it isn't there.
std::optional<std::size_t> GetIndexInBootRecord(std::uint8_t slot, std::uint32_t subsystemId);

/// Has the machine boot from a controller of the list. The others keep their order behind it.
bool SetBootController(std::uint8_t slot, std::uint32_t subsystemId);

/// Adds a controller to the end of the list, with two bytes that only the BIOS knows. Returns its place; none when
/// there is no room or the list couldn't be written.
std::optional<std::size_t> AddControllerToBootRecords(std::uint32_t subsystemId, std::uint8_t slot, std::uint8_t first,
                                                      std::uint8_t second);

/// Empties the last record. Its place stays.
bool DeleteLastRecord();

}  // namespace Core::SysMod::BootUtils
