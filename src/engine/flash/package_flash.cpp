// How DiskFlashTask flashes a drive through its controller, which gets a package with the image and installs it at once
// or at the next boot; and what becomes of a package that the controller still holds, or is at work with.
#include <algorithm>
#include <chrono>
#include <iterator>

#include "base/ddff.hpp"
#include "base/text.hpp"
#include "engine/flash/disk_flash_task.hpp"
#include "engine/flash/held_package.hpp"
#include "engine/flash/waits.hpp"

namespace KestroComponent {

using namespace DDFF::STATUS;
using namespace outcomes;
using hal::FlashDevice::Disk;

OutcomeOr<MayBeFlashed> DiskFlashTask::wait_for_controller(const hal::FlashDeviceBase& device) {
  const auto* const disk = dynamic_cast<const Disk*>(&device);
  if (!disk || disk->isType(hal::TypeNonKestroDrive)) return MayBeFlashed();
  std::vector<const Disk*> drives = {disk};
  std::ranges::copy(array_mates(*disk), std::back_inserter(drives));
  const auto find_busy = [&]() -> const Disk* {
    int silences = 0;  // the look at the drive will find whether its controller answers
    for (const Disk* drive : drives) {
      if (settled_.contains(drive) && !at_work_.contains(drive)) continue;
      const auto is_busy = ask_until(
          once_more, [&] { return is_at_work(*drive, drive == disk); },
          [](const auto& told) { return told.has_value(); });
      if (is_busy == true) return drive;
      if (is_busy)
        settled_.insert(drive);
      else if (++silences == 2)
        break;
    }
    return nullptr;
  };
  const Disk* const busy = wait_long(context(), find_busy, find_busy());
  if (!busy) return MayBeFlashed();
  const std::string who = busy == disk ? "it" : busy->title() + " of the same array";
  const std::string why = "Its controller is still flashing " + who;
  if (context().ignores(disk->title() + ": " + why, logs)) return MayBeFlashed();
  return Outcome(FlashNotAllowed, why + ". Don't reboot the host yet");
}

std::optional<bool> DiskFlashTask::is_at_work(const Disk& disk, bool is_next) {
  const auto answer = HeldPackage(disk).ask();
  if (answer && answer->is(DDFF_RUNNING)) at_work_.insert(&disk);
  if (at_work_.contains(&disk) && !(answer && answer->is_over())) return true;
  if (!answer) return std::nullopt;
  if (is_next && answer->is(DDFF_ERROR))
    logger().printf(everywhere, "The last firmware that its controller had for this drive couldn't be installed\n");
  at_work_.erase(&disk);
  return false;
}

bool DiskFlashTask::take_back(const Disk& disk, bool is_ours) {
  return !is_controller_lost(disk) && !at_work_.contains(&disk) && HeldPackage(disk).take_back(is_ours);
}

Outcome DiskFlashTask::withdraw(hal::FlashDeviceBase& device, Outcome refusal) {
  auto* const disk = dynamic_cast<Disk*>(&device);
  if (!disk || disk->isType(hal::TypeNonKestroDrive)) return refusal;
  if (!take_back(*disk, false)) refusal.remark(new_firmware_may_wait);
  for (const Disk* other : array_mates(*disk)) {
    const std::string title = other->title(),
                      waiting{trimmed(other->getAttr(names::PhysicalDriveAttrDeferredFirmware))};
    if (queued_.erase(other) != 0) {
      const bool cancelled = take_back(*other, true);
      logger().recount(DeferredFlashSuccess.counts_as, FlashNotAllowed.counts_as);
      refusal.remark("The flash of " + title + ", of the same array, " +
                     (cancelled ? "was cancelled, too" : "couldn't be cancelled: the next reboot activates it"));
    } else if (!waiting.empty() && waiting != other->firmware()) {
      refusal.remark("Its controller holds firmware " + waiting + " for " + title +
                     ", of the same array, which this run didn't send");
    }
  }
  return refusal;
}

bool DiskFlashTask::waits_for_boot(const hal::FlashDeviceBase& device) const {
  return queued_.contains(dynamic_cast<const Disk*>(&device));
}

DDFFPackage DiskFlashTask::build_package(const Disk& disk, const std::vector<Mode>& ways, int mode) {
  const bool small_table = disk.getCtrl()->getAttr(names::CtrlAttr4KiBZephal) == "0";
  const bool immediate = is_immediate(disk);
  logger().printf(logs, "Build %s mode 0x0%X DDFF buffer: ", flash_type(immediate), mode);
  const ConstBytes image = getFirmwareImageFor(disk);
  DDFFPackage package(disk, {.component = context().component.getFilename(),
                             .version = getTargetFirmwareVersion(disk),
                             .image = image,
                             .mode = mode,
                             .immediate = immediate,
                             .tableLimit = small_table ? DDFF::small_table : DDFF::large_table});
  if (package.wbMode() != mode) {
    logger().printf(logs, "Write Buffer mode changed to 0x0%X to meet DDFF instruction limit", package.wbMode());
    if (std::ranges::find(ways, package.wbMode(), &Mode::mode) == ways.end())
      logger().printf(logs, "Write Buffer mode 0x0%X is potentially unsupported by drive", package.wbMode());
  }
  logger().printf(logs, "success\n");
  logger().printf(engineering, "%s", package.dump().c_str());
  return package;
}

OutcomeOr<TryAnotherWay> DiskFlashTask::queue_package(const Disk& disk, ConstBytes package, int mode) {
  const HeldPackage held(disk);
  logger().printf(logs, "Write DDFF buffer to disk : ");
  // Before it is told what to do with the package, the controller takes it again.
  const bool written =
      ask_until(once_more, [&] { return disk.commands().BMIC_WriteDeferredUpdate(disk.getID(), package); });
  logger().printf(logs, "%s\n", result(written));
  if (!written)
    return without_package(disk, Outcome(CommandFailure) << identity_of(disk) << " failed BMIC WriteDeferredUpdate");
  logger().printf(logs, "Set DDFF buffer state to PENDING : ");
  const PeriodGuard patience(*this, MAX_HEARTBEAT_PERIOD_FOR_FLASH);  // it may answer only when the drive is flashed
  took_firmware_ = is_immediate(disk);
  const bool pending = held.set_status(DDFF_PENDING);
  logger().printf(logs, "%s\n", result(pending));
  if (is_immediate(disk)) return wait_for_installation(disk, pending, mode);
  const auto outcome = check_queued_package(disk, pending);
  if (!outcome) return outcome;
  if ((*outcome)->counts_as == ComponentLogger::flash_failed) return without_package(disk, *outcome);
  queued_.insert(&disk);
  return outcome;
}

OutcomeOr<TryAnotherWay> DiskFlashTask::wait_for_installation(const Disk& disk, bool pending, int mode) {
  const HeldPackage held(disk);
  const bool rewrites = this->rewrites(disk);
  const auto ask = [&] { return held.ask(); };
  // Another package, or an end to this one, would come in the controller's way. It may need a while to begin.
  constexpr std::uint32_t waiting = DDFF_PENDING | DDFF_PAUSED;
  auto end = ask_until(to_be_back, ask, [&](const auto& answer) {
    return answer && answer->status && !answer->is(pending ? waiting | DDFF_LOADING : waiting);
  });
  if (end && end->is(DDFF_RUNNING))
    end = ask_until(std::chrono::minutes(5), ask,
                    [](const auto& answer) { return answer && answer->status && !answer->is(DDFF_RUNNING); });
  const bool is_told = end && end->status, is_running = end && end->is(DDFF_RUNNING), has_ended = end && end->is_over();
  // The drive's version shows how it ended. Of a drive that ran it before, the controller has to tell, and may only
  // have forgotten the package.
  const bool may_run =
      rewrites ? has_ended && !end->is(DDFF_ERROR | DDFF_CANCELLED) && (pending || end->is(DDFF_SUCCESS)) : !is_running;
  const auto runs = may_run ? runs_target(disk) : std::optional(false);
  if (runs == true) {
    logger().printf(logs, "Immediate DDFF flash confirmed successfully\n");
    return ImmediateFlashSuccess;
  }
  const auto left_at_work = [&](const char* how) {
    at_work_.insert(&disk);
    return Outcome(DDFFFlashFailed) << name_of(disk) << how << "Don't reboot the host yet";
  };
  if (is_running) return left_at_work(" is still being flashed by its controller. ");
  if (!is_told) return left_at_work(" may still be being flashed: its controller doesn't tell. ");
  if (!runs) return without_version(disk, DDFFFlashFailed);
  if (end->is(waiting | DDFF_SUCCESS) && activationIndeterminate(disk, mode)) {
    logger().printf(logs, "Immediate DDFF flash confirmation failed, firmware may activate on reboot\n");
    return DeferredFlashSuccessWithLog;
  }
  logger().printf(logs, "Immediate DDFF flash confirmation failed\n");
  if (has_ended || take_back(disk, true)) return TryAnotherWay();
  return left_at_work(" may yet be flashed: its controller has begun late, or doesn't cancel it. ");
}

OutcomeOr<TryAnotherWay> DiskFlashTask::check_queued_package(const Disk& disk, bool pending) const {
  const HeldPackage held(disk);
  const auto answer = ask_until(
      to_be_back, [&] { return held.ask(); },
      [&](const auto& told) { return told && !(pending && told->is(DDFF_LOADING)); });
  if (!answer && !pending) return Outcome(DDFFFlashFailed) << name_of(disk) << " failed to flash ";
  if (!answer) return Outcome(CommandFailure) << identity_of(disk) << " failed BMIC SenseDeferredUpdateStatus";
  if (!answer->version)
    return Outcome(UnexpectedError) << identity_of(disk) << " truncated SenseDeferredUpdateStatus buffer";
  const std::string target =
      getTargetFirmwareVersion(disk).substr(0, sizeof payload::DDFF_REQUEST::sComponentROMVersion);
  if (!answer->is(DDFF_PENDING | DDFF_RUNNING | DDFF_PAUSED | DDFF_SUCCESS) || *answer->version != trimmed(target)) {
    logger().printf(logs, "The controller won't install the firmware: it tells status 0x%X of version %s\n",
                    *answer->status, answer->version->c_str());
    return TryAnotherWay();
  }
  logger().printf(logs, "Deferred DDFF flash queued successfully\n");
  return DeferredFlashSuccess;
}

Outcome DiskFlashTask::tryDDFFDiskFlash(const Disk& disk, const std::vector<Mode>& ways) {
  for (const Mode& way : ways) {
    std::optional<DDFFPackage> package;
    try {
      package = build_package(disk, ways, way.mode);
    } catch (const std::exception& error) {
      logger().printf(logs, "failure\n");
      return Outcome(DDFFFlashFailed) << "Error when building Zephal object\n" << error.what();
    }
    const auto outcome = queue_package(disk, package->get(), way.mode);
    if (outcome) return *outcome;
  }
  return without_package(disk, Outcome(DDFFFlashFailed) << name_of(disk) << " failed to flash ");
}

/// The controller may hold the package all the same, and would install what is said to have failed.
Outcome DiskFlashTask::without_package(const Disk& disk, Outcome failure) {
  if (!take_back(disk, true)) failure.remark(new_firmware_may_wait);
  return failure;
}

}  // namespace KestroComponent
