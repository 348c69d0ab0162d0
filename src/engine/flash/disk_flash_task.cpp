#include "engine/flash/disk_flash_task.hpp"

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <optional>

#include "base/ddff.hpp"
#include "base/text.hpp"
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

/// Of a package that the drive's controller holds.
bool set_package_status(const Disk& disk, std::uint32_t status) {
  return hal::succeeds([&] { return disk.commands().BMIC_SetDeferredUpdateStatus(disk.getID(), status); });
}

using PackageStatus = payload::SENSE_DEFERRED_UPDATE_STATUS;

/// Some controllers answer with the whole package, which tells no status.
std::uint32_t status_in(const hal::DeviceCommands::Bytes& answer) {
  if (DDFF::is_whole_package(answer)) return DDFF::STATUS::DDFF_UNKNOWN;
  return record_at<PackageStatus>(answer).DDFFStatus.dwStatus;
}

/// What the drive's controller tells of its package, when it is done with what `busy` stands for or the time is over.
std::optional<hal::DeviceCommands::Bytes> package_status(const Disk& disk,
                                                         std::uint32_t busy = DDFF::STATUS::DDFF_LOADING,
                                                         int seconds = 4) {
  for (;; --seconds) {
    const auto answer = disk.commands().BMIC_SenseDeferredUpdateStatus(disk.getID());
    if (!answer || status_in(*answer) != busy || seconds == 0) return answer;
    host::machine().sleep(std::chrono::seconds(1));
  }
}

/// Whether the controller will install the package, as far as it tells.
bool is_waiting(const hal::DeviceCommands::Bytes& answer) {
  using namespace DDFF::STATUS;
  return status_in(answer) & (DDFF_PENDING | DDFF_RUNNING | DDFF_PAUSED);
}

/// The same, or has done it.
bool is_accepted(const hal::DeviceCommands::Bytes& answer) {
  return DDFF::is_whole_package(answer) || is_waiting(answer) || status_in(answer) & DDFF::STATUS::DDFF_SUCCESS;
}

