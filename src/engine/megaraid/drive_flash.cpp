// Flashes a drive behind a MegaRAID controller.
#include <algorithm>
#include <cstdio>
#include <span>

#include "base/sense_data.hpp"
#include "base/text.hpp"
#include "engine/flash/waits.hpp"
#include "engine/hal/flash_device.hpp"
#include "engine/megaraid/drives.hpp"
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

using Bytes = std::vector<std::uint8_t>;
using KestroComponent::MissingDevices;
using Readiness = MissingDevices::Readiness;

/// What a drive answers to a command without consequences. Its controller may do so in its place, but one that finds no
/// such drive knows of no life.
Readiness ask_drive(const Controller& controller, std::uint16_t drive, std::vector<std::uint8_t> cdb,
                    host::Bytes reply = {}) {
  ScsiCommand question{.drive = drive,
                       .cdb = std::move(cdb),
                       .direction = reply.empty() ? Direction::none : Direction::from_device,
                       .data = reply,
                       .timeout = 30};
  const Status status = send(controller, question);
  if (status == done) return {.answers = true, .is_ready = true};
  const bool is_refused = status < unfinished && status != no_such_drive;
  return {.answers = is_refused || question.status != 0,
          .status = question.status != 0 ? question.status : static_cast<std::uint8_t>(status),
          .sense = SenseData::parse(question.sense)};
}

Readiness test_unit_ready(const Controller& controller, std::uint16_t drive) {
  return hal::FlashDevice::readiness_after_news([&] { return ask_drive(controller, drive, Bytes(6)); });
}

/// Any answer to INQUIRY shows that it lives.
Readiness inquire(const Controller& controller, std::uint16_t drive) {
  std::array<std::uint8_t, 36> reply{};
  const bool answers = ask_drive(controller, drive, {0x12, 0, 0, 0, reply.size(), 0}, reply).answers;
  return {.answers = answers, .is_ready = answers};
}

class Flash {
 public:
  using Judge = std::function<bool(const DunmarDrive&)>;

  Flash(KestroComponent::RunContext& run, const Controller& controller, const DunmarDrive& drive,
        std::string_view image, const Judge& may_be_flashed)
      : run_(run),
        controller_(controller),
        drive_(drive),
        image_(bytes_in(image)),
        logger_(run.logger),
        may_be_flashed_(may_be_flashed) {}

  /// An NVMe drive has only one way to get its firmware. A failure that another attempt follows alarms nobody.
  Status FlashPDFirmware(const Way& way, bool is_last);
  /// Waits for the drive to be back and well, also for the sake of those that come after it. `now` gets what it is like
  /// then. `taken`: it took the image. Nothing when it got none because the run was told to end.
  std::optional<hal::Flashed> look_afterwards(DunmarDrive& now, bool taken);

 private:
  hal::Flashed report_missing(DunmarDrive& now, bool taken, MissingDevices::State state) const;
  /// Whether the controller is at a loss for words, and not only about the drive.
  bool is_controller_silent(seconds patience) const;
  /// With what the drive says right before it gets anything.
  MissingDevices::Device how_to_ask() const;
  bool fits(const Way& way) const;
  Status wait_until_allowed(Megaraid_DriveInfo& info) const;
  /// Says why the drive may not be flashed now. Nothing when it may.
  const char* find_problem();
  Status PrepareForPDFirmwareDownload() const;
  /// Whether the controller comes to wait for the firmware, or not to wait for it any more.
  bool comes_to_wait(bool waiting, int questions) const;
  Status download_when_prepared(const Way& way);
  /// A drive that changes over may not answer its last command. Then only its new version shows that it took all.
  bool runs_new_firmware() const;
  Status DoPDFirmwareDownload(const Way& way);
  Status send_piece(const Way& way, std::size_t offset);
  Status DoPDFirmwareDownloadNVMe();
  Status activate() const;
  Status sendEnableOfflineCmd(bool offline) const;
  template <class Work>
  Status while_offline(Work&& work) const;
  Status send_logged(const char* name, ScsiCommand& command) const;
  KestroComponent::RunContext& run_;
  const Controller& controller_;
  const DunmarDrive drive_;
  const std::span<const std::uint8_t> image_;
  ComponentLogger& logger_;
  const Judge& may_be_flashed_;
  DunmarDrive before_ = drive_;                        ///< as it was right before it took any of an image
  std::optional<MissingDevices::Place> missing_ = {};  ///< where others find it, from then on
  bool has_begun_ = false;                             ///< it took at least a piece of an image
  bool may_hold_image_ = false;                        ///< all of it, though it may not have said so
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
  const char* const problem = ask_until(
      once_more, [&] { return find_problem(); }, [](const char* found) { return !found; });
  if (problem) return refuse(problem);
  if (!missing_) missing_ = run_.missing.add(how_to_ask());
  if (!has_begun_ && StopSignals::last()) return refuse("The run was told to end");
  const Status status = is_nvme ? DoPDFirmwareDownloadNVMe() : download_when_prepared(way);
  if (status == done)
    logger_.printf(engineering, "FW download completed successfully\n");
  else
    logger_.printf(is_last ? engineering | terminal : engineering,
                   "PD FW download could not be started. Error code: %u\n", status);
  return status;
}

