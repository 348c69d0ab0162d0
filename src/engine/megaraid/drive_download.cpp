#include "engine/megaraid/drive_download.hpp"

#include <algorithm>
#include <array>
#include <cstdio>
#include <utility>

#include "base/sense_data.hpp"
#include "engine/hal/flash_device.hpp"
#include "engine/megaraid/drives.hpp"
#include "engine/runtime/ask_until.hpp"

namespace megaraid {
namespace {

using enum ComponentLogger::Output;

constexpr std::size_t piece_size = Megaraid_DownloadPlan::piece;
constexpr std::size_t block_size = 512;

std::vector<std::uint8_t> write_buffer(std::uint8_t mode, std::size_t offset, std::size_t length) {
  struct {
    std::uint8_t operation, mode, buffer;
    be24 offset, length;
    std::uint8_t control;
  } block{0x3B, mode, 0, static_cast<std::uint32_t>(offset), static_cast<std::uint32_t>(length), 0};
  return bytes_of(block);
}

std::vector<std::uint8_t> download_microcode(std::size_t offset, std::size_t length) {
  const auto byte = [](std::size_t number) { return static_cast<std::uint8_t>(number); };
  const std::size_t first = offset / block_size, count = length / block_size;
  return {0xA1, 0x0A, 0x06, 0x03, byte(count), byte(count >> 8), byte(first), byte(first >> 8), 0xA0, 0x92, 0x00, 0x00};
}

}  // namespace

const Way at_once{"SCSI Write Buffer mode 0x07",
                  [](std::size_t offset, std::size_t length) { return write_buffer(0x07, offset, length); }, 1 << 24};
const Way for_activation{"SCSI Write Buffer mode 0x0E",
                         [](std::size_t offset, std::size_t length) { return write_buffer(0x0E, offset, length); },
                         1 << 24};
const Way by_ata{"ATA passthrough mode 0x03", download_microcode, block_size << 16, block_size};

bool DriveDownload::fits(const Way& way) const {
  return drive_.device_id <= ScsiCommand::last_drive && image_.size() <= way.largest_image &&
         image_.size() % way.unit == 0;
}

Status DriveDownload::PrepareForPDFirmwareDownload() const {
  constexpr std::pair<Status, const char*> reasons[] = {
      {no_such_drive, "DeviceId is invalid\n"},
      {unknown_command, "FW doesn't support microcode update to multiple PDs\n"},
      {wrong_parameter, "One or more input parameters is invalid\n"},
      {0x32, "Microcode update already in progress\n"},
      {0x40, "Simultaneous updates to multiple PDs in same array is not allowed\n"},
      {0x20, "FW can't allocate sufficient memory - try again later\n"},
  };
  Megaraid_DownloadPlan plan{.pieces = static_cast<std::uint8_t>((image_.size() + piece_size - 1) / piece_size),
                             .size = static_cast<std::uint32_t>(image_.size())};
  const Status status = send(controller_, MegaraidCommand::prepare_drive_firmware, drive_.device_id,
                             Direction::to_device, {reinterpret_cast<std::uint8_t*>(&plan), sizeof plan});
  for (const auto& [code, reason] : reasons)
    if (code == status) logger_.printf(engineering, "%s", reason);
  return status;
}

bool DriveDownload::comes_to_wait(bool waiting, int questions) const {
  const auto is_so = [&] {
    Megaraid_ControllerInfo info;
    return ask(controller_, MegaraidCommand::controller_info, info) == done && (info.activities & 1) == waiting;
  };
  return ask_until(to_be_back, is_so, [&](bool told) { return told || --questions == 0; });
}

Status DriveDownload::send_image(const Way& way) {
  if (!comes_to_wait(true, 10)) {
    logger_.printf(engineering, "FW download bit not set. So PD FW download cant start!!!...\n");
    return refused;
  }
  logger_.printf(engineering, "FW download will start now. This might take a while to complete. Please wait...\n");
  const Status status = DoPDFirmwareDownload(way);
  if (is_cancelled()) return status;  // the controller would wait on
  comes_to_wait(false, 60);
  return status != done && may_hold_image_ && runs_new_firmware() == true ? done : status;
}

std::optional<bool> DriveDownload::runs_new_firmware() const {
  const bool ran_it_before = drive_.runs_component_firmware();  // then its version shows nothing
  DunmarDrive now = drive_;
  const auto runs_it = [&]() -> std::optional<bool> {
    // Meanwhile its controller may call it failed.
    if (read_drive(controller_, now) != done || now.has_failed()) return std::nullopt;
    return !ran_it_before && now.runs_component_firmware();
  };
  return hal::FlashDevice::changes_over(runs_it);
}

Status DriveDownload::DoPDFirmwareDownload(const Way& way) {
  for (std::size_t offset = 0; offset < image_.size(); offset += piece_size) {
    if (const Status status = send_piece(way, offset)) {
      logger_.printf(engineering, "PD FW download failed: 0x%X\n", status);
      return status;
    }
  }
  return done;
}

Status DriveDownload::send_piece(const Way& way, std::size_t offset) {
  const auto piece = image_.subspan(offset, std::min(piece_size, image_.size() - offset));
  const bool is_last = offset + piece.size() == image_.size();
  int times_sent = 0;
  std::uint8_t scsi_status = 0;
  SenseData sense;
  const auto send = [&] {
    ScsiCommand command{.drive = drive_.device_id,
                        .cdb = way.block(offset, piece.size()),
                        .direction = Direction::to_device,
                        .data = host::outgoing(piece)};
    const Status status = is_cancelled() ? refused : send_logged(way.name, command);
    if (status == driver_busy) return status;
    times_sent += status != refused;
    scsi_status = command.status;
    sense = status == done ? SenseData() : SenseData::parse(command.sense);
    return status;
  };
  const auto has_news = [&] { return sense.key == SenseData::unit_attention; };
  // Older drivers keep the drive's status to themselves. When it refuses and has no sense data either, it had no room.
  // An NVMe drive has neither, whyever it refuses.
  const auto is_busy = [&](Status told) {
    constexpr Status refused_by_drive = 0x2D;
    const bool is_nvme = drive_.interface_type == names::ATTR_VALUE_INTERFACE_NVME;
    return is_busy_status(scsi_status) ||
           (!is_nvme && told == refused_by_drive && scsi_status == 0 && sense == SenseData());
  };
  // One that has the whole image and isn't ready may be changing over.
  const auto is_put_off = [&](Status told) {
    return told == driver_busy || is_busy(told) || has_news() || (sense.key == SenseData::not_ready && !is_last);
  };
  constexpr int most_repeats = 10;
  int repeats = 0;
  const Status status =
      ask_until(to_be_back, send, [&](Status told) { return !is_put_off(told) || repeats++ == most_repeats; });
  if (status == refused || times_sent == 0) return status;
  // It may refuse the last piece because it runs the image since it was sent first.
  may_hold_image_ = may_hold_image_ || (is_last && !has_news() && (times_sent > 1 || !sense.is_refusal()));
  has_begun_ = has_begun_ || status == done || may_hold_image_;
  return status;
}

Status DriveDownload::DoPDFirmwareDownloadNVMe() {
  const Status status = while_offline([&] { return DoPDFirmwareDownload(for_activation); });
  return status == done ? while_offline([&] { return activate(); }) : status;
}

Status DriveDownload::activate() const {
  for (bool is_repeated = false;; is_repeated = true) {
    ScsiCommand activation{
        .drive = drive_.device_id, .cdb = write_buffer(0x0F, 0, 0), .direction = Direction::from_device};
    const Status status = send_logged("SCSI Write Buffer mode 0x0F", activation);
    if (status == done) break;
    const std::optional<bool> runs = runs_new_firmware();
    if (runs == true) return done;
    if (runs == false && !is_repeated) continue;  // it may never have got the command
    logger_.printf(terminal, "ModeFPdFwDownload failed ");
    return status;
  }
  host::machine().sleep(std::chrono::seconds(5));
  std::array<std::uint8_t, 96> reply{};
  ScsiCommand inquiry{.drive = drive_.device_id,
                      .cdb = {0x12, 0, 0, 0, reply.size(), 0},
                      .direction = Direction::from_device,
                      .data = reply,
                      .timeout = 6};
  const Status status = ask_until(
      to_be_back, [&] { return send_logged("SCSI Inquiry", inquiry); }, is_done);
  if (status != done) logger_.printf(terminal, "Scsi status: 0x%X\nSendInquirycommand failed ", inquiry.status);
  return status;
}

Status DriveDownload::sendEnableOfflineCmd(bool offline) const {
  return send(controller_, MegaraidCommand::take_drive_offline, offline);
}

/// The drive is brought back also when nobody confirmed that it went offline. A flash that was given up takes none
/// offline any more.
template <class Work>
Status DriveDownload::while_offline(Work&& work) const {
  const auto bring_back = [&] {
    const host::MustFinish either_way;
    return ask_until(
        to_be_back, [&] { return sendEnableOfflineCmd(false); }, is_done);
  };
  int refusals = 0;
  const auto take_offline = [&] {
    const Status told = sendEnableOfflineCmd(true);
    refusals += told != done && told < unfinished;
    return told;
  };
  Status status = done;
  try {
    status = ask_until(once_more, take_offline, is_done);
    if (status != done) logger_.printf(engineering | terminal, "Enable Offline failed: 0x%X\n", status);
    if (refusals == 2) return status;
    if (status == done) status = work();
  } catch (...) {
    bring_back();
    throw;
  }
  const Status back = bring_back();
  if (back != done)
    logger_.printf(everywhere, "Disable Offline failed: 0x%X\n%s\n", back, advice_for_offline(drive_).c_str());
  return status == done ? back : status;
}

Status DriveDownload::send_logged(const char* name, ScsiCommand& command) const {
  std::string block;
  for (const unsigned byte : command.cdb) {
    char text[4];
    std::snprintf(text, sizeof text, "%02X ", byte);
    block += text;
  }
  logger_.printf(engineering, "Sending %s command to Device id: %u\nCDB :%s\n", name, command.drive, block.c_str());
  const Status status = send(controller_, command);
  const SenseData sense = SenseData::parse(command.sense);
  if (status == done)
    logger_.printf(engineering, "%s command succeeded\n\n", name);
  else
    logger_.printf(engineering, "%s command failed with status:: 0x%X\nSense data: %02X/%02X/%02X\n\n", name,
                   command.status, sense.key, sense.asc, sense.ascq);
  return status;
}

}  // namespace megaraid
