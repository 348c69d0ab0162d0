// What the steps of the installer hand on to each other.
#pragma once

#include <cstddef>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/search_gaps.hpp"
#include "engine/direct/direct_drive.hpp"
#include "engine/flash/run_context.hpp"
#include "engine/hal/flash_device.hpp"
#include "engine/runtime/outcome.hpp"

namespace KestroComponent {

/// The drives of one kind that the tree of devices doesn't know. The installer flashes them itself, one after another.
template <class Drive>
struct DirectDrives {
  std::vector<Drive> discoveredDrives;
  std::vector<Drive> candidateDrives;  ///< the package has firmware for them
  std::vector<Drive> unsupportedDrives;
  std::vector<Drive> drivesToFlash;
  std::size_t finished = 0;  ///< how many of them have an outcome

  /// Flashes the drive with the image file, and tells whether that succeeded, with a remark if there is more to say.
  /// The drive's own record gets what it runs afterwards. Whoever calls this reports and counts the outcome, and says
  /// whether the drive may be flashed: it is read afresh for that before the first byte is sent. Nothing when the run
  /// was told to end before.
  using Judge = std::function<bool(const Drive& now)>;
  std::function<std::optional<hal::Flashed>(Drive& drive, const std::string& image, const Judge& may_be_flashed)> flash;

  Outcome outcome = outcomes::NothingToFlash;  ///< the worst
  std::string flashSummary;
};

struct InstallerState {
  std::shared_ptr<RunContext> run;

  hal::FlashDevices supportedDevices;
  hal::FlashDevices flashCandidates;  ///< those of them that can be flashed now
  hal::FlashDevices silentDevices;    ///< those that could be if they answered
  /// What to say of devices that the package fits and that aren't flashed all the same, by their identities.
  std::map<std::string, std::string> refused;
  std::string left_behind;  ///< says how many of them run other firmware than the package's, where nobody chose that

  std::vector<SearchGap> gaps;  ///< who didn't answer the search for devices

  /// What can be chosen without a look at the devices: by --silent or a file. One that doesn't answer fails then.
  hal::FlashDevices wanted() const {
    hal::FlashDevices devices = flashCandidates;
    devices.insert(silentDevices.begin(), silentDevices.end());
    return devices;
  }

  DirectDrives<DunmarDrive> dunmar;  ///< behind MegaRAID controllers
  DirectDrives<PelloxDrive> pellox;  ///< behind the Marvell boot controller
};

}  // namespace KestroComponent
