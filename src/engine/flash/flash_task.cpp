#include "engine/flash/flash_task.hpp"

#include <syslog.h>

#include <algorithm>
#include <utility>

#include "base/text.hpp"
#include "engine/flash/waits.hpp"
#include "engine/runtime/common_time.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/files.hpp"
#include "engine/runtime/signals.hpp"
#include "engine/xml/firmware_image_finder.hpp"

namespace KestroComponent {

using hal::FlashDeviceBase;
using namespace Extensions;
using namespace outcomes;

namespace {

constexpr char rule[] = "===========================================================\n";

/// What a device says of itself is made of attributes, and those can't be read while a driver hangs.
std::string text_or_id(const FlashDeviceBase& device, std::string (FlashDeviceBase::*text)() const) {
  try {
    return (device.*text)();
  } catch (const hal::StorageApiInterface::BusyException&) {
    return device.getID();
  }
}

std::string with_type(const std::string& name, const FlashDeviceBase& device) {
  std::string text = "Device " + name;
  hal::succeeds([&] {
    text += " of type " + std::to_string(device.type());
    return true;
  });
  return text;
}

MissingDevices::Arrays arrays_of(const FlashDeviceBase& device) {
  MissingDevices::Arrays arrays;
  for (const hal::DeviceBase* array : device.getAssociates())
    if (array->isType(hal::TypeArray)) arrays.insert(array->getID());
  return arrays;
}

/// What the work comes to, also when it throws.
template <class Work>
Outcome outcome_of(Work&& work) try {
  return work();
} catch (const InternalErrorException& error) {
  return {InternalError, error.getMessage()};
} catch (const std::exception& error) {
  return {UnexpectedError, error.what()};
}

}  // namespace

FlashTask::FlashTask(std::shared_ptr<RunContext> run, Devices devices)
    : SafeTask(MAX_HEARTBEAT_PERIOD),
      run_(std::move(run)),
      tree_(run_->system.getDeviceTree()),
      devices_(std::move(devices)) {
  for (const FlashDeviceBase* device : devices_) {
    const hal::DeviceBase* const controller = device->getCtrl();
    chosen_[device] = {Identity::of(*device), device->title(),
                       controller && controller != device && controller->isType(hal::TypeKestroArray)};
  }
}

void FlashTask::run() {
  const bool idle = devices_.empty() || StopSignals::last();
  const BackgroundActivityControl pause(idle ? nullptr : devices_.front()->getCtrl(), run_->paused_controllers);
  for (FlashDeviceBase* device : devices_) {
    try {
      const Outcome outcome = outcome_of([&] { return flash(*device); });
      report_end(*device, outcome);
      logger().logEvent(outcome->counts_as);  // if a driver hangs before, it counts as failed
    } catch (const std::exception& error) {
      logger().printf(terminal_errors, "Unexpected exception in FlashTask::run(): %s\n", error.what());
      worst_.add(UnexpectedError);
    }
    ++finished_;
  }
}

Outcome FlashTask::flash(FlashDeviceBase& device) {
  const std::string& title = chosen_.at(&device).title;
  took_firmware_ = hides_version_ = is_silent_ = false;
  if (StopSignals::last()) return cancel(*run_, title);
  allow(MAX_HEARTBEAT_PERIOD_FOR_REENUMERATE);
  // The device's description would ask its controller, too.
  if (is_controller_lost(device) && !finds_controller(device))
    return Outcome(FlashNotAllowed) << title + ": its controller doesn't answer";
  report_begin(device);
  MissingDevices::Device known{.title = title};
  const auto refusal = prepare(device, known);
  if (StopSignals::last()) return cancel(*run_, title);
  if (refusal) return *refusal;
  MissingDevices& missing = run_->missing;
  const MissingDevices::Place place = missing.add(std::move(known));
  Outcome outcome = outcome_of([&] { return tryFlashDevice(device); });
  using enum MissingDevices::State;
  const bool has_failed = outcome->counts_as == ComponentLogger::flash_failed;
  const auto wait = [&] { return took_firmware_ ? wait_until_back(*run_, place, has_failed) : back; };
  MissingDevices::State state = wait();
  const std::string problem = state == silent ? "" : look_afterwards(device, has_failed || state != back);
  if (state == back && !problem.empty()) state = wait();  // it may have died since
  judge(device, state, outcome);
  if (state != silent && !problem.empty()) outcome.remark(problem);
  if (took_firmware_)
    missing.release(place);
  else if (has_failed && !is_controller_lost(device))
    missing.forgive(place);
  else
    missing.forget(place);
  return outcome;
}

OutcomeOr<MayBeFlashed> FlashTask::prepare(FlashDeviceBase& device, MissingDevices::Device& known) {
  const auto start = host::machine().steady_now();
  const MissingDevices::Arrays arrays = arrays_of(device);
  if (const auto refusal = wait_for_others(*run_, known.title, arrays)) {
    run_->lost_controllers.set(device.getCtrl()->getID(), !finds_controller(device));  // it may be why they are silent
    return refusal;
  }
  if (const auto refusal = wait_for_controller(device)) return refusal;
  if (leaves_array(device)) known.arrays = arrays;
  known.ask = how_to_ask(device);
  if (known.ask) known.before = come_to_answer(*run_, known.ask, !known.arrays.empty(), std::chrono::seconds(5));
  if (!known.before.answers) known.ask = nullptr;  // its silence would tell nothing
  const auto refusal = look(device, to_be_back - (host::machine().steady_now() - start), When::before_flash, [&] {
    const auto problem = checkDevice(device);
    return problem ? problem : judge_again(*run_, chosen_.at(&device).identity, device);
  });
  const bool is_final = refusal && (*refusal)->code == FlashNotAllowed.code && !StopSignals::last();
  return is_final ? withdraw(device, *refusal) : refusal;
}

void FlashTask::judge(const FlashDeviceBase& device, MissingDevices::State state, Outcome& outcome) {
  const bool has_failed = outcome->counts_as == ComponentLogger::flash_failed;
  is_silent_ = state == MissingDevices::silent;
  const bool is_controller = device.getCtrl() == &device;
  if (is_silent_ && (is_controller || !finds_controller(device)))
    run_->lost_controllers.set(device.getCtrl()->getID(), true);
  if (is_controller) {  // its firmware is to run after the reboot, and may yet
    if (is_silent_ && outcome->counts_as == DeferredFlashSuccess.counts_as)
      outcome = Outcome(RebootAdvised, outcome.text());
    return;
  }
  if (state != MissingDevices::back && !has_failed)
    outcome = Outcome(FlashFailed) << name_of(device) << " failed to flash ";
  if (is_silent_) outcome.remark("It hasn't answered since");
  if (hides_version_ && !is_silent_) outcome.remark("It doesn't tell its version");
  if (state == MissingDevices::starting) outcome.remark("It isn't ready since");
  if (hides_version_ || (is_silent_ && !has_failed)) outcome.remark(new_firmware_may_wait);
}

void FlashTask::require_node(const FlashDeviceBase& device) {
  if (!device.getInterface() || !device.getCtrl() || !device.getCtrl()->getInterface())
    throw InternalErrorException() << "Invalid NULL device node or HW interface\n";
}

std::string FlashTask::name_of(const FlashDeviceBase& device) {
  return with_type(text_or_id(device, &FlashDeviceBase::title), device);
}

std::string FlashTask::identity_of(const FlashDeviceBase& device) { return with_type(device.getID(), device); }

void FlashTask::report_begin(const FlashDeviceBase& device) const {
  require_node(device);
  const std::string title = device.title(), model = device.model(), firmware = device.firmware(),
                    target = getTargetFirmwareVersion(device);
  logger().printf(terminal, "Flashing %s [ %s -> %s ]\n", title.c_str(), firmware.c_str(), target.c_str());
  logger().printf(engineering, "\n%s%sFlashing device: %s\n%s", rule, rule, device.toStr().c_str(), rule);
  logger().printf(summary, "%s Begin flash\nModel: %s\nLocation: %s\nCurrent firmware %s, flashing to %s\n",
                  CommonTime().toStr().c_str(), model.c_str(), title.c_str(), firmware.c_str(), target.c_str());
  syslog(LOG_ERR, "Location of %s ", title.c_str());
  syslog(LOG_ERR, "Updating %s Drive Model from current firmware %s to %s firmware version", model.c_str(),
         firmware.c_str(), target.c_str());
  closelog();
}

bool FlashTask::finds_controller(const FlashDeviceBase& device) {
  if (!chosen_.at(&device).is_behind_array) return true;
  return device.commands().BMIC_Answers(device.getCtrl()->getID());
}

OutcomeOr<MayBeFlashed> FlashTask::look(const FlashDeviceBase& device, std::chrono::steady_clock::duration patience,
                                        When when, const std::function<OutcomeOr<MayBeFlashed>()>& find_problem) {
  const auto* const controller = dynamic_cast<const hal::FlashDevice::Ctrl*>(device.getCtrl());
  bool is_silent = false;
  const auto problem = ask_until(
      patience,
      [&]() -> OutcomeOr<MayBeFlashed> {
        is_silent = !finds_controller(device);
        if (is_silent) return Outcome(FlashNotAllowed) << "Its controller doesn't answer.";
        const auto found = find_problem();
        is_silent = found && controller && controller->is_silent();
        return found;
      },
      [&, looks = 0](const auto& found) mutable {
        const bool is_cancelled = when == When::before_flash && StopSignals::last();
        return !found || is_cancelled || (!is_silent && when != When::after_restart && ++looks > 1);
      });
  if (controller) run_->lost_controllers.set(controller->getID(), is_silent);
  return problem;
}

OutcomeOr<MayBeFlashed> FlashTask::checkDevice(FlashDeviceBase& device) {
  require_node(device);
  const std::string& title = chosen_.at(&device).title;  // a device that is gone tells none
  device.refresh();
  if (!device.getInterface()->exists(device.getID())) {
    logger().printf(engineering, "Device %s is no longer detected on system\n", title.c_str());
    return Outcome(FlashNotAllowed) << "Device is no longer detected on system.";
  }
  if (const auto refusal = check_status(device, title)) return refusal;
  if (const auto refusal = check_serial_number(device)) return refusal;
  return check_relatives(device);
}

OutcomeOr<MayBeFlashed> FlashTask::check_status(const FlashDeviceBase& device, const std::string& title) const {
  hal::Health health = device.isOk();
  if (health) health = device.areParentsOk();  // its controller may have been locked since
  if (health) return MayBeFlashed();
  const std::string unwell = health.device == &device ? title : health.device->title();
  if (run_->ignores("Status of the device " + unwell + " is now " + health.status, engineering, " but ignoring...."))
    return MayBeFlashed();
  return Outcome(FlashNotAllowed) << (health.device == &device ? "The device status is no longer OK."
                                                               : "The status of " + unwell + " is no longer OK.");
}

OutcomeOr<MayBeFlashed> FlashTask::check_serial_number(const FlashDeviceBase& device) const {
  const Identity &chosen = chosen_.at(&device).identity, now = Identity::of(device);
  const std::string &expected = chosen.serial_number, &current = now.serial_number;
  if (current == expected) return MayBeFlashed();
  logger().printf(engineering, "Device %s serial number mismatch: expected <%s> but was <%s>\n", device.title().c_str(),
                  expected.c_str(), current.c_str());
  if (!now.has_serial_number_of(chosen)) return Outcome(FlashNotAllowed) << "The device's serial number has changed.";
  logger().printf(engineering, expected.find(current) != expected.npos
                                   ? "The device's serial number has been truncated.\n"
                                   : "The device's serial number has changed.\n");
  return MayBeFlashed();
}

OutcomeOr<MayBeFlashed> FlashTask::check_relatives(const FlashDeviceBase& device) const {
  hal::Health health = device.areAssociatesOk();
  if (health) health = device.areAcquaintancesOk();
  if (health || run_->ignores("Status of device " + device.title() + " associate is now " + health.status, engineering))
    return MayBeFlashed();
  return Outcome(FlashNotAllowed) << "Usually this is because an Array/LUN has become degraded.";
}

std::string FlashTask::look_afterwards(FlashDeviceBase& device, bool has_failed) try {
  const bool waits = waits_for_boot(device);
  const When when = has_failed || waits ? When::after_flash : When::after_restart;
  const auto problem = look(device, to_be_back, when, [&] { return checkDevice(device); });
  if (!problem) return "";
  return std::string(problem->reason()) + (waits ? " The drive's new firmware still waits for the reboot." : "");
} catch (const std::exception&) {  // the flash itself has ended
  return "";
}

void FlashTask::report_end(FlashDeviceBase& device, const Outcome& outcome) {
  if (outcome->code == FlashingInterrupt.code) return keep(device, outcome);
  try {
    require_node(device);
    std::string text(trimmed(outcome.text()));
    if (!text.empty()) text += "\n";
    logger().printf(logs, "%s Complete flash, status %d\n%s", CommonTime().toStr().c_str(), outcome->code,
                    text.c_str());
    const std::string description = is_controller_lost(device) || is_silent_
                                        ? chosen_.at(&device).title
                                        : text_or_id(device, &FlashDeviceBase::toStr);
    logger().printf(engineering, "\n%sCompleted flash of device: %s %s%s%s", rule, description.c_str(), text.c_str(),
                    rule, rule);
    logger().printf(terminal, "%s", text.c_str());
    keep(device, outcome);
  } catch (const std::exception&) {
    worst_.add(outcome);
    worst_.remark("Error occurred while reporting flash end");
    logger().printf(engineering, "%s\n", worst_.text().c_str());
  }
}

void FlashTask::keep(FlashDeviceBase& device, const Outcome& outcome) {
  device << outcome.text();
  if (outcome.code() > worst_.code()) logger().printf(engineering, "Escalating flash error status\n");
  worst_.add(outcome);
}

std::string FlashTask::getFirmwareFileFor(const FlashDeviceBase& device) const {
  return FirmwareImageFinder(run_->directory)[device];
}

std::string FlashTask::getTargetFirmwareVersion(const FlashDeviceBase& device) const {
  const std::string version = FirmwareImageFinder::getImageVersion(getFirmwareFileFor(device));
  return version.empty() ? run_->component.getVersion() : version;
}

std::string FlashTask::confirmed_by_component(const std::string& version) const {
  const std::string expected = run_->component.getVersion();
  if (version == expected) return version;
  throw InternalErrorException() << "Firmware file version mismatch with configuration XML file\n"
                                 << "Expecting " << expected << " but was " << version;
}

hal::DeviceCommands::ConstBytes FlashTask::getFirmwareImageFor(const FlashDeviceBase& device) {
  try {
    load_image(device);
  } catch (const std::exception&) {
    logger().printf(engineering, "WARNING: First attempt to read/decode FW failed! Trying again...\n");
    load_image(device);
  }
  return bytes_in(image_);
}

void FlashTask::load_image(const FlashDeviceBase& device) {
  const std::string path = getFirmwareFileFor(device);
  if (path.empty())
    throw InternalErrorException() << "The package has no firmware image for the model " << device.flashModel();
  if (!FileManager::FileInterface::exists(path)) throw InternalErrorException() << "Failed to find FW Image " << path;
  logger().printf(engineering, "Using firmware image %s\n", path.c_str());
  if (path == image_file_) return;
  image_file_.clear();
  image_ = FileManager::FileHandler(path, FileManager::FileHandler::Mode::read).read().value_or("");
  if (image_.empty()) throw InternalErrorException() << "Failed to read FW Image";
  image_file_ = path;
}

std::string FlashTask::toStr() const {
  std::vector<std::string> titles;
  for (const FlashDeviceBase* device : devices_) titles.push_back(chosen_.at(device).title);
  return "[" + Container::join(titles, "\n         ") + "]: " + std::to_string(worst_.code()) + "\n  " +
         String::replaceAll(trimmed(worst_.text()), "\n", "\n  ") + "\n";
}

}  // namespace KestroComponent
