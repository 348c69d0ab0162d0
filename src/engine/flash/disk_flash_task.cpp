#include "engine/flash/disk_flash_task.hpp"

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <iterator>
#include <limits>

#include "base/ddff.hpp"
#include "base/text.hpp"
#include "engine/flash/held_package.hpp"
#include "engine/flash/waits.hpp"
#include "engine/hal/system_interface.hpp"
#include "engine/runtime/ask_until.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/version.hpp"

namespace KestroComponent {

using namespace DDFF::STATUS;
using namespace outcomes;
using hal::FlashDevice::Disk;

namespace {

bool is_immediate(const Disk& disk) { return disk.getFlashType() == Disk::FlashType::ndu; }

const char* flash_type(bool immediate) { return immediate ? "immediate" : "deferred"; }

/// The other drives of its arrays.
std::set<const Disk*> array_mates(const Disk& disk) {
  std::set<const Disk*> mates;
  for (const hal::DeviceBase* array : disk.getAssociates())
    if (array->isType(hal::TypeArray))
      for (const hal::DeviceBase* mate : array->getAssociates())
        if (const auto* const drive = dynamic_cast<const Disk*>(mate); drive && drive != &disk) mates.insert(drive);
  return mates;
}

/// One that no RAID controller stands before.
bool is_plain_nvme(const Disk& disk) {
  return disk.isType(hal::TypeNonKestroDrive) &&
         hal::StorageApiInterface::isNvmeDevice(disk.getAttr(names::ATTR_NAME_INTERFACE));
}

/// The subcommand of DOWNLOAD MICROCODE that does what the mode of WRITE BUFFER does.
int microcode_mode(int mode) { return mode == 0x07 ? 0x03 : mode == 0x05 ? 0x07 : mode; }

}  // namespace

Outcome DiskFlashTask::tryFlashDevice(hal::FlashDeviceBase& device) {
  require_node(device);
  auto* const disk = dynamic_cast<Disk*>(&device);
  if (!disk) return Outcome(InternalError) << name_of(device) << " is not a flashable device";

  const auto buffer = leading_number<std::uint32_t>(disk->getAttr(names::PhysicalDriveAttrDevBufSize));
  const std::size_t size = getFirmwareImageFor(*disk).size();
  if (buffer != 0 && buffer < size)
    logger().printf(engineering, "Device %s buffer size of %u is too small for FW image of size %zu\n",
                    disk->getID().c_str(), buffer, size);

  if (is_plain_nvme(*disk)) return tryNVMEFlash(*disk);
  const std::vector<Mode> ways = disk->getWriteBufferModeDescs();
  if (ways.empty())
    return Outcome(UnexpectedError) << "no Write Buffer modes available for "
                                    << (SystemInterface::isOnline() ? "online " : "offline ")
                                    << flash_type(is_immediate(*disk)) << " flash\n";
  const bool by_package = !disk->isType(hal::TypeNonKestroDrive) && disk->useDDFF(disk->getFlashType()),
             may_restart_unseen = leaves_array(*disk) && rewrites(*disk);  // its version shows nothing
  const Outcome outcome = by_package ? tryDDFFDiskFlash(*disk, ways) : tryDirectDiskFlash(*disk, ways);
  if (may_restart_unseen && took_firmware_) host::machine().sleep(std::chrono::seconds(4));  // it may still begin to
  return outcome;
}

bool DiskFlashTask::leaves_array(const hal::FlashDeviceBase& device) const {
  const auto* const disk = dynamic_cast<const Disk*>(&device);
  return disk && is_immediate(*disk) && !array_mates(*disk).empty();
}

std::function<MissingDevices::Readiness()> DiskFlashTask::how_to_ask(const hal::FlashDeviceBase& device) const {
  using Readiness = MissingDevices::Readiness;
  const auto* const disk = dynamic_cast<const Disk*>(&device);
  if (!disk) return {};
  const auto tree = context().system.getDeviceTree();  // keeps the drive
  if (is_plain_nvme(*disk))
    return [tree, disk]() -> Readiness {
      if (!disk->getInterface()->exists(disk->getID())) return {};
      disk->getInterface()->reenumerate(disk->getID());
      return {.answers = disk->isOk().status != names::ATTR_VALUE_STATUS_UNKNOWN};
    };
  // Not every controller passes both questions on, and some hold one for half a minute. So the version is asked first
  // where it alone has come `enough` times. An answer that gets lost decides nothing, since they are put again.
  constexpr int enough = 3, never = std::numeric_limits<int>::min();
  return [tree, disk, protocol = disk->protocol(), versions = leaves_array(*disk) ? 0 : enough]() mutable -> Readiness {
    const bool comes_first = versions >= enough;
    for (const bool is_version : {comes_first, !comes_first}) {
      const Readiness told =
          is_version ? Readiness{.answers = disk->runs("", protocol).has_value()} : disk->readiness(1);
      if (!told.answers) continue;
      versions = is_version ? versions + 1 : never;
      return told;
    }
    return {};
  };
}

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

std::string DiskFlashTask::getTargetFirmwareVersion(const hal::FlashDeviceBase& device) const {
  return confirmed_by_component(FlashTask::getTargetFirmwareVersion(device));
}

std::optional<bool> DiskFlashTask::runs_target(const Disk& disk) const {
  return disk.isNDUStatusOk(getTargetFirmwareVersion(disk));
}

bool DiskFlashTask::rewrites(const Disk& disk) const {
  return last_four(disk.firmware()) == last_four(getTargetFirmwareVersion(disk));
}

bool DiskFlashTask::activationIndeterminate(const Disk& disk, int mode) {
  return disk.isDiskType(Disk::ProtocolSAS) && disk.getAttr(names::PhysicalDriveAttrSPCRev) == "6" &&
         (mode == 0x05 || mode == 0x07) && disk.getAttr(names::PhysicalDriveAttrActivateUcode) == "0";
}

/// Such a drive doesn't run the new firmware before, however it was sent.
bool DiskFlashTask::activates_by_reset(const Disk& disk) {
  return disk.isDiskType(Disk::ProtocolSAS) && disk.getAttr(names::PhysicalDriveAttrSPCRev) == "6" &&
         disk.getAttr(names::PhysicalDriveAttrActivateUcode) == "2";
}

DiskFlashTask::Sending DiskFlashTask::send_image(const Disk& disk, ConstBytes image, const Mode& way, int mode) {
  hal::DeviceCommands& hardware = disk.commands();
  const bool immediate = is_immediate(disk), by_ata = disk.useDownloadMicrocode();
  bool may_hold_image = false;
  for (int attempt = 1;; ++attempt) {
    const hal::ImageSent sent =
        by_ata ? hardware.ATA_DownloadMicrocode(disk.getID(), image, mode, immediate)
               : hardware.SCSI_WriteBuffer(disk.getID(), image, mode, way.mode_specific, immediate);
    may_hold_image = may_hold_image || sent || sent.all_but_last;
    took_firmware_ = took_firmware_ || sent.any;
    // One that doesn't answer may be at work with the image.
    const auto runs = sent || sent.refused ? std::optional(false) : runs_target(disk);
    const int most = by_ata ? 3 : sent.refused ? 1 : 2;
    if (sent || !runs || *runs || attempt >= most)
      return {.sent = sent, .runs_target = runs, .may_hold_image = may_hold_image};
  }
}

void DiskFlashTask::requery(const Disk& disk) const {
  const hal::DeviceBase& controller = *disk.getCtrl();
  if (!controller.isType(hal::TypeKestroArray)) return;
  const bool done = hal::succeeds([&] { return controller.commands().PerformRequeryOperation(controller.getID()); });
  logger().printf(engineering, "Requery Operation Status : %s ", done ? "success" : "failed");
}

OutcomeOr<TryAnotherWay> DiskFlashTask::flash_directly(const Disk& disk, ConstBytes image, const Mode& way,
                                                       bool at_once, bool& may_hold_image) {
  const int mode = disk.useDownloadMicrocode() ? microcode_mode(way.mode) : way.mode;
  const bool rewrites = this->rewrites(disk);
  logger().printf(logs, "Start direct %s mode 0x0%X flash : ", flash_type(at_once), mode);
  const Sending sending = send_image(disk, image, way, mode);
  const hal::ImageSent& sent = sending.sent;
  logger().printf(logs, "%s\n", result(sent));
  may_hold_image = may_hold_image || sending.may_hold_image;
  if (!sending.runs_target) return without_version(disk, DirectFlashFailed);
  // A drive that changes over at once may not answer its last command. Then only a new version shows that it took all.
  if (!sent && (!sent.may_run || !at_once || rewrites)) return TryAnotherWay();
  requery(disk);
  if (!at_once)
    return disk.isDiskType(Disk::ProtocolSATA) && mode == 0x0E ? DeferredFlashSuccessPowerCycle : DeferredFlashSuccess;
  const auto runs = sent ? runs_target(disk) : sending.runs_target;
  if (!runs) return without_version(disk, DirectFlashFailed);
  if (*runs) {
    if (!sent) logger().printf(engineering, "Ignoring failure of last (activating) command on immediate update\n");
    logger().printf(logs, "Immediate flash confirmed successfully\n");
    return ImmediateFlashSuccess;
  }
  if (sent && (activationIndeterminate(disk, mode) || activates_by_reset(disk))) {
    logger().printf(logs, "Immediate flash confirmation failed, firmware may activate on reboot\n");
    return DeferredFlashSuccessWithLog;
  }
  logger().printf(logs, "Immediate flash confirmation failed\n");
  return TryAnotherWay();
}

Outcome DiskFlashTask::without_version(const Disk& disk, const OutcomeKind& kind) {
  hides_version_ = true;
  return Outcome(kind) << name_of(disk) << " failed to flash ";
}

Outcome DiskFlashTask::tryDirectDiskFlash(const Disk& disk, const std::vector<Mode>& ways) {
  const ConstBytes image = getFirmwareImageFor(disk);
  constexpr std::size_t ata_block = 512;
  if (disk.isDiskType(Disk::ProtocolSATA) && image.size() % ata_block != 0)
    return Outcome(DirectFlashFailed) << name_of(disk) << " takes whole blocks of 512 bytes, and the image has "
                                      << std::to_string(image.size()) + " bytes";
  const bool immediate = is_immediate(disk);
  const bool at_once = disk.commands().NVME_NDU_Check(disk.getID()) || immediate;
  const bool behind_array = disk.isType(hal::TypeDrive);
  const HeldPackage held(disk);
  if (behind_array) {
    const auto before = held.ask();
    const bool cancelled = !(before && before->is(DDFF_RUNNING)) && held.set_status(DDFF_CANCELLED);
    const auto now = before ? held.ask() : before;  // one that doesn't tell would take its time again
    const bool is_free = now ? now->is_over() || !now->status : cancelled || !disk.useDDFF(Disk::FlashType::deferred);
    if (!is_free && !take_back(disk, false))
      return Outcome(DirectFlashFailed)
             << name_of(disk)
             << " might lose the new firmware at the next boot: its controller doesn't cancel "
                "other firmware that it holds for it, or doesn't tell whether it holds any";
  }

  bool may_hold_image = false;
  for (const Mode& way : ways) {
    const auto outcome = flash_directly(disk, image, way, at_once, may_hold_image);
    if (!outcome) continue;
    if (immediate && behind_array && outcome->code() == ImmediateFlashSuccess.code) held.refresh();
    return *outcome;
  }
  if (disk.isDiskType(Disk::ProtocolSATA))
    logger().printf(logs, "Quiesce disk before retrying flash, or perform flash offline\n");
  Outcome failure = Outcome(DirectFlashFailed) << name_of(disk) << " failed to flash ";
  if (may_hold_image) failure.remark(new_firmware_may_wait);
  return failure;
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
