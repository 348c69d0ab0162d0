// A SCSI command as every driver of KestroArray controllers takes it, at the start of its own record.
#pragma once

#include <cstddef>

#include "base/bytes.hpp"
#include "base/requests.hpp"

/// The eight-byte address of a device behind a controller; the controller's own is all zero.
using LunAddress = std::array<std::uint8_t, 8>;

struct Ciss_Command {
  LunAddress lun;
  std::uint8_t cdbLength;
  std::uint8_t type;  ///< message in bits 2..0, attribute in bits 5..3, direction in bits 7..6: 1 out, 2 in, 3 both
  le16 timeout;       ///< seconds
  std::uint8_t cdb[16];
  std::uint8_t scsiStatus;
  std::uint8_t senseLength;
  le16 commandStatus;
  le32 rest;  ///< bytes of the data that didn't go over
  std::uint8_t unread[8];
  std::uint8_t sense[32];

  static constexpr std::uint8_t no_data = 0x20;

  static Ciss_Command of(const LunAddress& lun, const Interface::SysMod::Command::SCSIRequest& request);

  /// Hands back what driver and device said.
  void report(Interface::SysMod::Command::SCSIRequest& request) const;
};
static_assert(sizeof(Ciss_Command) == 76 && offsetof(Ciss_Command, timeout) == 10 &&
              offsetof(Ciss_Command, cdb) == 12 && offsetof(Ciss_Command, scsiStatus) == 28 &&
              offsetof(Ciss_Command, commandStatus) == 30 && offsetof(Ciss_Command, rest) == 32 &&
              offsetof(Ciss_Command, sense) == 44);
