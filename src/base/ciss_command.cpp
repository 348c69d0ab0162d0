#include "base/ciss_command.hpp"

#include <algorithm>

using Interface::SysMod::Command::EnTransferType;
using Interface::SysMod::Command::SCSIRequest;

Ciss_Command Ciss_Command::of(const LunAddress& lun, const SCSIRequest& request) {
  constexpr std::array<std::uint8_t, 5> types = {0xA0, 0xA1, 0x60, 0x61, 0xE0};
  const auto type = static_cast<std::size_t>(request.transferType);
  Ciss_Command command{.lun = lun,
                       .cdbLength = static_cast<std::uint8_t>(std::min(request.cdb.size(), sizeof cdb)),
                       .type = type < types.size() ? types[type] : no_data,
                       .timeout = static_cast<std::uint16_t>(std::min<std::uint32_t>(request.timeout, 0xFFFF))};
  std::copy_n(request.cdb.begin(), command.cdbLength, command.cdb);
  return command;
}

void Ciss_Command::report(SCSIRequest& request) const {
  request.scsiStatus = scsiStatus;
  request.commandStatus = commandStatus;
  request.rest = static_cast<std::uint32_t>(std::min<std::size_t>(rest, request.data.size()));
  request.senseLength = static_cast<std::uint32_t>(std::min(request.sense.size(), sizeof sense));
  std::copy_n(sense, request.senseLength, request.sense.begin());
}
