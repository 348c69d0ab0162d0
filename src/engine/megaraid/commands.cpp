// Sends the commands of controller.hpp, each in a frame for the controller's firmware. Nobody else makes frames.
#include <algorithm>
#include <cstring>

#include "base/driver_record.hpp"
#include "engine/megaraid/controller.hpp"

namespace megaraid {
namespace {

constexpr std::uint16_t longest = 180;  ///< seconds

constexpr std::uint16_t flags_of(Direction direction) {
  return static_cast<std::uint16_t>(static_cast<unsigned>(direction) << 3);
}

/// Sends the frame with the part that its kind needs and the buffers, and puts the driver's in its place.
template <MadeOfBytes Part>
Status exchange(const Controller& controller, Megaraid_Frame& frame, const Part& part,
                std::initializer_list<host::Bytes> buffers, host::Bytes sense = {}) {
  constexpr std::size_t list = offsetof(Megaraid_Frame, rest) + sizeof part;
  std::memcpy(frame.rest, &part, sizeof part);
  frame.status = Megaraid_Frame::unfinished;
  if (frame.timeout == 0) frame.timeout = longest;
  frame.senseLength = static_cast<std::uint8_t>(sense.size());
  Megaraid_Packet packet{.host = controller.host, .listOffset = list, .senseLength = frame.senseLength};
  std::vector<host::Attachment> attachments;
  if (!sense.empty()) {
    packet.senseOffset = offsetof(Megaraid_Frame, rest);
    attachments.push_back({megaraid_rest, sense});
  }
  for (const host::Bytes buffer : buffers) {
    if (buffer.empty()) continue;
    const Megaraid_FrameBuffer entry{.length = static_cast<std::uint32_t>(buffer.size())};
    const std::size_t in_rest = sizeof part + frame.buffers * sizeof entry;
    std::memcpy(&frame.rest[in_rest], &entry, sizeof entry);
    packet.list[frame.buffers].length = buffer.size();
    attachments.insert(attachments.end(),
                       {{megaraid_rest + in_rest, buffer}, {megaraid_buffer(frame.buffers), buffer}});
    ++frame.buffers;
  }
  packet.buffers = frame.buffers;
  packet.frame = frame;
  const std::chrono::seconds time_limit(frame.timeout);
  const Status status = controller.road->send(packet, driver_record(packet, std::move(attachments), time_limit));
  frame = packet.frame;
  return status;
}

/// What didn't come reads as zero.
void keep(std::size_t received, host::Bytes data) {
  if (received < data.size()) std::ranges::fill(data.subspan(received), 0);
}

/// Returns the firmware's word alone. An answer of fewer than `least` bytes is none.
Status exchange(const Controller& controller, NvmeCommand& command, std::size_t least = 0) {
  if (!controller.road->takes_nvme_commands()) return not_supported;
  constexpr std::size_t submission = 64, completion = 16;
  Megaraid_NvmeCommand capsule{
      .version = 1, .commandLength = submission, .completionLength = completion, .replyLength = sizeof capsule.reply};
  const host::Bytes record(reinterpret_cast<std::uint8_t*>(&command.record), submission + completion);
  std::ranges::copy(record.first(submission), capsule.command);
  constexpr std::uint32_t as_the_firmware_wants_it = 50;
  Megaraid_Frame frame{.kind = Megaraid_Frame::nvme,
                       .drive = command.drive,
                       .flags = flags_of(command.direction),
                       .timeout = command.timeout,
                       .dataLength = as_the_firmware_wants_it};
  const Megaraid_NvmePart part{.dataLength = static_cast<std::uint32_t>(command.data.size())};
  const Status status =
      exchange(controller, frame, part, {{reinterpret_cast<std::uint8_t*>(&capsule), sizeof capsule}, command.data});
  std::copy_n(capsule.completion, completion, record.begin() + submission);
  if (command.direction != Direction::from_device) return status;
  const std::size_t received = status == done ? record_at<Megaraid_NvmePart>(frame.rest).dataLength.value() : 0;
  keep(received, command.data);
  return status == done && received < least ? unfinished : status;
}

template <MadeOfBytes List>
std::size_t least_list(host::ConstBytes reply) {
  return offsetof(List, entries) + megaraid_entries(record_at<List>(reply)).size_bytes();
}

/// An answer that ends before is none: a drive would pass for a good one, or be missed.
std::size_t least_reply(MegaraidCommand question, host::ConstBytes reply) {
  switch (question) {
    case MegaraidCommand::drive_info: return offsetof(Megaraid_DriveInfo, state) + sizeof Megaraid_DriveInfo::state;
    case MegaraidCommand::drive_list: return least_list<Megaraid_DriveList>(reply);
    case MegaraidCommand::logical_drive_list: return least_list<Megaraid_LogicalDriveList>(reply);
    case MegaraidCommand::logical_drive_info:
      return offsetof(Megaraid_LogicalDriveInfo, state) + sizeof Megaraid_LogicalDriveInfo::state;
    default: return 0;
  }
}

}  // namespace

Status send(const Controller& controller, Megaraid_DirectPart command, Direction direction, host::Bytes data) {
  Megaraid_Frame frame{.kind = Megaraid_Frame::direct,
                       .flags = flags_of(direction),
                       .dataLength = static_cast<std::uint32_t>(data.size())};
  if (controller.has_many_logical_drives)
    for (const auto& [opcode, byte] : megaraid_many_drives)
      if (command.opcode == opcode)
        reinterpret_cast<std::uint8_t*>(&command)[offsetof(Megaraid_DirectPart, word) + byte] = 1;
  const Status status = exchange(controller, frame, command, {data});
  if (direction == Direction::from_device) keep(frame.dataLength, data);
  const bool is_whole = frame.dataLength >= least_reply(static_cast<MegaraidCommand>(command.opcode.value()), data);
  return status == done && !is_whole ? unfinished : status;
}

Status send(const Controller& controller, MegaraidCommand command, std::uint32_t word, Direction direction,
            host::Bytes data) {
  return send(controller, {.opcode = static_cast<std::uint32_t>(command), .word = word}, direction, data);
}

Status send(const Controller& controller, ScsiCommand& command) {
  Megaraid_ScsiPart part{};
  if (command.drive > ScsiCommand::last_drive || command.cdb.size() > sizeof part.cdb) return refused;
  Megaraid_Frame frame{.kind = command.to_logical_drive ? Megaraid_Frame::logical_scsi : Megaraid_Frame::scsi,
                       .drive = command.drive,
                       .cdbLength = static_cast<std::uint8_t>(command.cdb.size()),
                       .flags = flags_of(command.direction),
                       .timeout = command.timeout,
                       .dataLength = static_cast<std::uint32_t>(command.data.size())};
  std::ranges::copy(command.cdb, part.cdb);
  const Status status = exchange(controller, frame, part, {command.data}, command.sense);
  command.status = frame.scsiStatus;
  if (command.direction == Direction::from_device && frame.dataLength != 0) keep(frame.dataLength, command.data);
  return status == done && command.status != 0 ? unfinished : status;
}

Status send(const Controller& controller, NvmeCommand& command) {
  const Status status = exchange(controller, command);
  return status == done && command.record.commandStatus() != 0 ? unfinished : status;
}

Status identify(const Controller& controller, std::uint16_t drive, NvmeControllerData& data) {
  data = {};
  NvmeCommand command{.drive = drive,
                      .record = {.opcode = 0x06, .dword10 = 1},
                      .direction = Direction::from_device,
                      .data = {reinterpret_cast<std::uint8_t*>(&data), sizeof data},
                      .timeout = 10};
  constexpr std::size_t least = offsetof(NvmeControllerData, firmwareUpdates) + sizeof data.firmwareUpdates;
  return exchange(controller, command, least);
}

}  // namespace megaraid
