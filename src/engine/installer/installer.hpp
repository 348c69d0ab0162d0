// One run of a package, from its command line to its outcome.
#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "engine/flash/flash_task.hpp"
#include "engine/installer/installer_state.hpp"
#include "engine/runtime/task_pool.hpp"

namespace KestroComponent {

class Installer {
 public:
  Installer(std::shared_ptr<RunContext> run, TaskWatch watch) : watch_(watch) { state_.run = std::move(run); }

  Outcome run(int count, const char* const* words);

 private:
  /// Finds out what there is to flash. An outcome ends the run before anything is flashed.
  OutcomeOr<RunGoesOn> initialize(int count, const char* const* words);
  OutcomeOr<RunGoesOn> search_devices();
  Outcome install();
  /// One that is silent may have died of what the reboot gives others.
  void warn_of_reboot();
  /// Flashes drives that the tree of devices doesn't know. The outcome is left with them.
  template <class Drive>
  void flash_watched(DirectDrives<Drive>& drives, const std::vector<Drive>& chosen,
                     void (*flash)(InstallerState& state, const std::vector<Drive>& chosen));
  Outcome flashTargets(const hal::FlashDevices& chosen);
  Outcome flash_devices(const hal::FlashDevices& chosen);
  Outcome run_flashes(const std::vector<std::shared_ptr<FlashTask>>& tasks);
  /// Whether all of them came to their end.
  bool run_watched(std::vector<std::shared_ptr<SafeTask>> tasks) const;

  const TaskWatch watch_;
  const std::shared_ptr<InstallerState> shared_state_ = std::make_shared<InstallerState>();  ///< also of the search
  InstallerState& state_ = *shared_state_;
  std::string flash_summary_;
};

}  // namespace KestroComponent
