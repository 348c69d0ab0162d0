/*
 * Packs a SCSI command into the record that the legacy driver takes and hands it over by ioctl, or
 * passes it to the generic SCSI path when the node is a block-SCSI one. Commands for the legacy
 * driver get one of two record shapes, chosen by the length of their data, while messages build
 * their record themselves. Both ways end in send, which has the record report back to the request
 * only when the ioctl succeeded.
 */
#include "storage/system/ciss_pass_through.hpp"

#include <algorithm>
#include <cerrno>

#include "base/driver_record.hpp"
#include "base/legacy_raid_driver.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/system/command_logger.hpp"
#include "storage/system/scsi_generic.hpp"

namespace Core::SysMod {
namespace {

using Common::DebugLogger;
using Interface::SysMod::Command::EnTransferType;
using Interface::SysMod::Command::SCSIRequest;

constexpr std::uint32_t shortest_timeout = 30, longest_timeout = 600;  // seconds
// The ordinary record counts its data in 16 bits, so 65536 bytes would wrap to 0 there.
constexpr std::size_t longest_ordinary_transfer = 0xFFFF;

/// Whole kilobytes, so many that the driver's 32 chunks are enough.
std::uint32_t chunk_size(std::size_t length) { return static_cast<std::uint32_t>((length / 31 + 1023) / 1024 * 1024); }

template <class PassThrough>
int send(OpenDeviceNode& node, LegacyIoctl request_number, PassThrough record, SCSIRequest& request) {
  // The ioctl gets the same timeout as the command inside the record, already clamped by
  // command_of.
  const int error = SendIOCTL(node, static_cast<unsigned long>(request_number),
                              driver_record(record, {{offsetof(PassThrough, dataAddress), request.data}},
                                            std::chrono::seconds(record.command.timeout)));
  if (error == 0) record.command.report(request);
  return error;
}

constexpr std::uint8_t message = 1;  ///< in the type of a command

Ciss_Command command_of(const LunAddress& lun, const SCSIRequest& request) {
  Ciss_Command command = Ciss_Command::of(lun, request);
  // A timeout of 0 becomes 30 and one of 1000 becomes 600, which also fits the 16-bit field.
  command.timeout = static_cast<std::uint16_t>(std::clamp(request.timeout, shortest_timeout, longest_timeout));
  return command;
}

int send_to_legacy_driver(OpenDeviceNode& node, const LunAddress& lun, SCSIRequest& request) {
  Ciss_Command command = command_of(lun, request);
  if (command.type & message) command.type = Ciss_Command::no_data;  // this driver takes messages another way

  const std::size_t length = request.data.size();
  // 65535 bytes still take the ordinary record. 65536 take the large one: 65536 / 31 is 2114,
  // rounded up to a chunk of 3072, which makes 22 chunks.
  if (length <= longest_ordinary_transfer)
    return send(node, LegacyIoctl::pass_through,
                Legacy_PassThrough{.command = command, .dataLength = static_cast<std::uint16_t>(length)}, request);
  return send(
      node, LegacyIoctl::large_pass_through,
      Legacy_LargePassThrough{
          .command = command, .chunkSize = chunk_size(length), .dataLength = static_cast<std::uint32_t>(length)},
      request);
}

}  // namespace

int SendCISSPassthruCommand(OpenDeviceNode& node, const LunAddress& lun, SCSIRequest& request) {
  BeginLogPTSCSICommand(request);
  const int error = node.block_scsi() ? send_by_scsi_generic(node, request, std::chrono::seconds(shortest_timeout))
                                      : send_to_legacy_driver(node, lun, request);
  const bool is_answered = request.transferType == EnTransferType::In || request.transferType == EnTransferType::InOut;
  if (error == 0 && is_answered && !request.hasSecret) DebugLogger::LogDataBuffer(DebugLogger::csmi, request.data);
  request.lowLevelStatus = error;
  EndLogPTSCSICommand(error == 0, request);
  return error;
}

int SendCISSPassthruMessage(OpenDeviceNode& node, const LunAddress& lun, SCSIRequest& request) {
  if (node.block_scsi()) return EPROTONOSUPPORT;
  // The record goes out with one byte of data. The buffer is local, so the request has to let go
  // of it before the return.
  std::uint8_t unread = 0;
  request.data = {&unread, 1};
  Legacy_PassThrough record{.command = command_of(lun, request), .dataLength = 1};
  record.command.type |= message;
  const int error = send(node, LegacyIoctl::pass_through, record, request);
  request.data = {};
  return error;
}

}  // namespace Core::SysMod
