/*
 * Exchanges CSMI records with a driver: a common header, then a body for the request, and for SSP
 * frames the data behind that. Everything goes through SendCSMICommand, which completes the header
 * and runs the ioctl; the driver's reply lands in the same bytes. A success there says only that
 * the ioctl worked, so the queries and the two frame commands go on to check the return code in
 * the header. The free functions build frames from requests and take the answers apart again,
 * without touching a node.
 */
#include "storage/system/csmi_command_handler.hpp"

#include <algorithm>
#include <cerrno>

#include "base/driver_record.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/system/command_logger.hpp"

namespace Core::SysMod {
namespace {

using Common::DebugLogger;
using Interface::SysMod::Command::EnTransferType;
using Interface::SysMod::Command::SCSIRequest;
using Interface::SysMod::Command::SMPRequest;

constexpr std::uint32_t driver_timeout = 60;  // seconds

template <MadeOfBytes Reply>
std::optional<Reply> ask(OpenDeviceNode& node, CsmiIoctl request, Ending* ending = nullptr) {
  // The reply is written into this record, so it has to be read from here after the call.
  Csmi_Record<Reply> record{};
  const int error = CSMICommandHandler::SendCSMICommand(node, request, driver_record(record).bytes);
  // Set before the early return, so the caller can learn why there is no reply.
  if (ending) *ending = ending_of(error, record.header);
  if (error != 0 || record.header.returnCode != 0) return std::nullopt;
  return record.body;
}

// Passes the driver's return code on as the error number. Callers come here only with a code other
// than 0, so the result can't be taken for success.
int failed(std::uint32_t code) {
  DebugLogger::Log(DebugLogger::csmi, "CSMIPT Failed. Code 0x%08X", code);
  return static_cast<int>(code);
}

}  // namespace

// The record must begin with a Csmi_Header and already hold its body. The result is the ioctl's
// error alone; the driver's own verdict stays in the header for the caller to read.
int CSMICommandHandler::SendCSMICommand(OpenDeviceNode& node, CsmiIoctl request, host::Bytes record) {
  const auto code = static_cast<std::uint32_t>(request);
  DebugLogger::Log(DebugLogger::csmi, "CSMI(Opcode: 0x%08X) BS:%zu", code, record.size());
  // Worked on as a copy, so that fields the caller has set, such as the direction, survive when it
  // is written back.
  auto header = record_at<Csmi_Header>(record);
  header.controller = static_cast<std::uint32_t>(node.deviceIndex());
  header.length = static_cast<std::uint32_t>(record.size());
  header.timeout = driver_timeout;
  std::ranges::copy(bytes_of(header), record.begin());
  const int error = SendIOCTL(node, code, {record, {}, std::chrono::seconds(header.timeout)});
  DebugLogger::Log(DebugLogger::csmi, "CSMI(Opcode: 0x%08X) Status: %s, ReturnCode: 0x%08X, LLError: 0x%08X", code,
                   error == 0 ? "OK" : "Failed", record_at<Csmi_Header>(record).returnCode.value(),
                   static_cast<unsigned>(error));
  return error;
}

std::optional<Csmi_ControllerConfiguration> CSMICommandHandler::SendHBAControllerConfigCommand(OpenDeviceNode& node,
                                                                                               Ending* ending) {
  return ask<Csmi_ControllerConfiguration>(node, CsmiIoctl::controller_configuration, ending);
}

std::optional<Csmi_DriverInfo> CSMICommandHandler::SendDriverInfoCommand(OpenDeviceNode& node) {
  return ask<Csmi_DriverInfo>(node, CsmiIoctl::driver_info);
}

std::optional<Csmi_ControllerStatus> CSMICommandHandler::SendControllerStatusCommand(OpenDeviceNode& node) {
  return ask<Csmi_ControllerStatus>(node, CsmiIoctl::controller_status);
}

int CSMICommandHandler::SendCSMISSPPassthruCommand(OpenDeviceNode& node, const CSMIAddress& address,
                                                   SCSIRequest& request) {
  BeginLogPTCSMICommand(address.phy, address.sasAddress, request);
  using Command = Csmi_Record<Csmi_SspFrame>;
  Command command{.body = ssp_frame(request)};
  command.body.phy = address.phy;
  command.body.port = Csmi_SspFrame::any_port;
  command.body.sasAddress = address.sasAddress;
  // For such a node the eight address bytes are used as a LUN address, too, and go into both
  // fields.
  const bool by_lun = node.protocol() == Protocol::CSMI_PQI;  // a controller, which knows its devices by LUN address
  if (by_lun) command.body.lun = address.sasAddress;
  // Must be settled before the record is turned into bytes. A two-way transfer has both flags set
  // here and leaves the next line with to_device only.
  command.header.direction = (command.body.flags & Csmi_SspFrame::to_device) != 0;
  if (command.header.direction) command.body.flags = Csmi_SspFrame::to_device;  // the driver takes one direction

  // Command and data share one buffer, which also has to be large enough for what the driver sends
  // back.
  std::vector<std::uint8_t> record = with_data(bytes_of(command), request);
  int error = SendCSMICommand(node, CsmiIoctl::ssp_pass_through, record);
  // The local command still holds what was sent; the driver's answer is only in the record.
  command = record_at<Command>(record);
  if (error == 0 && command.header.returnCode != 0) {
    // Copied here because take_answer, which would do it otherwise, is not reached on this path.
    request.scsiStatus = command.body.scsiStatus;
    error = failed(command.header.returnCode);
  } else if (error == 0) {
    const auto data = std::span(record).subspan(sizeof command);
    // The driver's count is limited to the room behind the command: with 512 bytes of room, a
    // count of 600 yields 512.
    error = take_answer(command.body, data.first(std::min<std::size_t>(command.body.dataBytes, data.size())), request);
  }
  request.lowLevelStatus = error;
  EndLogPTCSMICommand(error == 0, request);
  return error;
}

int CSMICommandHandler::SendCSMISMPPassthruCommand(OpenDeviceNode& node, SMPRequest& request) {
  Csmi_Record<Csmi_SmpFrame> record{.body = smp_frame(request)};
  // A failed ioctl or a return code other than 0 leaves the request as it was, since only
  // take_answer writes to it.
  if (const int error = SendCSMICommand(node, CsmiIoctl::smp_pass_through, driver_record(record).bytes)) return error;
  if (record.header.returnCode != 0) return failed(record.header.returnCode);
  return take_answer(record.body, request);
}

bool CSMICommandHandler::SendPauseBackgroundActivityCommand(OpenDeviceNode& node, const CSMIAddress& address,
                                                            bool pause) {
  Csmi_Record<Csmi_BackgroundActivity> record{.body = {.sasAddress = address.sasAddress}};
  return SendCSMICommand(node, pause ? CsmiIoctl::pause_background_activity : CsmiIoctl::resume_background_activity,
                         driver_record(record).bytes) == 0;
}

Ending ending_of(int error, const Csmi_Header& header) {
  constexpr std::uint32_t unknown_request = 2;
  // The ioctl's error comes first, because the header says something about the reply only if the
  // ioctl went through.
  if (error != 0) return ending_of(error);
  // A driver that doesn't know the request has still replied, so code 2 counts as answered,
  // although ask returns no body for it.
  return header.returnCode == 0 || header.returnCode == unknown_request ? Ending::answered : Ending::failed;
}

Csmi_SspFrame ssp_frame(const SCSIRequest& request) {
  // A longer command block is cut to the frame's field, and the copy below uses the length so
  // limited.
  Csmi_SspFrame frame{.cdbLength = static_cast<std::uint8_t>(std::min(request.cdb.size(), sizeof frame.cdb)),
                      .dataLength = static_cast<std::uint32_t>(request.data.size())};
  std::copy_n(request.cdb.begin(), frame.cdbLength, frame.cdb);
  switch (request.transferType) {
    case EnTransferType::In: frame.flags = Csmi_SspFrame::from_device; break;
    case EnTransferType::Out: frame.flags = Csmi_SspFrame::to_device; break;
    case EnTransferType::InOut: frame.flags = Csmi_SspFrame::from_device | Csmi_SspFrame::to_device; break;
    case EnTransferType::Message:
    case EnTransferType::None: frame.flags = Csmi_SspFrame::no_data; break;
  }
  return frame;
}

// The record grows by the size of the buffer either way: 512 bytes to write are appended, while
// for 512 bytes to read as many zeros make room.
std::vector<std::uint8_t> with_data(std::vector<std::uint8_t> record, const SCSIRequest& request) {
  if (request.transferType == EnTransferType::Out || request.transferType == EnTransferType::InOut)
    record.insert(record.end(), request.data.begin(), request.data.end());
  else
    record.resize(record.size() + request.data.size());
  return record;
}

int take_answer(const Csmi_SspFrame& frame, host::ConstBytes data, SCSIRequest& request) {
  DebugLogger::Log(DebugLogger::csmi, "BSSPStatus = 0x%02X", frame.sspStatus);
  // Values 0 to 2 go on to the data and the sense; from 3 on the command counts as failed and the
  // request stays untouched.
  constexpr std::uint8_t first_failure = 3;
  if (frame.connectionStatus != 0 || frame.sspStatus >= first_failure) return EIO;
  const std::size_t wanted = request.data.size();
  std::size_t moved = wanted;
  if (request.transferType == EnTransferType::In || request.transferType == EnTransferType::InOut) {
    // If 96 bytes were wanted and 36 came, 36 are copied, the rest becomes 60 and the status
    // fewer_bytes.
    moved = std::min(data.size(), wanted);
    // When nothing is read back, a count of 0 is taken as no information: moved stays at the full
    // size and the rest becomes 0.
    std::copy_n(data.begin(), moved, request.data.begin());
  } else if (frame.dataBytes != 0) {  // not every driver counts what goes out
    moved = std::min<std::size_t>(frame.dataBytes, wanted);
  }
  request.rest = static_cast<std::uint32_t>(wanted - moved);
  if (moved < wanted) request.commandStatus = SCSIRequest::fewer_bytes;
  request.scsiStatus = frame.scsiStatus;
  // Unless the frame says that it carries sense, the length becomes 0 and nothing is copied.
  // Otherwise the shortest of the request's buffer, the frame's field and the reported length
  // decides, so neither side is overrun.
  const std::size_t came = frame.dataPresent == Csmi_SspFrame::sense_present ? frame.responseLength.value() : 0;
  request.senseLength = static_cast<std::uint32_t>(std::min({request.sense.size(), sizeof frame.response, came}));
  std::copy_n(frame.response, request.senseLength, request.sense.begin());
  return 0;
}

Csmi_SmpFrame smp_frame(const SMPRequest& request) {
  constexpr std::uint32_t heading = 4;  // type, function and parameters count too
  Csmi_SmpFrame frame{.phy = request.phy,
                      .port = request.port,
                      .sasAddress = request.sasAddress,
                      .frameType = request.frameType,
                      .function = request.function,
                      .parameters = request.parameters};
  const std::size_t length = std::min(request.request.size(), sizeof frame.request);
  // Eight bytes of request give a length of 12. Bytes beyond the frame's field are dropped and not
  // counted.
  frame.requestLength = heading + static_cast<std::uint32_t>(length);
  std::copy_n(request.request.begin(), length, frame.request);
  return frame;
}

int take_answer(const Csmi_SmpFrame& frame, SMPRequest& request) {
  if (frame.connectionStatus != 0) return EIO;
  // Overwrites the type and function that smp_frame reads, so a request must have them set again
  // before it is sent a second time.
  request.frameType = frame.responseType;
  request.function = frame.responseFunction;
  request.returned = frame.returned;
  // Copies as much as both buffers hold, whatever length the device reported.
  std::copy_n(frame.response, std::min(request.response.size(), sizeof frame.response), request.response.begin());
  return 0;
}

}  // namespace Core::SysMod