const char* Flash::find_problem() {
  DunmarDrive now = drive_;
  if (read_again(controller_, now, logger_) != done) return "The drive doesn't answer any more";
  if (!has_begun_) before_ = now;
  return may_be_flashed_(now) ? nullptr : "The drive may not be flashed any more";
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

bool Flash::comes_to_wait(bool waiting, int questions) const {
  const auto is_so = [&] {
    Megaraid_ControllerInfo info;
    return ask(controller_, MegaraidCommand::controller_info, info) == done && (info.activities & 1) == waiting;
  };
  return ask_until(to_be_back, is_so, [&](bool told) { return told || --questions == 0; });
}

Status Flash::download_when_prepared(const Way& way) {
  const auto start = host::machine().steady_now();
  Status status = PrepareForPDFirmwareDownload();
  for (int attempts = 1; status != done; ++attempts) {
    logger_.printf(engineering, "Prepare failed rval 0x%X\n", status);
    sleep(seconds(5));
    if (attempts == 100 || host::machine().steady_now() - start >= seconds(500)) return status;
    // Its array may wait for another drive, which is no reason to give up.
    const char* const problem = find_problem();
    if (problem) logger_.printf(engineering, "%s\n", problem);
    status = problem ? refused : PrepareForPDFirmwareDownload();
  }
  logger_.printf(engineering, "PrepareForPDFirmwareDownload return success\n");
  if (!comes_to_wait(true, 10)) {
    logger_.printf(engineering, "FW download bit not set. So PD FW download cant start!!!...\n");
    return refused;
  }
  logger_.printf(engineering, "FW download will start now. This might take a while to complete. Please wait...\n");
  status = DoPDFirmwareDownload(way);
  comes_to_wait(false, 60);
  return status != done && may_hold_image_ && runs_new_firmware() ? done : status;
}

bool Flash::runs_new_firmware() const {
  if (drive_.firmware == drive_.component_firmware) return false;  // it ran that before
  DunmarDrive now = drive_;
  const auto runs_it = [&]() -> std::optional<bool> {
    // Meanwhile its controller may call it failed.
    if (read_again(controller_, now, logger_) != done || now.has_failed()) return std::nullopt;
    return now.firmware == drive_.component_firmware;
  };
  return hal::FlashDevice::changes_over(runs_it) == true;
}

Status Flash::DoPDFirmwareDownload(const Way& way) {
  for (std::size_t offset = 0; offset < image_.size(); offset += piece_size) {
    if (const Status status = send_piece(way, offset)) {
      logger_.printf(engineering, "PD FW download failed: 0x%X\n", status);
      return status;
    }
  }
  return done;
}

Status Flash::send_piece(const Way& way, std::size_t offset) {
  const auto piece = image_.subspan(offset, std::min(piece_size, image_.size() - offset));
  const bool is_last = offset + piece.size() == image_.size();
  SenseData sense;
  const auto send = [&] {
    ScsiCommand command{.drive = drive_.device_id,
                        .cdb = way.block(offset, piece.size()),
                        .direction = Direction::to_device,
                        .data = host::outgoing(piece)};
    const Status status = send_logged(way.name, command);
    sense = status == done ? SenseData() : SenseData::parse(command.sense);
    return status;
  };
  // One that has the whole image and isn't ready may be changing over.
  const auto is_put_off = [&] {
    return sense.key == SenseData::unit_attention || (sense.key == SenseData::not_ready && !is_last);
  };
  constexpr int most_repeats = 10;
  int repeats = 0;
  const Status status = ask_until(to_be_back, send, [&](Status) { return !is_put_off() || repeats++ == most_repeats; });
  // It may refuse the last piece because it runs the image since it was sent first.
  may_hold_image_ = may_hold_image_ || (is_last && !is_put_off() && (repeats != 0 || !sense.is_refusal()));
  has_begun_ = has_begun_ || status == done || may_hold_image_;
  return status;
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

MissingDevices::Device Flash::how_to_ask() const {
  const std::uint16_t id = drive_.device_id;
  Readiness (*question)(const Controller&, std::uint16_t) = nullptr;
  Readiness told;
  if (before_.interface_type != names::ATTR_VALUE_INTERFACE_NVME) {
    question = before_.is_in_array() ? test_unit_ready : inquire;
    told = come_to_be_ready(run_, [&] { return question(controller_, id); });
    if (!told.answers) question = nullptr;  // then its silence tells nothing
  }
  const auto ask = [question, controller = controller_, before = before_, &logger = logger_]() -> Readiness {
    const host::Asking asked(in_words(controller));
    DunmarDrive now = before;
    if (read_again(controller, now, logger) != done || (now.has_failed() && !before.has_failed())) return {};
    return question ? question(controller, now.device_id) : Readiness{.answers = true};
  };
  return {.title = drive_.title(), .arrays = before_.arrays(), .ask = ask, .was_ready = told.is_ready};
}

std::optional<hal::Flashed> Flash::look_afterwards(DunmarDrive& now, bool taken) {
  const auto read = [&] { return read_again(controller_, now, logger_); };
  if (!has_begun_) {
    if (missing_) run_.missing.forget(*missing_);
    if (StopSignals::last()) return std::nullopt;
    if (ask_until(once_more, read, is_done) != done && is_controller_silent(to_be_back))
      run_.lost_controllers.set(now.controller_key(), true);
    return false;
  }
  const auto start = host::machine().steady_now();
  const MissingDevices::State state = wait_until_back(run_, *missing_, !taken);
  if (state != MissingDevices::back) return report_missing(now, taken, state);
  const auto is_well = [&, was_well = before_.fault().empty()](Status told) {
    return told == done && (!was_well || now.fault().empty());
  };
  ask_until(taken ? to_be_back - (host::machine().steady_now() - start) : once_more, read, is_well);
  return hal::Flashed(taken, "", !taken && may_hold_image_);
}

bool Flash::is_controller_silent(seconds patience) const {
  Megaraid_ControllerInfo info;
  return ask_until(
             patience, [&] { return ask(controller_, MegaraidCommand::controller_info, info); }, is_done) != done;
}

hal::Flashed Flash::report_missing(DunmarDrive& now, bool taken, MissingDevices::State state) const {
  const bool answers = read_again(controller_, now, logger_) == done;
  if (state == MissingDevices::starting)
    return {false, "It isn't ready since", may_hold_image_ && now.firmware != now.component_firmware};
  if (taken && !answers && is_controller_silent(once_more))
    return {true, "It hasn't answered since, so the new firmware isn't confirmed", true};
  const bool has_failed = answers && now.has_failed() && !before_.has_failed();
  return {false,
          has_failed ? "Its controller calls it " + hal::Health{false, now.state}.word() + " now"
                     : "It hasn't answered since",
          may_hold_image_};
}

}  // namespace

std::optional<hal::Flashed> runDunmarFlash(KestroComponent::RunContext& run, const std::vector<Controller>& controllers,
                                           DunmarDrive& drive, const std::string& image,
                                           const std::function<bool(const DunmarDrive&)>& may_be_flashed) {
  ComponentLogger& logger = run.logger;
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
  Flash flash(run, *controller, drive, *bytes, may_be_flashed);
  const bool is_sata = drive.interface_type == names::ATTR_VALUE_INTERFACE_SATA;
  Status status = flash.FlashPDFirmware(at_once, !is_sata);
  if (status != done && is_sata) status = flash.FlashPDFirmware(by_ata, true);
  return flash.look_afterwards(drive, status == done);
}

}  // namespace megaraid