/// Has a controller in RAID mode look at its packages again.
void refresh_package_status(const Disk& disk) {
  hal::succeeds([&] {
    return disk.getCtrl()->getAttr(names::ATTR_NAME_CONTROLLER_MODE) == names::ATTR_VALUE_CONTROLLER_MODE_KESTROARRAY &&
           set_package_status(disk, DDFF::STATUS::DDFF_REFRESH);
  });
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

std::string DiskFlashTask::getTargetFirmwareVersion(const hal::FlashDeviceBase& device) const {
  return confirmed_by_component(FlashTask::getTargetFirmwareVersion(device));
}

bool DiskFlashTask::runs_target(const Disk& disk) const { return disk.isNDUStatusOk(getTargetFirmwareVersion(disk)); }

bool DiskFlashTask::activationIndeterminate(const Disk& disk, int mode) {
  return disk.isDiskType(Disk::ProtocolSAS) && disk.getAttr(names::PhysicalDriveAttrSPCRev) == "6" &&
         (mode == 0x05 || mode == 0x07) && disk.getAttr(names::PhysicalDriveAttrActivateUcode) == "0";
}

hal::ImageSent DiskFlashTask::send_image(const Disk& disk, ConstBytes image, const Mode& way, int mode) {
  hal::DeviceCommands& hardware = disk.commands();
  const bool immediate = is_immediate(disk);
  if (!disk.useDownloadMicrocode())
    return hardware.SCSI_WriteBuffer(disk.getID(), image, mode, way.mode_specific, immediate);
  hal::ImageSent sent;
  for (int attempt = 0; attempt < 3 && !sent; ++attempt)
    sent.all = hardware.ATA_DownloadMicrocode(disk.getID(), image, mode, immediate);
  return sent;
}

void DiskFlashTask::requery(const Disk& disk) const {
  const hal::DeviceBase& controller = *disk.getCtrl();
  if (!controller.isType(hal::TypeKestroArray)) return;
  const bool done = hal::succeeds([&] { return controller.commands().PerformRequeryOperation(controller.getID()); });
  logger().printf(engineering, "Requery Operation Status : %s ", done ? "success" : "failed");
}

OutcomeOr<TryAnotherWay> DiskFlashTask::flash_directly(const Disk& disk, ConstBytes image, const Mode& way,
                                                       bool at_once) {
  const int mode = disk.useDownloadMicrocode() ? microcode_mode(way.mode) : way.mode;
  const bool rewrites = last_four(disk.firmware()) == last_four(getTargetFirmwareVersion(disk));
  logger().printf(logs, "Start direct %s mode 0x0%X flash : ", flash_type(at_once), mode);
  const hal::ImageSent sent = send_image(disk, image, way, mode);
  logger().printf(logs, "%s\n", result(sent));
  // A drive that changes over at once may not answer its last command. Then only a new version shows that it took all.
  if (!sent && (!sent.all_but_last || !at_once || rewrites)) return TryAnotherWay();
  requery(disk);
  if (!at_once)
    return disk.isDiskType(Disk::ProtocolSATA) && mode == 0x0E ? DeferredFlashSuccessPowerCycle : DeferredFlashSuccess;
  if (runs_target(disk)) {
    if (!sent) logger().printf(engineering, "Ignoring failure of last (activating) command on immediate update\n");
    logger().printf(logs, "Immediate flash confirmed successfully\n");
    return ImmediateFlashSuccess;
  }
  if (sent && activationIndeterminate(disk, mode)) {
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
  if (behind_array) {
    const bool cancelled = set_package_status(disk, DDFF::STATUS::DDFF_CANCELLED);
    const auto status = package_status(disk);
    if (status ? is_waiting(*status) : !cancelled && disk.useDDFF(Disk::FlashType::deferred))
      return Outcome(DirectFlashFailed)
             << name_of(disk)
             << " might lose the new firmware at the next boot: its controller doesn't cancel "
                "other firmware that it holds for it, or doesn't tell whether it holds any";
  }

  for (const Mode& way : ways) {
    const auto outcome = flash_directly(disk, image, way, at_once);
    if (!outcome) continue;
    if (immediate && behind_array && outcome->code() == ImmediateFlashSuccess.code) refresh_package_status(disk);
    return *outcome;
  }
  if (disk.isDiskType(Disk::ProtocolSATA))
    logger().printf(logs, "Quiesce disk before retrying flash, or perform flash offline\n");
  return Outcome(DirectFlashFailed) << name_of(disk) << " failed to flash ";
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
  logger().printf(logs, "Write DDFF buffer to disk : ");
  const bool written = disk.commands().BMIC_WriteDeferredUpdate(disk.getID(), package);
  logger().printf(logs, "%s\n", result(written));
  if (!written) return Outcome(CommandFailure) << identity_of(disk) << " failed BMIC WriteDeferredUpdate";
  logger().printf(logs, "Set DDFF buffer state to PENDING : ");
  const PeriodGuard patience(*this, MAX_HEARTBEAT_PERIOD_FOR_FLASH);  // it may answer only when the drive is flashed
  const bool pending = set_package_status(disk, DDFF::STATUS::DDFF_PENDING);
  logger().printf(logs, "%s\n", result(pending));
  if (!is_immediate(disk)) return pending ? check_queued_package(disk) : TryAnotherWay();
  // While the controller installs this one, another package or an end to it would come in its way.
  const auto installed = package_status(disk, DDFF::STATUS::DDFF_RUNNING, 300);
  const std::uint32_t status_now = status_in(installed.value_or(hal::DeviceCommands::Bytes()));
  const bool still_busy = status_now == DDFF::STATUS::DDFF_RUNNING;
  if (!pending && !still_busy && status_now != DDFF::STATUS::DDFF_SUCCESS) return TryAnotherWay();
  if (runs_target(disk)) {
    logger().printf(logs, "Immediate DDFF flash confirmed successfully\n");
    return ImmediateFlashSuccess;
  }
  if (still_busy) return Outcome(UnconfirmedFlash) << name_of(disk) << " is still being flashed by its controller";
  const auto status = activationIndeterminate(disk, mode) ? package_status(disk) : std::nullopt;
  if (status && is_accepted(*status)) {
    logger().printf(logs, "Immediate DDFF flash confirmation failed, firmware may activate on reboot\n");
    return DeferredFlashSuccessWithLog;
  }
  logger().printf(logs, "Immediate DDFF flash confirmation failed\n");
  return TryAnotherWay();
}

OutcomeOr<TryAnotherWay> DiskFlashTask::check_queued_package(const Disk& disk) const {
  const auto answer = package_status(disk);
  if (!answer) return Outcome(CommandFailure) << identity_of(disk) << " failed BMIC SenseDeferredUpdateStatus";
  constexpr std::size_t version_end =
      offsetof(PackageStatus, DDFFREquest) + offsetof(payload::DDFF_REQUEST, sMinimumEngineVersion);
  if (answer->size() < version_end)
    return Outcome(UnexpectedError) << identity_of(disk) << " truncated SenseDeferredUpdateStatus buffer";
  if (DDFF::is_whole_package(*answer)) return DeferredFlashSuccess;
  const auto held = record_at<PackageStatus>(*answer);
  const std::string_view version = trimmed(field_text(held.DDFFREquest.sComponentROMVersion));
  const std::string target = getTargetFirmwareVersion(disk).substr(0, sizeof held.DDFFREquest.sComponentROMVersion);
  if (!is_accepted(*answer) || version != trimmed(target)) {
    logger().printf(logs, "The controller won't install the firmware: it tells status 0x%X of version %s\n",
                    held.DDFFStatus.dwStatus.value(), std::string(version).c_str());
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
    // The controller may have it all the same, and would install what is said to have failed.
    if ((*outcome)->counts_as == ComponentLogger::flash_failed) set_package_status(disk, DDFF::STATUS::DDFF_CANCELLED);
    return *outcome;
  }
  set_package_status(disk, DDFF::STATUS::DDFF_CANCELLED);
  return Outcome(DDFFFlashFailed) << name_of(disk) << " failed to flash ";
}

}  // namespace KestroComponent
