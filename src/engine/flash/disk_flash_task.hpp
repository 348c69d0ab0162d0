// Flashes drives. A drive behind a host bus adapter takes its image from this task; one behind a KestroArray controller
// takes it from the controller, where that can: it gets a package with the image and installs it by itself.
#pragma once

#include <string>
#include <vector>

#include "engine/flash/ddff_package.hpp"
#include "engine/flash/flash_task.hpp"
#include "engine/hal/flash_device.hpp"

namespace KestroComponent {

class DiskFlashTask : public FlashTask {
 public:
  using FlashTask::FlashTask;

 private:
  using Disk = hal::FlashDevice::Disk;
  using Mode = Disk::_WriteBufferModeDesc;
  using ConstBytes = hal::DeviceCommands::ConstBytes;

  Outcome tryFlashDevice(hal::FlashDeviceBase& device) override;
  /// With what waits for the other drives of its array: they need all their drives.
  Outcome withdraw(hal::FlashDeviceBase& device, Outcome refusal) override;
  Outcome reconsider(hal::FlashDeviceBase& device, Outcome outcome, const Outcome& problem) override;
  std::string getTargetFirmwareVersion(const hal::FlashDeviceBase& device) const override;

  /// Whether the drive's controller is done with what it was given for it, or for another drive of its array.
  OutcomeOr<MayBeFlashed> check_controller(const Disk& disk) const;

  Outcome tryNVMEFlash(const Disk& disk);
  /// Has the drive change over at once. If it doesn't, it gets the image again, and needn't run it before a reboot.
  hal::ImageSent send_to_nvme(const Disk& disk, ConstBytes image) const;
  // These try one way after another.
  Outcome tryDirectDiskFlash(const Disk& disk, const std::vector<Mode>& ways);
  Outcome tryDDFFDiskFlash(const Disk& disk, const std::vector<Mode>& ways);

  /// Whether the drive runs the new firmware now.
  bool runs_target(const Disk& disk) const;
  /// Whether it ran that before. Then its version doesn't tell how the flash ended.
  bool rewrites(const Disk& disk) const;
  /// Whether a drive that took the image, and shows its old version, may run the new one after a reboot.
  static bool activationIndeterminate(const Disk& disk, int mode);
  static bool activates_by_reset(const Disk& disk);

  /// Sets `may_hold_image` when the drive may have taken it all, whatever it runs now.
  OutcomeOr<TryAnotherWay> flash_directly(const Disk& disk, ConstBytes image, const Mode& way, bool at_once,
                                          bool& may_hold_image);
  hal::ImageSent send_image(const Disk& disk, ConstBytes image, const Mode& way, int mode);
  void requery(const Disk& disk) const;

  DDFFPackage build_package(const Disk& disk, const std::vector<Mode>& ways, int mode);
  OutcomeOr<TryAnotherWay> queue_package(const Disk& disk, ConstBytes package, int mode);
  /// Whether the controller holds the package now, and will install it.
  OutcomeOr<TryAnotherWay> check_queued_package(const Disk& disk) const;
  Outcome without_package(const Disk& disk, Outcome failure) const;

  std::vector<const Disk*> at_work_;  ///< whose controller hadn't ended when the time was over
  std::vector<const Disk*> queued_;   ///< whose controller installs firmware of this run at the next boot
};

}  // namespace KestroComponent
