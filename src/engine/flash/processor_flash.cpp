// How HostFlashTask flashes an enclosure processor.
#include "engine/flash/host_flash_task.hpp"
#include "host/watch.hpp"

namespace KestroComponent {

using namespace outcomes;
using hal::DeviceBase;
using hal::FlashDevice::SEP;

/// None is: one that restarts cuts off what lies behind it, and the host is at work. So its new firmware waits for a
/// reboot, and the outcome says so.
bool HostFlashTask::resets_after_flash(const SEP&) { return false; }

hal::Flashed HostFlashTask::send_image(const SEP& processor) {
  const hal::DeviceCommands::ConstBytes image = getFirmwareImageFor(processor);
  const PeriodGuard patience(*this, MAX_HEARTBEAT_PERIOD_FOR_FLASH);
  took_firmware_ = true;  // as far as anybody knows
  hal::Flashed flashed = processor.commands().SEP_Flash(processor.getID(), image, resets_after_flash(processor));
  logger().printf(logs, "%s\n", result(flashed));
  return flashed;
}

Outcome HostFlashTask::tryFlash(SEP& processor) {
  const DeviceBase& controller = *processor.getCtrl();
  const std::string id = controller.getID(), name = name_of(processor);
  hal::DeviceCommands& hardware = controller.commands();
  const bool tells_events = controller.isType(hal::TypeKestroArray);
  const auto pause = [&]() -> hal::Flashed {
    const host::MustFinish pausing;
    return tells_events ? hardware.BMIC_PauseHotplugEvents(id) : hal::Flashed(true);
  };
  const auto resume = [&] {
    const host::MustFinish resuming;
    return !tells_events || hal::succeeds([&] { return hardware.BMIC_ResumeHotplugEvents(id); });
  };
  if (const hal::Flashed paused = pause(); !paused) {
    Outcome outcome = FailedPauseHotplugEvents;
    if (!paused.remark.empty()) outcome.remark(paused.remark);
    return outcome;
  }

  hal::Flashed flashed = false;
  try {
    flashed = send_image(processor);
  } catch (const std::exception& error) {
    logger().printf(logs, "ERROR %s\n", error.what());
    if (!resume()) return FailedResumeHotplugEvents;
    throw;
  } catch (...) {  // the task was given up
    if (!resume()) logger().printf(logs, "%s\n", FailedResumeHotplugEvents.sentence);
    throw;
  }
  if (!resume()) return FailedResumeHotplugEvents;
  if (!flashed) return failure(name, flashed);
  logger().printf(logs, "SEP flash confirmed successfully\n");
  return DeferredFlashSuccess;
}

}  // namespace KestroComponent
