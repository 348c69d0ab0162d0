#include "engine/flash/disk_flash_task.hpp"

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <optional>
#include <set>

#include "base/ddff.hpp"
#include "base/text.hpp"
#include "engine/flash/held_package.hpp"
#include "engine/hal/system_interface.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/version.hpp"
#include "host/host.hpp"

namespace KestroComponent {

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

  const bool behind_adapter = disk->isType(hal::TypeNonKestroDrive);
  if (!behind_adapter)
    if (const auto refusal = check_controller(*disk)) return *refusal;
  if (behind_adapter && hal::StorageApiInterface::isNvmeDevice(disk->getAttr(names::ATTR_NAME_INTERFACE)))
    return tryNVMEFlash(*disk);
  const std::vector<Mode> ways = disk->getWriteBufferModeDescs();
  if (ways.empty())
    return Outcome(UnexpectedError) << "no Write Buffer modes available for "
                                    << (SystemInterface::isOnline() ? "online " : "offline ")
                                    << flash_type(is_immediate(*disk)) << " flash\n";
  const bool by_package = !behind_adapter && disk->useDDFF(disk->getFlashType());
  return by_package ? tryDDFFDiskFlash(*disk, ways) : tryDirectDiskFlash(*disk, ways);
}

OutcomeOr<MayBeFlashed> DiskFlashTask::check_controller(const Disk& disk) const {
  const auto answer = HeldPackage(disk).ask();
  if (answer && answer->status & DDFF::STATUS::DDFF_ERROR)
    logger().printf(logs | ComponentLogger::terminal,
                    "The last firmware that its controller had for this drive couldn't be installed\n");
  const std::set<const Disk*> mates = array_mates(disk);
  const auto busy = std::ranges::find_if(at_work_, [&](const Disk* other) { return mates.contains(other); });
  if (busy == at_work_.end() && !(answer && answer->is_running())) return MayBeFlashed();
  const bool ignored = context().options.hasOpt("force-ignore-bad-dev-status");
  const std::string who = busy == at_work_.end() ? "it" : (*busy)->title() + " of the same array";
  logger().printf(logs, "The controller of %s is still flashing %s%s\n", disk.title().c_str(), who.c_str(),
                  ignored ? ", ignoring..." : "");
  if (ignored) return MayBeFlashed();
  return Outcome(FlashNotAllowed, "Its controller is still flashing " + who + ". Don't reboot the host yet");
}

