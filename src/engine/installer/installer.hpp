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

  Outcome run(int count, const char* const* words);

 private:
  /// Finds out what there is to flash. An outcome ends the run before anything is flashed.
  Outcome initialize(int count, const char* const* words);
  Outcome install();
  Outcome flashTargets(hal::FlashDevices targets);
  Outcome run_flashes(const std::vector<std::shared_ptr<FlashTask>>& tasks);

  const TaskPool::Watch watch_;
  InstallerState state_;
  std::string flash_summary_;
};

}  // namespace KestroComponent
