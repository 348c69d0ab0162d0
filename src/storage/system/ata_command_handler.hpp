// ATA commands on their way to a drive. No driver takes them as they are: each travels in a SCSI ATA PASS-THROUGH(16)
// block, and the drive's registers come back as the sense data of a CHECK CONDITION.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "base/requests.hpp"

namespace Core::SysMod {

class ATACommandHandler {
 public:
  /// The block that carries the command and asks for the registers. None when the data isn't made of whole blocks of
  /// 512 bytes, or of more of them than the block can count (65535).
  static std::optional<std::array<std::uint8_t, 16>> ConvertToSCSIRequest(
      const Interface::SysMod::Command::ATARequest& request);

  /// Whether the sense data that came with a CHECK CONDITION says that the drive carried the command out.
  static bool CheckSenseData(std::span<const std::uint8_t> sense);

  /// The registers that came with it, in the order of ATARequest::returned. What did not come is zero.
  static std::array<std::uint8_t, 12> ReturnedRegisters(std::span<const std::uint8_t> sense);
};

}  // namespace Core::SysMod
