/*
 * Simulates a MegaRAID controller that answers its own management commands and forwards the rest
 * to the attached drives. carry_out takes a frame from the driver, sorts it by kind and writes the
 * outcome back into the frame and its buffers. Direct frames end in execute; SCSI frames go
 * through pass, which lets firmware through only after execute has accepted a download plan. For
 * NVMe drives, pass hands SCSI commands to a translation that needs the drives to be taken offline
 * first.
 */
#include "simulator/megaraid_controller.hpp"

#include <algorithm>

#include "base/nvme_data.hpp"
#include "base/nvme_driver.hpp"
#include "base/text.hpp"
#include "simulator/scsi_device.hpp"

namespace simulator {
namespace {

// The drives are numbered from 10 in the order in which they were attached, so number 12 is
// attached_[2].
constexpr std::uint16_t enclosure = 252, first_drive = 10;

// What the firmware says.
constexpr std::uint8_t unknown_command = 1, wrong_parameter = 3, no_such_drive = 12, wrong_state = 0x32,
                       drive_refused = 0x2D;

Answer refusal(std::uint8_t word) { return {.status = word}; }

bool is_nvme(const Device& drive) { return drive.declaration().kind() == "nvme-drive"; }

template <MadeOfBytes T>
T tell(Device& drive, std::uint32_t about, std::uint32_t namespace_id) {
  // Opcode 0x06 is the NVMe Identify command, and dword10 selects which structure it returns. The
  // drive is asked directly, so this query doesn't show up in the traffic.
  const Bytes block = bytes_of(Nvme_PassThrough{.opcode = 0x06, .namespaceId = namespace_id, .dword10 = about});
  return record_at<T>(drive.execute({.block = block, .wanted = sizeof(T)}).data);
}

bool carries_firmware(std::span<const std::uint8_t> block) {
  // The first pair is WRITE BUFFER with mode 7, the second ATA PASS-THROUGH(12) with DOWNLOAD
  // MICROCODE in its command byte.
  return (block[0] == 0x3B && block[1] == 0x07) || (block[0] == 0xA1 && block[9] == 0x92);
}

}  // namespace

MegaraidController::MegaraidController(Declaration& declaration, std::uint8_t slot)
    : Adapter(declaration),
      model_(declaration.get("model", "MegaRAID 8i")),
      serial_(declaration.serial()),
      slot_(slot) {}

void MegaraidController::attach(Device& device) {
  // Keeping the count within the drive list leaves room for the enclosure's entry too, and lets
  // list() count with an 8-bit index.
  if (attached_.size() == std::size(Megaraid_DriveList{}.entries) - first_drive)
    throw std::invalid_argument("a MegaRAID controller has 246 drives at most");
  Adapter::attach(device);
  device.greet_controller();
}

Device* MegaraidController::drive(std::uint16_t number) const {
  // A number below 10 wraps to a huge place here, so the comparison with first_drive has to be
  // part of the condition.
  const std::size_t place = number - first_drive;
  return number >= first_drive && place < attached_.size() ? attached_[place] : nullptr;
}

Answer MegaraidController::execute(const Command& command) {
  const auto part = record_at<Megaraid_DirectPart>(command.block);
  // The same word is a drive number for some commands and a plain switch for take_drive_offline,
  // so its_drive means something only in the cases that test it.
  const auto number = static_cast<std::uint16_t>(part.word);
  Device* const its_drive = drive(number);
  switch (static_cast<MegaraidCommand>(part.opcode.value())) {
    case MegaraidCommand::controller_info: return {bytes_of(info())};
    case MegaraidCommand::host_info: return {bytes_of(Megaraid_HostInfo{.slot = slot_})};
    case MegaraidCommand::drive_list: return {bytes_of(list())};
    case MegaraidCommand::drive_info:
      return its_drive ? Answer{bytes_of(info_of(*its_drive, number))} : refusal(no_such_drive);
    case MegaraidCommand::logical_drive_list: return {bytes_of(Megaraid_LogicalDriveList{})};
    case MegaraidCommand::battery_status: return {bytes_of(Megaraid_BatteryStatus{})};
    case MegaraidCommand::software_raid_version: return {bytes_of(Megaraid_SoftwareRaidVersion{.version = "18.02"})};
    case MegaraidCommand::prepare_drive_firmware: {
      const auto plan = record_at<Megaraid_DownloadPlan>(command.sent);
      // The size is rounded up to whole pieces, and the plan has only the low eight bits of that
      // count: 300 pieces must appear as 44.
      const std::size_t pieces = (plan.size + Megaraid_DownloadPlan::piece - 1) / Megaraid_DownloadPlan::piece;
      if (!its_drive) return refusal(no_such_drive);
      if (command.sent.size() != sizeof plan || plan.pieces != pieces % 256) return refusal(wrong_parameter);
      // A new plan replaces one that is still open, and its bytes_left starts again from the full
      // size.
      download_ = {number, plan.size};
      return {};
    }
    // The switch is one for the whole controller: any nonzero word puts its NVMe drives offline
    // together.
    case MegaraidCommand::take_drive_offline: is_drive_offline = part.word != 0; return {};
    default: return refusal(unknown_command);
  }
}

std::optional<Answer> MegaraidController::carry_out(Megaraid_Frame& frame, const std::vector<host::Bytes>& buffers,
                                                    host::Bytes sense, Traffic& traffic) {
  const bool is_nvme_command = frame.kind == Megaraid_Frame::nvme;
  // An NVMe frame has its encapsulated command in the first buffer, so it needs a second one to
  // have data; the other kinds need just one.
  const host::Bytes data = buffers.size() > is_nvme_command ? buffers.back() : host::Bytes{};
  const bool from_device = frame.flags & Megaraid_Frame::from_device;
  Command command{
      .sent = from_device ? host::Bytes{} : data, .wanted = from_device ? data.size() : 0, .timeout = frame.timeout};
  std::optional<Answer> answer;
  if (frame.kind == Megaraid_Frame::direct) {
    command.block = std::span(frame.rest).first(sizeof(Megaraid_DirectPart));
    answer = traffic.pass(*this, command);
  } else if (is_nvme_command) {
    const auto encapsulated = record_at<Megaraid_NvmeCommand>(buffers.at(0));
    command.block = std::span(encapsulated.command).first(encapsulated.commandLength);
    Device* const its_drive = drive(frame.drive);
    answer = its_drive && is_nvme(*its_drive) ? traffic.pass(*its_drive, command) : refusal(no_such_drive);
  } else {
    command.block = std::span(frame.rest).subspan(offsetof(Megaraid_ScsiPart, cdb), frame.cdbLength);
    const bool is_logical = frame.kind == Megaraid_Frame::logical_scsi;  // of which it has none
    answer = is_logical ? refusal(no_such_drive) : pass(frame.drive, command, traffic);
  }
  if (answer && answer->command_status == finds_none) answer = refusal(no_such_drive);
  // In these cases the command wasn't completed, so the frame and the buffers stay as they were.
  if (!answer || answer->command_status == try_again || answer->command_status == out_of_time) return answer;

  // An NVMe error leaves the ordinary status good, so it has to be turned into a refusal here or
  // the frame would report success.
  frame.status = answer->status == good && answer->nvme_status != 0 ? drive_refused : answer->status;
  if (is_nvme_command) {
    constexpr std::size_t its_status = offsetof(Megaraid_NvmeCommand, completion) + 14;
    // Bit 0 of the completion's status word is the phase tag, so the status starts one bit higher:
    // 0x111 is stored as 0x222.
    const le16 status = static_cast<std::uint16_t>(answer->nvme_status << 1);
    std::ranges::copy(bytes_of(status), buffers[0].begin() + its_status);
  }
  // For a SCSI drive the frame says only that the drive refused; the reason is in scsiStatus and
  // in as much of the sense data as the buffer holds.
  if (frame.kind == Megaraid_Frame::scsi && (answer->status == check_condition || is_busy_status(answer->status))) {
    frame.status = drive_refused;
    frame.scsiStatus = answer->status;
    std::copy_n(answer->sense.begin(), std::min(answer->sense.size(), sense.size()), sense.begin());
  }
  if (!from_device) return answer;
  // The copy is cut to the shorter side, and the length reported below is what was copied, not
  // what was asked for.
  const std::size_t size = std::min(answer->data.size(), data.size());
  std::copy_n(answer->data.begin(), size, data.begin());
  const le32 length = static_cast<std::uint32_t>(size);
  if (is_nvme_command)
    std::ranges::copy(bytes_of(length), frame.rest);
  else
    frame.dataLength = length;
  return answer;
}

std::optional<Answer> MegaraidController::pass(std::uint16_t number, const Command& command, Traffic& traffic) {
  Device* const its_drive = drive(number);
  if (!its_drive) return refusal(no_such_drive);
  if (is_nvme(*its_drive)) return pass_to_nvme(*its_drive, command, traffic);
  if (!carries_firmware(command.block)) return traffic.pass(*its_drive, command);
  // Firmware needs an open plan for this very drive, and a piece can't be larger than what the
  // plan has left.
  if (!download_ || download_->drive != number || command.sent.size() > download_->bytes_left)
    return refusal(wrong_state);
  const std::optional<Answer> answer = traffic.pass(*its_drive, command);
  if (!answer || answer->command_status == try_again) return answer;  // it stayed with the driver
  const std::uint8_t reason = SenseData::parse(answer->sense).key;
  // The host is expected to repeat a piece after these answers, so it isn't counted; counting it
  // would use up the plan too early.
  const bool may_come_again = reason == SenseData::not_ready || reason == SenseData::unit_attention;
  if (may_come_again || is_busy_status(answer->status)) return answer;
  download_->bytes_left -= command.sent.size();
  // The plan ends with the last byte or the first real failure. A plan of 65536 bytes sent in
  // halves has 32768 left after the first and is closed after the second.
  if (answer->status != good || answer->command_status != 0 || download_->bytes_left == 0) download_.reset();
  return answer;
}

/// The controller translates what goes to the drive.
std::optional<Answer> MegaraidController::pass_to_nvme(Device& drive, const Command& command, Traffic& traffic) const {
  const auto& block = command.block;
  // INQUIRY is made up from the drive's Identify data and works whether or not the drives are
  // offline.
  if (block[0] == 0x12) {
    const Bytes question = bytes_of(Nvme_PassThrough{.opcode = 0x06, .dword10 = 1});
    const Answer answer = drive.answer({.block = question, .wanted = sizeof(NvmeControllerData)});
    if (answer.data.empty()) return answer;
    const auto data = record_at<NvmeControllerData>(answer.data);
    return inquiry(command, 0, "NVMe", field_text(data.model), std::string(field_text(data.firmware)), {});
  }
  if (block[0] != 0x3B || !is_drive_offline) return refusal(wrong_state);
  constexpr std::uint8_t activate_now = 3, download = 0x11, commit = 0x10;
  constexpr std::uint16_t needs_reset = 0x111;
  // The three bytes from the fourth on are the buffer offset of WRITE BUFFER.
  const std::uint32_t offset = record_at<be24>(block, 3), size = static_cast<std::uint32_t>(command.sent.size());
  const bool is_commit = block[1] == 0x0F;
  // NVMe counts in units of four bytes, with the length starting from zero: 4096 bytes at offset
  // 8192 become 1023 and 2048. Mode 0x0F carries no piece and becomes the commit.
  const Bytes translated =
      bytes_of(is_commit ? Nvme_PassThrough{.opcode = commit, .dword10 = activate_now << 3}
                         : Nvme_PassThrough{.opcode = download, .dword10 = size / 4 - 1, .dword11 = offset / 4});
  std::optional<Answer> answer =
      traffic.pass(drive, {.block = std::span(translated).first(64), .sent = command.sent, .timeout = command.timeout});
  // The firmware was taken and merely waits for a reset, so the host is told that the commit
  // succeeded.
  if (answer && is_commit && answer->nvme_status == needs_reset) answer->nvme_status = 0;
  return answer;
}

Megaraid_ControllerInfo MegaraidController::info() const {
  constexpr std::uint8_t many_logical_drives = 1 << 5;
  Megaraid_ControllerInfo data{.activities = download_.has_value(), .abilities = many_logical_drives};
  model_.copy(data.product, sizeof data.product);
  serial_.copy(data.serialNumber, sizeof data.serialNumber);
  return data;
}

Megaraid_DriveList MegaraidController::list() const {
  Megaraid_DriveList data{.size = sizeof data, .count = static_cast<std::uint32_t>(attached_.size() + 1)};
  // The enclosure takes the first entry, so drive i stands in entry i + 1 and the count is one
  // more than the attached drives.
  data.entries[0] = {.drive = enclosure, .enclosure = enclosure};
  for (std::uint8_t i = 0; i < attached_.size(); ++i)
    data.entries[i + 1] = {.drive = static_cast<std::uint16_t>(first_drive + i), .enclosure = enclosure, .slot = i};
  return data;
}

Megaraid_DriveInfo MegaraidController::info_of(Device& drive, std::uint16_t number) const {
  constexpr std::uint16_t offline = 0x10, failed = 0x11, jbod = 0x40;
  Megaraid_DriveInfo data{.drive = number, .state = jbod};
  if (is_nvme(drive)) {
    data.interface = Megaraid_DriveInfo::nvme << 4;
    // The switch changes only what NVMe drives report; the state of the others depends on their
    // own flags.
    if (is_drive_offline) data.state = offline;
    data.blocks = tell<NvmeNamespaceData>(drive, 0, 1).blocks;
    data.blockSize = 512;
  } else {
    payload::PHYSICAL_DRIVE_STATUS status{};
    drive.describe(status);
    constexpr std::uint8_t sata = 1, is_there = 1;
    const auto type = status.bDeviceType == sata ? Megaraid_DriveInfo::sata : Megaraid_DriveInfo::sas;
    if (!(status.bDeviceFlags & is_there)) data.state = failed;
    data.interface = static_cast<std::uint8_t>(type << 4);
    data.blocks = status.qwBIGTotalBlockCount;
    data.blockSize = status.wLogicalBlockSize;
    // The fifth byte is the allocation length, set to the size of the field that takes the reply.
    constexpr std::uint8_t question[] = {0x12, 0, 0, 0, sizeof data.inquiry, 0};
    data.inquiry = record_at<Megaraid_DriveInfo::Inquiry>(drive.execute({.block = question}).data);
    put(data.inquiry.serialNumber, field_text(status.sDriveSerialNumber));
  }
  tells(data);
  return data;
}

}  // namespace simulator
