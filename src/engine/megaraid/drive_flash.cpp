// Flashes a drive behind a MegaRAID controller.
#include <algorithm>
#include <array>

#include "base/sense_data.hpp"
#include "base/text.hpp"
#include "engine/flash/waits.hpp"
#include "engine/hal/flash_device.hpp"
#include "engine/megaraid/drive_download.hpp"
#include "engine/megaraid/drives.hpp"
#include "engine/runtime/files.hpp"

namespace megaraid {
namespace {

using enum ComponentLogger::Output;
using std::chrono::seconds;

using Bytes = std::vector<std::uint8_t>;
using KestroComponent::MissingDevices;
using Readiness = MissingDevices::Readiness;

/// What a drive answers to a command without consequences, which is sent again when it only tells news. Without a SCSI
/// status it is its controller that speaks, and not the drive.
Readiness ask_drive(const Controller& controller, std::uint16_t drive, const Bytes& cdb, host::Bytes reply = {}) {
  const auto ask_once = [&]() -> Readiness {
    ScsiCommand question{.drive = drive,
                         .cdb = cdb,
                         .direction = reply.empty() ? Direction::none : Direction::from_device,
                         .data = reply,
                         .timeout = 6};
    const bool is_ready = send(controller, question) == done;
    return {.answers = is_ready || question.status != 0,
            .is_ready = is_ready,
            .status = question.status,
            .sense = SenseData::parse(question.sense)};
  };
  return hal::FlashDevice::readiness_after_news(ask_once, 1);
}

/// Whether a SAS or SATA drive lives, and if its array needs it, whether it is ready. Some controllers hold that
/// question for seconds, or answer it themselves.
Readiness readiness_of(const Controller& controller, const DunmarDrive& drive) {
  const auto inquire = [&] {
    std::array<std::uint8_t, 36> reply{};
    return ask_drive(controller, drive.device_id, {0x12, 0, 0, 0, reply.size(), 0}, reply).answers;
  };
  if (!drive.is_in_array()) return {.answers = inquire()};
  Readiness told = ask_drive(controller, drive.device_id, Bytes(6));  // TEST UNIT READY
  told.answers = told.is_ready || inquire();
  return told;
}

std::string what_it_is_called(const DunmarDrive& drive) {
  return "Its controller calls it " + hal::Health{false, drive.state}.word() + " now";
}

class Flash {
 public:
  using Judge = std::function<bool(const DunmarDrive&)>;

  Flash(KestroComponent::RunContext& run, const Controller& controller, const DunmarDrive& drive,
        std::string_view image, const Judge& may_be_flashed)
      : run_(run),
        controller_(controller),
        drive_(drive),
        logger_(run.logger),
        may_be_flashed_(may_be_flashed),
        download_(controller, drive_, bytes_in(image), logger_) {}

  /// A SATA drive gets the image in a second way when the first one fails. Returns whether the drive took it.
  bool try_each_way();
  /// Waits for the drive to be back and well, also for the sake of those that come after it. `now` gets what it is like
  /// then. `taken`: it took the image. Nothing when it got none because the run was told to end.
  std::optional<hal::Flashed> look_afterwards(DunmarDrive& now, bool taken);

 private:
  /// An NVMe drive has only one way to get its firmware. A failure that another attempt follows alarms nobody.
  Status FlashPDFirmware(const Way& way, bool is_last);
  Status wait_until_allowed(Megaraid_DriveInfo& info) const;
  /// Says why the drive may not be flashed now. Nothing when it may.
  const char* find_problem();
  /// With what the drive says right before it gets anything.
  MissingDevices::Device how_to_ask() const;
  /// A controller can have reasons to put the image off. One that was waited for in vain gets little time for each
  /// further drive, until it agrees to an image again.
  Status wait_until_prepared();

  hal::Flashed report_missing(DunmarDrive& now, bool taken, MissingDevices::State state) const;
  /// Whether the controller is at a loss for words, and not only about the drive.
  bool is_controller_silent(seconds patience) const;

