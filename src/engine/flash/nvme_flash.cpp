// How DiskFlashTask flashes an NVMe drive that hangs on no controller.
#include "engine/flash/disk_flash_task.hpp"
#include "engine/runtime/ask_until.hpp"

namespace KestroComponent {

using namespace outcomes;
using hal::FlashDevice::Disk;

namespace {

/// Also when the drive says that it failed, because it only wants to be reset.
bool is_taken(const hal::NvmeImageSent& sent) { return sent.succeeded || sent.wants_reset; }

}  // namespace

DiskFlashTask::Sending DiskFlashTask::send_to_nvme(const Disk& disk, ConstBytes image) {
  hal::DeviceCommands& hardware = disk.commands();
  const std::string id = disk.getID();
  const CommonLock<hal::StorageApiInterface> all_steps(*disk.getInterface());
  logger().printf(engineering, "Performing the NVME Firmware flash.... \n");
  const auto falls_silent = [&, ask = how_to_ask(disk)](const hal::NvmeImageSent& sent) {
    return !is_taken(sent) && !sent.refused && !ask_until(to_be_back, [&] { return ask().answers; });
  };
  const auto first = hardware.NVME_WriteBuffer(id, image);
  if (!first) return {.runs_target = false};
  took_firmware_ = first->any;
  // One that doesn't answer then is changing over.
  if (first->succeeded && hardware.NVME_ActivateWithoutReset(id).value_or(true)) {
    const bool is_active = disk.getAttr(names::ATTR_NAME_NVME_FW_ACTIVATION_WITHOUT_RESET_SUPPORT) ==
                           names::ATTR_VALUE_NVME_FW_ACTIVATION_WITHOUT_RESET_SUPPORT_TRUE;
    logger().printf(engineering, "Deffered update is successful\nReboot the machine to activate the firmware\n%s",
                    is_active ? "Immediate update is successful\n" : "");
    return {.sent = {.all = true}, .is_active = is_active};
  }
  if (falls_silent(*first)) return {};
  logger().printf(engineering,
                  "Failed to flash the NVME Drive\nPerforming the NVME Firmware flash using fall back mode.... \n");
  const auto second = hardware.NVME_WriteBuffer(id, image).value_or(hal::NvmeImageSent());
  took_firmware_ = took_firmware_ || second.any;
  if (is_taken(second)) return {.sent = {.all = true}};
  logger().printf(engineering, "Failed to flash the NVME Drive\n%s", second.failure.c_str());
  if (is_taken(*first)) {
    logger().printf(engineering, "The drive has taken the firmware before, and runs it after a reboot\n");
    return {.sent = {.all = true}};
  }
  if (falls_silent(second)) return {};
  return {.runs_target = false, .may_hold_image = first->all_but_last || second.all_but_last};
}

Outcome DiskFlashTask::tryNVMEFlash(const Disk& disk) {
  const ConstBytes image = getFirmwareImageFor(disk);
  logger().printf(logs, "Start Flashing NVMe Drive...\n");
  const PeriodGuard patience(*this, MAX_HEARTBEAT_PERIOD_FOR_FLASH);
  const Sending sending = send_to_nvme(disk, image);
  logger().printf(logs, "Nvme Firmware flash status : %s\n", result(sending.sent));
  if (sending.sent) return sending.is_active ? RebootAdvised : DeferredFlashSuccess;
  Outcome failure = Outcome(FlashFailed) << name_of(disk) << " failed to flash ";
  if (sending.may_hold_image || !sending.runs_target) failure.remark(new_firmware_may_wait);
  return failure;
}

}  // namespace KestroComponent
