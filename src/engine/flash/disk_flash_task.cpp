#include "engine/flash/disk_flash_task.hpp"

#include <chrono>
#include <cstddef>
#include <limits>

#include "base/text.hpp"
#include "engine/flash/held_package.hpp"
#include "engine/hal/system_interface.hpp"
#include "engine/runtime/version.hpp"
#include "host/host.hpp"

namespace KestroComponent {

using namespace DDFF::STATUS;
using namespace outcomes;
using hal::FlashDevice::Disk;

namespace {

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

std::set<const Disk*> DiskFlashTask::array_mates(const Disk& disk) {
  std::set<const Disk*> mates;
  for (const hal::DeviceBase* array : disk.getAssociates())
    if (array->isType(hal::TypeArray))
      for (const hal::DeviceBase* mate : array->getAssociates())
        if (const auto* const drive = dynamic_cast<const Disk*>(mate); drive && drive != &disk) mates.insert(drive);
  return mates;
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

}  // namespace KestroComponent