  KestroComponent::RunContext& run_;
  const Controller& controller_;
  const DunmarDrive drive_;
  ComponentLogger& logger_;
  const Judge& may_be_flashed_;
  DriveDownload download_;
  bool is_turned_down_ = false;                      ///< its controller agreed to no image
  DunmarDrive before_ = drive_;                      ///< as it was right before it took any of an image
  std::optional<MissingDevices::Place> place_ = {};  ///< where others find it, from then on
};

bool Flash::try_each_way() {
  const bool is_sata = drive_.interface_type == names::ATTR_VALUE_INTERFACE_SATA;
  if (FlashPDFirmware(at_once, !is_sata) == done) return true;
  return is_sata && !is_turned_down_ && FlashPDFirmware(by_ata, true) == done;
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
  if (!download_.fits(is_nvme ? for_activation : way))
    return refuse("The commands for this drive can't carry the image");
  const auto look = [&] {
    return ask_until(
        once_more, [&] { return find_problem(); }, [](const char* found) { return !found; });
  };
  const char* problem = look();
  if (!problem && !place_) {
    const auto start = host::machine().steady_now();
    place_ = run_.missing.add(how_to_ask());
    const bool has_waited = host::machine().steady_now() - start >= seconds(1);
    if (has_waited) problem = look();
  }
  if (problem) return refuse(problem);
  Status status = is_nvme ? done : wait_until_prepared();
  if (status == done && !download_.is_cancelled())
    status = is_nvme ? download_.DoPDFirmwareDownloadNVMe() : download_.send_image(way);
  if (download_.is_cancelled()) return refuse("The run was told to end");
  if (status == done)
    logger_.printf(engineering, "FW download completed successfully\n");
  else
    logger_.printf(is_last || is_turned_down_ ? engineering | terminal : engineering,
                   "PD FW download could not be started. Error code: %u\n", status);
  return status;
}

Status Flash::wait_until_allowed(Megaraid_DriveInfo& info) const {
  const auto read = [&] { return ask(controller_, MegaraidCommand::drive_info, info, drive_.device_id); };
  Status status = ask_until(once_more, read, is_done);
  if (status != done) {
    logger_.printf(engineering, "GetPdInfo returned rval 0x%X\n", status);
    return refused;
  }
  const auto allowed = [&] { return status == done && !(info.refusals & 1); };
  for (int repeats = 0; repeats < 6 && !allowed() && !download_.is_cancelled(); ++repeats) {
    host::machine().sleep(seconds(4));
    status = read();
  }
  if (allowed()) return done;
  logger_.printf(engineering, "Fw download is not allowed on this PD\n");
  return refused;
}

const char* Flash::find_problem() {
  DunmarDrive now = drive_;
  if (read_drive_and_arrays(controller_, now, logger_) != done) return "The drive doesn't answer any more";
  if (!download_.has_begun()) before_ = now;
  return may_be_flashed_(now) ? nullptr : "The drive may not be flashed any more";
}

Status Flash::wait_until_prepared() {
  const std::string controller = drive_.controller_key();
  const seconds pause(5), patience(run_.unwilling_controllers.contains(controller) ? 20 : 500);
  const auto start = host::machine().steady_now();
  int final_words = 0;
  // Its array may wait for another drive, which is no reason to give up.
  for (const char* problem = nullptr; !download_.is_cancelled(); problem = find_problem()) {
    if (problem) logger_.printf(engineering, "%s\n", problem);
    const Status status = problem ? refused : download_.PrepareForPDFirmwareDownload();
    if (status == done) {
      logger_.printf(engineering, "PrepareForPDFirmwareDownload return success\n");
      run_.unwilling_controllers.set(controller, false);
      return done;
    }
    logger_.printf(engineering, "Prepare failed rval 0x%X\n", status);
    final_words += status == wrong_parameter || status == no_such_drive;
    const bool is_over = host::machine().steady_now() - start + pause >= patience;
    if (is_over) run_.unwilling_controllers.set(controller, true);
    is_turned_down_ = is_over || final_words == 2;
    if (is_turned_down_) return status;
    host::machine().sleep(pause);
  }
  return refused;
}

MissingDevices::Device Flash::how_to_ask() const {
  Readiness told;  // of an NVMe drive its controller tells enough
  if (before_.interface_type != names::ATTR_VALUE_INTERFACE_NVME)
    told = come_to_answer(
        run_, [&] { return readiness_of(controller_, before_); }, before_.is_in_array(), seconds(10));
  const auto ask = [told, controller = controller_, before = before_]() -> Readiness {
    const host::Asking asked(in_words(controller));
    DunmarDrive now = before;
    if (read_drive(controller, now) != done || (now.has_failed() && !before.has_failed())) return {};
    // Of one that was silent before, silence tells nothing.
    return told.answers ? readiness_of(controller, before) : Readiness{.answers = true, .is_ready = true};
  };
  return {.title = drive_.title(), .arrays = before_.arrays(), .ask = ask, .before = told};
}

std::optional<hal::Flashed> Flash::look_afterwards(DunmarDrive& now, bool taken) {
  const auto read = [&] { return read_drive_and_arrays(controller_, now, logger_); };
  if (!download_.has_begun()) {
    const bool is_cancelled = download_.is_cancelled();
    const bool is_lost =
        !is_cancelled && ask_until(once_more, read, is_done) != done && is_controller_silent(to_be_back);
    if (is_lost) run_.lost_controllers.set(now.controller_key(), true);
    if (place_) is_cancelled || is_lost ? run_.missing.forget(*place_) : run_.missing.forgive(*place_);
    return is_cancelled ? std::nullopt : std::optional<hal::Flashed>(false);
  }
  const auto find_fault = [&]() -> std::string {
    constexpr std::string_view in_use = names::ATTR_VALUE_STATE_ONLINE;
    if (before_.state == in_use && now.state != in_use) return what_it_is_called(now);
    if (!before_.fault().empty() || now.fault().empty()) return "";
    return now.fault() == now.state ? what_it_is_called(now) : "Not all arrays of its controller are optimal now";
  };
  const auto is_well = [&](Status told) { return told == done && find_fault().empty(); };
  if (taken && !before_.has_failed()) download_.runs_new_firmware();  // it may answer for a while before it restarts
  MissingDevices::State state = wait_until_back(run_, *place_, !taken);
  if (state == MissingDevices::back && !is_well(ask_until(taken ? to_be_back : once_more, read, is_well)))
    state = wait_until_back(run_, *place_, !taken);  // it may have died since
  const bool may_wait = !taken && download_.may_hold_image() && !now.runs_component_firmware();
  const hal::Flashed flashed =
      state == MissingDevices::back ? hal::Flashed(taken, find_fault(), may_wait) : report_missing(now, taken, state);
  run_.missing.release(*place_);
  return flashed;
}

bool Flash::is_controller_silent(seconds patience) const {
  Megaraid_ControllerInfo info;
  return ask_until(
             patience, [&] { return ask(controller_, MegaraidCommand::controller_info, info); }, is_done) != done;
}

hal::Flashed Flash::report_missing(DunmarDrive& now, bool taken, MissingDevices::State state) const {
  const bool answers = read_drive(controller_, now) == done;
  if (state == MissingDevices::starting)
    return {false, "It isn't ready since", download_.may_hold_image() && !now.runs_component_firmware()};
  if (taken && !answers && is_controller_silent(once_more)) {
    hal::Flashed flashed(true, "It hasn't answered since, so the new firmware isn't confirmed");
    flashed.is_unconfirmed = true;
    return flashed;
  }
  const bool has_failed = answers && now.has_failed() && !before_.has_failed();
  return {false, has_failed ? what_it_is_called(now) : "It hasn't answered since", download_.may_hold_image()};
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
  const bool taken = flash.try_each_way();
  return flash.look_afterwards(drive, taken);
}

}  // namespace megaraid