Outcome DiskFlashTask::withdraw(hal::FlashDeviceBase& device, Outcome refusal) {
  auto* const disk = dynamic_cast<Disk*>(&device);
  if (!disk || disk->isType(hal::TypeNonKestroDrive)) return refusal;
  if (!HeldPackage(*disk).cancel_if_waiting()) refusal.remark(new_firmware_may_wait);
  for (const Disk* other : array_mates(*disk)) {
    const std::string title = other->title(),
                      waiting{trimmed(other->getAttr(names::PhysicalDriveAttrDeferredFirmware))};
    if (std::erase(queued_, other) != 0) {
      const bool cancelled = HeldPackage(*other).cancel_if_waiting();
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

Outcome DiskFlashTask::reconsider(hal::FlashDeviceBase& device, Outcome outcome, const Outcome& problem) {
  const auto queued = std::ranges::find(queued_, &device);
  if (queued == queued_.end() || !HeldPackage(**queued).cancel()) return outcome;
  queued_.erase(queued);
  return withdraw(device, problem);
}

std::string DiskFlashTask::getTargetFirmwareVersion(const hal::FlashDeviceBase& device) const {
  return confirmed_by_component(FlashTask::getTargetFirmwareVersion(device));
}

bool DiskFlashTask::runs_target(const Disk& disk) const { return disk.isNDUStatusOk(getTargetFirmwareVersion(disk)); }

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

hal::ImageSent DiskFlashTask::send_image(const Disk& disk, ConstBytes image, const Mode& way, int mode) {
  hal::DeviceCommands& hardware = disk.commands();
  const bool immediate = is_immediate(disk);
  if (!disk.useDownloadMicrocode())
    return hardware.SCSI_WriteBuffer(disk.getID(), image, mode, way.mode_specific, immediate);
  hal::ImageSent sent;
  for (int attempt = 0; attempt < 3 && !sent; ++attempt) {
    const hal::ImageSent before = sent;  // a drive that changed over then may take no more
    sent = hardware.ATA_DownloadMicrocode(disk.getID(), image, mode, immediate);
    sent.all_but_last = sent.all_but_last || before.all_but_last;
    sent.may_run = sent.may_run || before.may_run;
  }
  return sent;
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
  const hal::ImageSent sent = send_image(disk, image, way, mode);
  logger().printf(logs, "%s\n", result(sent));
  may_hold_image = may_hold_image || sent || sent.all_but_last;
  // A drive that changes over at once may not answer its last command. Then only a new version shows that it took all.
  if (!sent && (!sent.may_run || !at_once || rewrites)) return TryAnotherWay();
  requery(disk);
  if (!at_once)
    return disk.isDiskType(Disk::ProtocolSATA) && mode == 0x0E ? DeferredFlashSuccessPowerCycle : DeferredFlashSuccess;
  if (runs_target(disk)) {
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
    auto answer = held.ask();
    const bool is_running = answer && answer->is_running(),
               cancelled = !is_running && held.set_status(DDFF::STATUS::DDFF_CANCELLED);
    if (answer) answer = held.ask();  // one that doesn't tell would take its time again
    if (answer ? answer->is_waiting() : !cancelled && disk.useDDFF(Disk::FlashType::deferred))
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
  const bool rewrites = this->rewrites(disk);
  logger().printf(logs, "Write DDFF buffer to disk : ");
  const bool written = disk.commands().BMIC_WriteDeferredUpdate(disk.getID(), package);
  logger().printf(logs, "%s\n", result(written));
  if (!written) return Outcome(CommandFailure) << identity_of(disk) << " failed BMIC WriteDeferredUpdate";
  logger().printf(logs, "Set DDFF buffer state to PENDING : ");
  const PeriodGuard patience(*this, MAX_HEARTBEAT_PERIOD_FOR_FLASH);  // it may answer only when the drive is flashed
  const bool pending = held.set_status(DDFF::STATUS::DDFF_PENDING);
  logger().printf(logs, "%s\n", result(pending));
  if (!is_immediate(disk)) return pending ? check_queued_package(disk) : TryAnotherWay();
  // While the controller installs this one, another package or an end to it would come in its way. It may need a moment
  // to begin.
  held.ask(DDFF::STATUS::DDFF_LOADING | DDFF::STATUS::DDFF_PENDING, std::chrono::seconds(30));
  const auto end = held.ask(DDFF::STATUS::DDFF_RUNNING, std::chrono::minutes(5));
  const bool is_running = end && end->is_running();
  const bool has_failed = end && !is_running && end->status != DDFF::STATUS::DDFF_SUCCESS &&
                          (!pending || (rewrites && end->status & DDFF::STATUS::DDFF_ERROR));
  if (has_failed) return TryAnotherWay();
  if (!is_running && (end || (pending && !rewrites)) && runs_target(disk)) {
    logger().printf(logs, "Immediate DDFF flash confirmed successfully\n");
    return ImmediateFlashSuccess;
  }
  if (!end || is_running) {
    at_work_.push_back(&disk);
    return Outcome(DDFFFlashFailed) << name_of(disk)
                                    << (end ? " is still being flashed by its controller. Don't reboot the host yet"
                                            : " may still be being flashed: its controller doesn't tell. Don't reboot "
                                              "the host yet");
  }
  const auto answer = activationIndeterminate(disk, mode) ? held.ask() : std::nullopt;
  if (answer && answer->is_accepted()) {
    logger().printf(logs, "Immediate DDFF flash confirmation failed, firmware may activate on reboot\n");
    return DeferredFlashSuccessWithLog;
  }
  logger().printf(logs, "Immediate DDFF flash confirmation failed\n");
  return TryAnotherWay();
}

OutcomeOr<TryAnotherWay> DiskFlashTask::check_queued_package(const Disk& disk) const {
  const auto answer = HeldPackage(disk).ask();
  if (!answer) return Outcome(CommandFailure) << identity_of(disk) << " failed BMIC SenseDeferredUpdateStatus";
  if (!answer->is_complete)
    return Outcome(UnexpectedError) << identity_of(disk) << " truncated SenseDeferredUpdateStatus buffer";
  if (answer->is_whole_package) return DeferredFlashSuccess;
  const std::string target =
      getTargetFirmwareVersion(disk).substr(0, sizeof payload::DDFF_REQUEST::sComponentROMVersion);
  if (!answer->is_accepted() || answer->version != trimmed(target)) {
    logger().printf(logs, "The controller won't install the firmware: it tells status 0x%X of version %s\n",
                    answer->status, answer->version.c_str());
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
    if (!outcome) continue;
    if ((*outcome)->counts_as == ComponentLogger::flash_failed) return without_package(disk, *outcome);
    if (!is_immediate(disk)) queued_.push_back(&disk);
    return *outcome;
  }
  return without_package(disk, Outcome(DDFFFlashFailed) << name_of(disk) << " failed to flash ");
}

/// The controller may hold the package all the same, and would install what is said to have failed.
Outcome DiskFlashTask::without_package(const Disk& disk, Outcome failure) const {
  const bool is_at_work = std::ranges::count(at_work_, &disk) != 0;
  if (!is_at_work && !HeldPackage(disk).cancel()) failure.remark(new_firmware_may_wait);
  return failure;
}

}  // namespace KestroComponent
