// Flashes a drive behind a MegaRAID controller.
#include <algorithm>
#include <cstdio>
#include <span>

#include "base/sense_data.hpp"
#include "base/text.hpp"
#include "engine/hal/flash_device.hpp"
#include "engine/megaraid/drives.hpp"
#include "engine/runtime/ask_until.hpp"
#include "engine/runtime/files.hpp"

namespace megaraid {
namespace {

using enum ComponentLogger::Output;
using std::chrono::seconds;

constexpr std::size_t piece_size = Megaraid_DownloadPlan::piece;
constexpr std::size_t block_size = 512;

void sleep(seconds time) { host::machine().sleep(time); }

constexpr auto is_done = [](Status told) { return told == done; };

/// How a piece of the image is sent.
struct Way {
  const char* name;
  std::vector<std::uint8_t> (*block)(std::size_t offset, std::size_t length);
  std::size_t largest_image;  ///< which its offsets can reach
  std::size_t unit = 1;       ///< in which they count
};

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

const Way at_once{"SCSI Write Buffer mode 0x07",
                  [](std::size_t offset, std::size_t length) { return write_buffer(0x07, offset, length); }, 1 << 24};
const Way for_activation{"SCSI Write Buffer mode 0x0E",
                         [](std::size_t offset, std::size_t length) { return write_buffer(0x0E, offset, length); },
                         1 << 24};
const Way by_ata{"ATA passthrough mode 0x03", download_microcode, block_size << 16, block_size};

class Flash {
 public:
  using Judge = std::function<bool(const DunmarDrive&)>;

  Flash(const Controller& controller, const DunmarDrive& drive, std::string_view image, ComponentLogger& logger,
        const Judge& may_be_flashed)
      : controller_(controller),
        drive_(drive),
        image_(bytes_in(image)),
        logger_(logger),
        may_be_flashed_(may_be_flashed) {}

  /// An NVMe drive has only one way to get its firmware. A failure that another attempt follows alarms nobody.
  Status FlashPDFirmware(const Way& way, bool is_last);
  /// Whether the drive may have taken all of an image, though it didn't say so.
  bool may_hold_image() const { return may_hold_image_; }

 private:
  bool fits(const Way& way) const;
  Status wait_until_allowed(Megaraid_DriveInfo& info) const;
  Status PrepareForPDFirmwareDownload() const;
  /// Whether the controller comes to wait for the firmware, or not to wait for it any more.
  bool comes_to_wait(bool waiting, int questions, seconds pause) const;
  Status download_when_prepared(const Way& way);
  /// A drive that changes over may not answer its last command. Then only its new version shows that it took all.
  bool runs_new_firmware() const;
  Status DoPDFirmwareDownload(const Way& way);
  Status DoPDFirmwareDownloadNVMe();
  Status activate() const;
  Status sendEnableOfflineCmd(bool offline) const;
  template <class Work>
  Status while_offline(Work&& work) const;
  Status send_logged(const char* name, ScsiCommand& command) const;

