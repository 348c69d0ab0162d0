// The rules by which devices are left out of a run. They hold when somebody chooses, and again right before a device's
// flash: it may have been exchanged, or flashed by another hand, since.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "engine/direct/direct_drive.hpp"
#include "engine/flash/run_context.hpp"
#include "engine/hal/flash_device.hpp"
#include "engine/runtime/outcome.hpp"

namespace KestroComponent {

struct DeviceFilter {
  enum class Verdict {
    keep,
    drop,
    drop_all,  ///< the device and all below it
  };

  std::string rule;  ///< for people: why a device is left out
  std::function<Verdict(hal::FlashDeviceBase&)> judge;
  /// What becomes of a device that was chosen all the same.
  OutcomeKind outcome = outcomes::FlashNotAllowed;

  // What the search that used the filter came to.
  hal::FlashDevices kept = {};
  hal::FlashDevices dropped = {};
};
using DeviceFilters = std::vector<DeviceFilter*>;

/// The devices below the root that all filters keep.
hal::FlashDevices find_flashable(hal::FlashDeviceBase& root, const DeviceFilters& filters);
/// The same among single devices: what is below them isn't looked at.
hal::FlashDevices find_flashable(const hal::FlashDevices& devices, const DeviceFilters& filters);

/// A model that the package has firmware for.
struct Requirement {
  std::string name;
  std::string type;  ///< for drives: part of their protocol's name, such as "SAS"

  bool satisfy(const hal::FlashDeviceBase& device) const;
  bool satisfyModel(const std::string& model) const { return name == model; }
};
std::vector<Requirement> getSupportedRequirements(const ComponentXmlHandler& component);

/// The package fits the device.
DeviceFilter SupportFilter(const std::vector<Requirement>& requirements);

enum class Moment { choice, flash };

/// A reason not to flash a device that the package fits, whoever wants it.
struct RefusalRule {
  DeviceFilter filter;
  /// Also for drives that only their MegaRAID or Marvell controller tells of, or that it tells of, too. What it has no
  /// word for accuses none of them.
  bool is_for_all_roads;
  enum Manner {
    quietly,      ///< only the logs say which devices it is against
    counted,      ///< and the end of a run that calls all others up to date says how many
    aloud,        ///< the terminal says which, too
    to_be_named,  ///< and the end of such a run how many
  } refuses;
  bool is_final = false;  ///< such a device doesn't count as supported

  bool is_for_the_logs() const { return refuses == quietly || refuses == counted; }
  bool is_told_at_the_end() const { return refuses == counted || refuses == to_be_named; }
};

/// All of them, a row each. They hold at the choice, and again right before the flash.
std::vector<RefusalRule> refusal_rules(RunContext& run, Moment moment);

/// The package's image for drives that the tree doesn't know. Empty when it has none that could be sent.
std::string image_for_drives(const RunContext& run);
/// "Status: FAILED", or whose status is to blame: that of a device it works with. Empty when all are well.
std::string fault_of(const hal::FlashDeviceBase& device);
std::string fault_of(const DirectDrive& drive);

// Which devices are to be flashed, unless somebody insists.
/// Of other makers' drives only those of the tree are left alone.
DeviceFilter DeviceVendorFilter(const RunContext& run);
/// A controller that doesn't say what it runs may run newer firmware.
DeviceFilter BlankVersionFilter(const RunContext& run);
DeviceFilter DowngradeFilter(const RunContext& run);
DeviceFilter RewriteFilter(const RunContext& run);

/// By which a device is known. What sits in its place now can be another one.
struct Identity {
  std::string model, serial_number;

  static Identity of(const hal::DeviceBase& device);
  /// A serial number can come longer or shorter than before, but not vanish.
  bool has_serial_number_of(const Identity& other) const;
};

/// Whether the chosen device may still be flashed, as it tells now. Whoever asks has just had it read afresh, and looks
/// after its status.
OutcomeOr<MayBeFlashed> judge_again(RunContext& run, const Identity& chosen, hal::FlashDeviceBase& device);

bool keeps(const DeviceFilter& filter, hal::FlashDeviceBase& device);

// The same for drives that the tree doesn't know.
bool keeps(const DeviceFilter& filter, const DirectDrive& drive);
OutcomeOr<MayBeFlashed> judge_again(RunContext& run, const DirectDrive& chosen, const DirectDrive& now);
/// Before another attempt, which goes on with what the first one began.
OutcomeOr<MayBeFlashed> check_identity(const DirectDrive& chosen, const DirectDrive& now);

/// Whether the device is one of the maker's. All but SAS drives count as such.
bool isFlashTargetQN(const hal::FlashDeviceBase& device);
/// A SAS drive that doesn't say who made it.
bool hidesItsVendor(const hal::FlashDeviceBase& device);

/// How the firmware that a device runs compares with the package's: less means that the package is newer.
std::strong_ordering compare_firmware(const hal::FlashDeviceBase& device, const std::string& package_version);

}  // namespace KestroComponent
