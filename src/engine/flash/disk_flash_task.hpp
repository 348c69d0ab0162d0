// Flashes drives. A drive behind a host bus adapter takes its image from this task; one behind a KestroArray controller
// takes it from the controller, where that can: it gets a package with the image and installs it by itself.
#pragma once

#include <functional>
#include <optional>
#include <set>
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

  static bool is_immediate(const Disk& disk) { return disk.getFlashType() == Disk::FlashType::ndu; }
  static const char* flash_type(bool immediate) { return immediate ? "immediate" : "deferred"; }
  /// The other drives of its arrays.
  static std::set<const Disk*> array_mates(const Disk& disk);

  Outcome tryFlashDevice(hal::FlashDeviceBase& device) override;
  /// With what waits for the other drives of its array: they need all their drives.
  Outcome withdraw(hal::FlashDeviceBase& device, Outcome refusal) override;
  bool waits_for_boot(const hal::FlashDeviceBase& device) const override;
  std::string getTargetFirmwareVersion(const hal::FlashDeviceBase& device) const override;

  bool leaves_array(const hal::FlashDeviceBase& device) const override;
  std::function<MissingDevices::Readiness()> how_to_ask(const hal::FlashDeviceBase& device) const override;
  /// Its controller may still be installing what an earlier run gave it, or another drive of its array.
  OutcomeOr<MayBeFlashed> wait_for_controller(const hal::FlashDeviceBase& device) override;
  /// Whether the controller is, on this drive. Nothing when it doesn't answer; once at work, it stays so until it tells
  /// the end. When the drive is the next to be flashed, it is also said that an earlier flash failed.
  std::optional<bool> is_at_work(const Disk& disk, bool is_next);
  /// What its controller holds for the drive. False when that may still be installed.
  bool take_back(const Disk& disk, bool is_ours);

  Outcome tryNVMEFlash(const Disk& disk);
  // These try one way after another.
  Outcome tryDirectDiskFlash(const Disk& disk, const std::vector<Mode>& ways);
  Outcome tryDDFFDiskFlash(const Disk& disk, const std::vector<Mode>& ways);

  /// Whether the drive runs the new firmware now. Nothing when it stays silent.
  std::optional<bool> runs_target(const Disk& disk) const;
  /// Whether it ran that before. Then its version doesn't tell how the flash ended.
  bool rewrites(const Disk& disk) const;
  /// Whether a drive that took the image, and shows its old version, may run the new one after a reboot.
  static bool activationIndeterminate(const Disk& disk, int mode);
  static bool activates_by_reset(const Disk& disk);

  /// Sets `may_hold_image` when the drive may have taken it all, whatever it runs now.
  OutcomeOr<TryAnotherWay> flash_directly(const Disk& disk, ConstBytes image, const Mode& way, bool at_once,
                                          bool& may_hold_image);
  struct Sending {
    hal::ImageSent sent = {};
    /// Though it didn't say that it took all. Nothing when it stays silent, and then it gets nothing more.
    std::optional<bool> runs_target = {};
    bool may_hold_image = false;  ///< since any attempt
    bool is_active = false;       ///< the drive has changed over already
  };
  /// Sends it again only to a drive that answers, and doesn't run it.
  Sending send_image(const Disk& disk, ConstBytes image, const Mode& way, int mode);
  /// Has the drive change over at once. If it doesn't, it gets the image again, and needn't run it before a reboot.
  Sending send_to_nvme(const Disk& disk, ConstBytes image);
  /// For one that hasn't told for `to_be_back` which firmware it runs.
  Outcome without_version(const Disk& disk, const OutcomeKind& kind);
  void requery(const Disk& disk) const;

  DDFFPackage build_package(const Disk& disk, const std::vector<Mode>& ways, int mode);
  OutcomeOr<TryAnotherWay> queue_package(const Disk& disk, ConstBytes package, int mode);
  // `pending` tells whether the controller confirmed that it was told to install the package.
  OutcomeOr<TryAnotherWay> wait_for_installation(const Disk& disk, bool pending, int mode);
  /// Whether the controller holds the package now, and will install it at the next boot.
  OutcomeOr<TryAnotherWay> check_queued_package(const Disk& disk, bool pending) const;
  Outcome without_package(const Disk& disk, Outcome failure);

  std::set<const Disk*> at_work_;  ///< whose controller hadn't ended with their firmware when last heard of
  std::set<const Disk*> settled_;  ///< whose controller was done with them once
  std::set<const Disk*> queued_;   ///< whose controller installs firmware of this run at the next boot
};

}  // namespace KestroComponent
