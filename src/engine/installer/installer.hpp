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
  Installer(std::shared_ptr<RunContext> run, TaskPool::Watch watch) : watch_(watch) { state_.run = std::move(run); }

  /// Finds out what there is to flash. It returns only when something is to be flashed, and else leaves by the run's
  /// outcome (installer_exit.hpp).
  void initialize(int count, const char* const* words);
  /// Flashes, and leaves by the run's outcome.
  [[noreturn]] void install();

 private:
  void flash_chosen();
  [[noreturn]] void flashTargets(hal::FlashDevices targets);
  Outcome run_flashes(const std::vector<std::shared_ptr<FlashTask>>& tasks);

  const TaskPool::Watch watch_;
  InstallerState state_;
  std::string flash_summary_;
};

}  // namespace KestroComponent
