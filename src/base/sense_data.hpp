// Sense data: how a SCSI device says why a command failed.
#pragma once

#include <array>
#include <cstdint>
#include <span>

/// Whether a device that ends a command with this status has no room for it at the moment, and did nothing with it.
constexpr bool is_busy_status(std::uint8_t status) { return status == 0x08 || status == 0x28; }

struct SenseData {
  /// Some keys.
  static constexpr std::uint8_t not_ready = 2, illegal_request = 5, unit_attention = 6;

  std::uint8_t key = 0;
  std::uint8_t asc = 0;
  std::uint8_t ascq = 0;
  std::array<std::uint8_t, 3> key_specific{};

  /// Whether the device plainly didn't do what it was told. One that isn't ready, or has news to tell first, may do it
  /// the next time.
  bool is_refusal() const { return key > not_ready && key != unit_attention; }

  /// Whether the device starts, and will be ready by itself. A SAS drive may have to wait until its adapter lets it
  /// spin up.
  bool is_becoming_ready() const { return key == not_ready && asc == 0x04 && (ascq == 0x01 || ascq == 0x11); }

  /// Reads the fixed and the descriptor format. What did not come, or comes in another format, reads as zero.
  static SenseData parse(std::span<const std::uint8_t> bytes);

  /// The fixed format, as most devices send it.
  std::array<std::uint8_t, 18> fixed() const;

  bool operator==(const SenseData&) const = default;
};