  const Controller& controller_;
  const DunmarDrive& drive_;
  const std::span<const std::uint8_t> image_;
  ComponentLogger& logger_;
  const Judge& may_be_flashed_;
  bool may_hold_image_ = false;
};

bool Flash::fits(const Way& way) const {
  return drive_.device_id <= ScsiCommand::last_drive && image_.size() <= way.largest_image &&
         image_.size() % way.unit == 0;
}

Status Flash::wait_until_allowed(Megaraid_DriveInfo& info) const {
  const auto read = [&] { return ask(controller_, MegaraidCommand::drive_info, info, drive_.device_id); };
  Status status = ask_until(once_more, read, is_done);
  if (status != done) {
    logger_.printf(engineering, "GetPdInfo returned rval 0x%X\n", status);
    return refused;
  }
  const auto allowed = [&] { return status == done && !(info.refusals & 1); };
  for (int repeats = 0; repeats < 6 && !allowed(); ++repeats) {
    sleep(seconds(4));
    status = read();
  }
  if (allowed()) return done;
  logger_.printf(engineering, "Fw download is not allowed on this PD\n");
  return refused;
}

Status Flash::FlashPDFirmware(const Way& way, bool is_last) {
  const auto refuse = [&](const char* reason) {
    logger_.printf(engineering, "%s\n", reason);
    return refused;
  };
  Megaraid_DriveInfo info;
  if (const Status status = wait_until_allowed(info)) return status;
  const std::uint8_t type = info.interface >> 4;
  const bool is_nvme = type == Megaraid_DriveInfo::nvme;
  if (!is_nvme && type != Megaraid_DriveInfo::sas && type != Megaraid_DriveInfo::sata)
    return refuse("Device type should be either SAS or SATA or NVMe");
  if (!fits(is_nvme ? for_activation : way)) return refuse("The commands for this drive can't carry the image");
  const auto look = [&]() -> const char* {
    DunmarDrive now = drive_;
    if (read_again(controller_, now, logger_) != done) return "The drive doesn't answer any more";
    return may_be_flashed_(now) ? nullptr : "The drive may not be flashed any more";
  };
  const char* const problem = ask_until(once_more, look, [](const char* found) { return !found; });
  if (problem) return refuse(problem);
  const Status status = is_nvme ? DoPDFirmwareDownloadNVMe() : download_when_prepared(way);
  if (status == done)
    logger_.printf(engineering, "FW download completed successfully\n");
  else
    logger_.printf(is_last ? engineering | terminal : engineering,
                   "PD FW download could not be started. Error code: %u\n", status);
  return status;
}

Status Flash::PrepareForPDFirmwareDownload() const {
  constexpr std::pair<Status, const char*> reasons[] = {
      {12, "DeviceId is invalid\n"},
      {1, "FW doesn't support microcode update to multiple PDs\n"},
      {3, "One or more input parameters is invalid\n"},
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

bool Flash::comes_to_wait(bool waiting, int questions, seconds pause) const {
  for (; questions > 0; --questions) {
    Megaraid_ControllerInfo info;
    const Status status = ask(controller_, MegaraidCommand::controller_info, info);
    if (status == done && (info.activities & 1) == waiting) return true;
    sleep(pause);
  }
  return false;
}

Status Flash::download_when_prepared(const Way& way) {
  Status status = PrepareForPDFirmwareDownload();
  for (int attempts = 1; status != done; ++attempts) {
    logger_.printf(engineering, "Prepare failed rval 0x%X\n", status);
    if (attempts == 100) return status;
    sleep(seconds(5));
    status = PrepareForPDFirmwareDownload();
  }
  logger_.printf(engineering, "PrepareForPDFirmwareDownload return success\n");
  if (!comes_to_wait(true, 10, seconds(0))) {
    logger_.printf(engineering, "FW download bit not set. So PD FW download cant start!!!...\n");
    return refused;
  }
  logger_.printf(engineering, "FW download will start now. This might take a while to complete. Please wait...\n");
  status = DoPDFirmwareDownload(way);
  comes_to_wait(false, 60, seconds(1));
  return status != done && may_hold_image_ && runs_new_firmware() ? done : status;
}

bool Flash::runs_new_firmware() const {
  if (drive_.firmware == drive_.component_firmware) return false;  // it ran that before
  DunmarDrive now = drive_;
  const auto runs_it = [&]() -> std::optional<bool> {
    if (read_again(controller_, now, logger_) != done) return std::nullopt;
    return now.fault().empty() && now.firmware == drive_.component_firmware;
  };
  return hal::FlashDevice::changes_over(runs_it) == true;
}

Status Flash::DoPDFirmwareDownload(const Way& way) {
  for (std::size_t offset = 0; offset < image_.size(); offset += piece_size) {
    const auto piece = image_.subspan(offset, std::min(piece_size, image_.size() - offset));
    ScsiCommand command{.drive = drive_.device_id,
                        .cdb = way.block(offset, piece.size()),
                        .direction = Direction::to_device,
                        .data = host::outgoing(piece)};
    const Status status = send_logged(way.name, command);
    const bool is_last = offset + piece.size() == image_.size(),
               refused = status != done && SenseData::parse(command.sense).is_refusal();
    may_hold_image_ = may_hold_image_ || (is_last && !refused);
    if (status == done) continue;
    logger_.printf(engineering, "PD FW download failed: 0x%X\n", status);
    return status;
  }
  return done;
}

Status Flash::DoPDFirmwareDownloadNVMe() {
  const Status status = while_offline([&] { return DoPDFirmwareDownload(for_activation); });
  return status == done ? while_offline([&] { return activate(); }) : status;
}

Status Flash::activate() const {
  ScsiCommand activation{
      .drive = drive_.device_id, .cdb = write_buffer(0x0F, 0, 0), .direction = Direction::from_device};
  if (const Status status = send_logged("SCSI Write Buffer mode 0x0F", activation)) {
    logger_.printf(terminal, "ModeFPdFwDownload failed ");
    return status;
  }
  sleep(seconds(5));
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

Status Flash::sendEnableOfflineCmd(bool offline) const {
  return send(controller_, MegaraidCommand::take_drive_offline, offline);
}

/// The drive is brought back even if it couldn't be taken offline: a command that nobody confirms may have done it. A
/// flash that was given up takes none offline any more.
template <class Work>
Status Flash::while_offline(Work&& work) const {
  const auto bring_back = [&] {
    const host::MustFinish either_way;
    const Status status = sendEnableOfflineCmd(false);
    return status == done ? status : sendEnableOfflineCmd(false);
  };
  Status status = done;
  try {
    status = sendEnableOfflineCmd(true);
    if (status != done) logger_.printf(engineering | terminal, "Enable Offline failed: 0x%X\n", status);
    if (status == done) status = work();
  } catch (...) {
    bring_back();
    throw;
  }
  const Status back = bring_back();
  if (back != done)
    logger_.printf(summary | engineering | terminal, "Disable Offline failed: 0x%X\n%s\n", back,
                   advice_for_offline(drive_).c_str());
  return status == done ? back : status;
}

Status Flash::send_logged(const char* name, ScsiCommand& command) const {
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

}  // namespace

hal::Flashed runDunmarFlash(const std::vector<Controller>& controllers, DunmarDrive& drive, const std::string& image,
                            ComponentLogger& logger, const std::function<bool(const DunmarDrive&)>& may_be_flashed) {
  const auto controller = std::ranges::find(controllers, drive.controller.id, &Controller::id);
  if (controller == controllers.end()) {
    logger.printf(engineering, "Invalid controller\n");
    return false;
  }
  const std::optional<std::string> bytes = FileManager::FileHandler(image, FileManager::FileHandler::Mode::read).read();
  if (!bytes || bytes->empty()) {
    logger.printf(engineering, "Invalid firmware fileName:%s\n", image.c_str());
    return false;
  }
  const host::Asking asked(in_words(*controller));
  logger.printf(engineering, "\nFlashing the drive %s in progress...\n", drive.getid().c_str());
  Flash flash(*controller, drive, *bytes, logger, may_be_flashed);
  const bool is_sata = drive.interface_type == names::ATTR_VALUE_INTERFACE_SATA;
  Status status = flash.FlashPDFirmware(at_once, !is_sata);
  if (status != done && is_sata) status = flash.FlashPDFirmware(by_ata, true);
  if (status != done) {
    read_identity(*controller, drive);
    return {false, "", flash.may_hold_image()};
  }
  // The next drive of its array waits for it to be well, too.
  const auto is_well = [&, was_well = drive.fault().empty()](Status told) {
    return told == done && (!was_well || drive.fault().empty());
  };
  const bool answers = ask_until(
                           to_be_back, [&] { return read_again(*controller, drive, logger); }, is_well) == done;
  return {true, answers ? "" : "It hasn't answered since, so the new firmware isn't confirmed"};
}

}  // namespace megaraid
