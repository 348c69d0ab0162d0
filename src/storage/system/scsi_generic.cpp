#include "storage/system/scsi_generic.hpp"

#include <algorithm>
#include <cerrno>

#include "base/driver_record.hpp"
#include "base/scsi_generic.hpp"
#include "storage/common/debug_logger.hpp"

namespace Core::SysMod {
namespace {

using Common::DebugLogger;
using Interface::SysMod::Command::EnTransferType;
using Interface::SysMod::Command::SCSIRequest;

/// In milliseconds.
std::uint32_t timeout_of(const SCSIRequest& request, std::chrono::milliseconds shortest) {
  constexpr std::int64_t usual = 30'000;
  const std::int64_t wanted = request.timeout == 0 ? usual : request.timeout * std::int64_t{1000} + 1;
  return static_cast<std::uint32_t>(std::clamp<std::int64_t>(wanted, shortest.count(), 0xFFFFFFFF));
}

/// When the transport has something to say, the command did not reach the device or its answer did not come back.
int verdict(int error, const char* transport_name, std::uint32_t transport_status, std::uint32_t driver_status) {
  if (error == 0 && transport_status == 0) return 0;
  DebugLogger::Log(DebugLogger::scsi, "IOCTL error: %d", error);
  DebugLogger::Log(DebugLogger::scsi, "SGIO %s_status: 0x%X", transport_name, transport_status);
  DebugLogger::Log(DebugLogger::scsi, "SGIO driver_status: 0x%X", driver_status);
  return error != 0 ? error : EIO;
}

int send_plain(OpenDeviceNode& node, std::uint32_t milliseconds, SCSIRequest& request) {
  using enum ScsiGeneric_Plain::Direction;
  const auto direction = request.transferType == EnTransferType::In      ? in
                         : request.transferType == EnTransferType::Out   ? out
                         : request.transferType == EnTransferType::InOut ? both
                                                                         : none;
  const auto sense = request.sense.first(std::min<std::size_t>(request.sense.size(), 0xFF));
  ScsiGeneric_Plain record{.interfaceId = 'S',
                           .direction = static_cast<std::uint32_t>(direction),
                           .cdbLength = static_cast<std::uint8_t>(request.cdb.size()),
                           .senseSize = static_cast<std::uint8_t>(sense.size()),
                           .dataLength = static_cast<std::uint32_t>(request.data.size()),
                           .timeout = milliseconds};
  const int error = SendIOCTL(node, scsi_generic_ioctl,
                              driver_record(record,
                                            {{offsetof(ScsiGeneric_Plain, data), request.data},
                                             {offsetof(ScsiGeneric_Plain, cdb), host::outgoing(request.cdb)},
                                             {offsetof(ScsiGeneric_Plain, sense), sense}},
                                            std::chrono::milliseconds(milliseconds)));
  request.scsiStatus = record.scsiStatus;
  return verdict(error, "host", record.hostStatus, record.driverStatus);
}

int send_to_block_layer(OpenDeviceNode& node, std::uint32_t milliseconds, SCSIRequest& request) {
  const bool both = request.transferType == EnTransferType::InOut;
  const auto data_if = [&](EnTransferType type) {
    return both || request.transferType == type ? request.data : host::Bytes{};
  };
  const host::Bytes in = data_if(EnTransferType::In), out = data_if(EnTransferType::Out);
  ScsiGeneric_Block record{.guard = 'Q',
                           .cdbLength = static_cast<std::uint32_t>(request.cdb.size()),
                           .senseSize = static_cast<std::uint32_t>(request.sense.size()),
                           .outLength = static_cast<std::uint32_t>(out.size()),
                           .inLength = static_cast<std::uint32_t>(in.size()),
                           .timeout = milliseconds};
  const int error = SendIOCTL(node, scsi_generic_ioctl,
                              driver_record(record,
                                            {{offsetof(ScsiGeneric_Block, cdb), host::outgoing(request.cdb)},
                                             {offsetof(ScsiGeneric_Block, sense), request.sense},
                                             {offsetof(ScsiGeneric_Block, outData), out},
                                             {offsetof(ScsiGeneric_Block, inData), in}},
                                            std::chrono::milliseconds(milliseconds)));
  request.scsiStatus = static_cast<std::uint8_t>(record.scsiStatus);
  return verdict(error, "transport", record.transportStatus, record.driverStatus);
}

}  // namespace

int send_by_scsi_generic(OpenDeviceNode& node, SCSIRequest& request, std::chrono::milliseconds shortest_timeout) {
  const std::uint32_t milliseconds = timeout_of(request, shortest_timeout);
  // The driver writes sense data in place and doesn't reliably say how much. What it leaves out reads as zero.
  std::ranges::fill(request.sense, std::uint8_t{0});
  const int error =
      node.block_scsi() ? send_to_block_layer(node, milliseconds, request) : send_plain(node, milliseconds, request);
  request.senseLength = error == 0 ? static_cast<std::uint32_t>(request.sense.size()) : 0;
  return error;
}

}  // namespace Core::SysMod
