#include "storage/system/sis_pass_through.hpp"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/driver_record.hpp"
#include "base/sis_driver.hpp"
#include "storage/common/debug_logger.hpp"

namespace Core::SysMod {
namespace {

using Common::DebugLogger;
using Interface::SysMod::Command::EnTransferType;
using Interface::SysMod::Command::SCSIRequest;

std::uint32_t direction(EnTransferType type) {
  switch (type) {
    case EnTransferType::In: return Sis_Srb::from_device;
    case EnTransferType::Out: return Sis_Srb::to_device;
    case EnTransferType::InOut: return Sis_Srb::from_device | Sis_Srb::to_device;
    default: return 0;
  }
}

template <class Srb>
int send(OpenDeviceNode& node, Srb& srb, std::vector<host::Attachment> data, const SCSIRequest& request) {
  srb.request.size = offsetof(Srb, reply);
  // The driver isn't told how long the command may take. Whoever watches this thread is.
  const int error = SendIOCTL(node, static_cast<unsigned long>(SisIoctl::raw_srb),
                              driver_record(srb, std::move(data), std::chrono::seconds(request.timeout)));
  if (error == ENOTTY)
    DebugLogger::Log(DebugLogger::scsi, "ioctl FSACTL_SEND_RAW_SRB not implemented by driver");
  else if (error != 0)
    DebugLogger::Log(DebugLogger::scsi, "Failed ioctl:FSACTL_SEND_RAW_SRB, errno=%d:%s\n", error, strerror(error));
  return error;
}

int take_answer(const Sis_SrbReply& reply, SCSIRequest& request) {
  request.scsiStatus = static_cast<std::uint8_t>(reply.scsiStatus);
  const auto status = static_cast<std::uint8_t>(reply.srbStatus);
  DebugLogger::Log(DebugLogger::scsi, "SRB Reply Status: %d\n", static_cast<int>(reply.replyStatus.value()));
  DebugLogger::Log(DebugLogger::scsi, "SCSI Status: %d, SRB Status: %d\n", request.scsiStatus, status);
  const std::size_t came = reply.senseLength;
  request.senseLength = static_cast<std::uint32_t>(std::min({request.sense.size(), sizeof reply.sense, came}));
  std::copy_n(reply.sense, request.senseLength, request.sense.begin());
  // A device that refused the command says so itself. Where it says nothing, the command may not have reached it.
  const std::uint8_t outcome = status & Sis_SrbReply::status_bits;
  constexpr std::uint8_t other_length = 0x12;
  if (outcome == other_length) {
    const std::size_t wanted = request.data.size(), moved = reply.dataLength;
    request.commandStatus = SCSIRequest::fewer_bytes;
    request.rest = static_cast<std::uint32_t>(wanted - std::min(wanted, moved));
  }
  const bool failed = outcome >= Sis_SrbReply::first_failure && outcome <= Sis_SrbReply::last_failure;
  return failed && request.scsiStatus == 0 ? EIO : 0;
}

}  // namespace

int SendARCSCSIPassthrough(OpenDeviceNode& node, const ScsiAddress& address, SCSIRequest& request) {
  Sis_Srb srb{.bus = address.bus,
              .target = address.target,
              .lun = address.lun,
              .flags = direction(request.transferType),
              .cdbLength = static_cast<std::uint32_t>(request.cdb.size())};
  if (request.cdb.size() > sizeof srb.cdb) return EINVAL;
  std::ranges::copy(request.cdb, srb.cdb);

  if (request.transferType == EnTransferType::None) {
    Sis_SrbWithoutData record{.request = srb, .reply = {}};
    const int error = send(node, record, {}, request);
    return error != 0 ? error : take_answer(record.reply, request);
  }
  if (request.data.empty()) return EINVAL;
  srb.segmentCount = 1;
  Sis_SrbWithData record{
      .request = srb, .segment = {.length = static_cast<std::uint32_t>(request.data.size())}, .reply = {}};
  const int error = send(node, record, {{offsetof(Sis_SrbWithData, segment), request.data}}, request);
  return error != 0 ? error : take_answer(record.reply, request);
}

}  // namespace Core::SysMod
