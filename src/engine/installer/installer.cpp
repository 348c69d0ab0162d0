#include "engine/installer/installer.hpp"

#include <exception>
#include <map>
#include <utility>
#include <vector>

#include "engine/flash/disk_flash_task.hpp"
#include "engine/flash/host_flash_task.hpp"
#include "engine/installer/direct_flash.hpp"
#include "engine/installer/discovery.hpp"
#include "engine/installer/flash_targets.hpp"
#include "engine/installer/installer_exit.hpp"
#include "engine/installer/options.hpp"
#include "engine/installer/run_files.hpp"
#include "engine/installer/selection.hpp"

namespace KestroComponent {

using Task = std::shared_ptr<FlashTask>;

namespace {

/// A task for each controller with its enclosure processors, and then one for the drives behind a controller that
/// share their arrays.
std::vector<Task> make_tasks(const std::shared_ptr<RunContext>& run, const hal::FlashDevices& targets) {
  enum FlashGroup { HostGroup, DiskGroup };
  std::map<std::pair<FlashGroup, std::string>, FlashTask::Devices> groups;
  for (hal::FlashDeviceBase* device : targets) {
    const bool host = hal::is_controller(device->type()) || device->isType(hal::TypeSep);
    std::string key = device->getCtrl() ? device->getCtrl()->getID() : "";
    for (const hal::DeviceBase* associate : device->getAssociates())
      if (!host && associate->isType(hal::TypeArray)) key += "_" + associate->getID();
    groups[{host ? HostGroup : DiskGroup, key}].push_back(device);
  }
  std::vector<Task> tasks;
  for (auto& [group, devices] : groups) {
    if (group.first == HostGroup)
      tasks.push_back(std::make_shared<HostFlashTask>(run, std::move(devices)));
    else
      tasks.push_back(std::make_shared<DiskFlashTask>(run, std::move(devices)));
  }
  return tasks;
}

/// Everything before a flash that asks the hardware. It may outlast a run that gave it up.
class Inventory : public SafeTask {
 public:
  explicit Inventory(std::shared_ptr<InstallerState> state)
      : SafeTask(std::chrono::seconds(120)), state_(std::move(state)) {}

  void run() override {
    try {
      take();
    } catch (const host::Abandoned&) {
      throw;
    } catch (...) {
      outcome_ = std::current_exception();
    }
  }

  /// Leaves by the run's outcome if there is one by now. Not before the task has ended.
  void conclude() const {
    if (outcome_) std::rethrow_exception(outcome_);
  }

 private:
  void take() {
    RunContext& run = *state_->run;
    inventorySystemHardware(run);
    identifyFlashCandidates(*state_);
    for (const char letter : {'d', 'z'}) {
      if (!run.options.hasOpt(letter)) continue;
      generateDiscoveryFile(*state_, run.options.getOptArg(letter));
      throw NoFlashAttemptMadeException() << "Device discovery complete";
    }
    if (run.options.hasOpt("inventory")) {
      displayInventoryData(*state_);
      throw NoFlashAttemptMadeException() << "System inventory complete";
    }
  }

  const std::shared_ptr<InstallerState> state_;
  std::exception_ptr outcome_;
};

/// By a selection file, by --silent, or by asking.
FlashTargets choose_targets(const InstallerState& state) {
  RunContext& run = *state.run;
  if (run.options.hasOpt('u')) {
    SelectionXmlHandler selection;
    parseSelectionFile(run, selection, run.options.getOptArg('u'));
    return {.devices = userSelectXmlFlashTargets(state, selection),
            .dunmar = userSelectXmlFlashTargets(run, state.dunmar.candidateDrives, selection),
            .pellox = userSelectXmlFlashTargets(run, state.pellox.candidateDrives, selection)};
  }
  if (run.options.hasOpt('s'))
    return {state.flashCandidates, state.dunmar.candidateDrives, state.pellox.candidateDrives};
  return userSelectFlashTargets(state);
}

}  // namespace

void Installer::initialize(int count, const char* const* words) {
  RunContext& run = *state_.run;
  asToolError("exception while initializing installer", [&] {
    parseCommandLineOptions(run, count, words);
    generateComponentLog(run);
    parseTaskXmlFile(run);
    parseComponentXmlFile(run);
    generateVerboseLog(run);
    collectSystemInformation(run);
    take_inventory();
  });
}

void Installer::take_inventory() {
  const auto inventory = std::make_shared<Inventory>(shared_state_);
  if (run_watched({inventory})) return inventory->conclude();
  const std::string& device = inventory->silent_device();
  state_.run->logger.printf(
      ComponentLogger::summary | ComponentLogger::engineering | ComponentLogger::terminal,
      "Nothing was flashed: %s doesn't answer.\nLook for its errors in the host's log (vmkernel.log), reboot the host, "
      "and run this package again.\n",
      device.empty() ? "something on this host" : device.c_str());
  throw DependencyOrToolException() << "The search for devices was given up";
}

bool Installer::run_watched(std::vector<std::shared_ptr<SafeTask>> tasks) const {
  return TaskPool(!state_.run->options.hasOpt("force-ignore-timeouts"), watch_).run(std::move(tasks));
}

void Installer::install() {
  try {
    asToolError("exception while running installer", [&] { flash_chosen(); });
  } catch (const InstallerExitException&) {
    const std::string &dunmar = state_.dunmar.flashSummary, &pellox = state_.pellox.flashSummary;
    if (!flash_summary_.empty() || !dunmar.empty() || !pellox.empty())
      state_.run->logger.printf(ComponentLogger::engineering, "Devices %s %s %s", flash_summary_.c_str(),
                                dunmar.c_str(), pellox.c_str());
    throw;
  }
  throw DependencyOrToolException() << "Unexpected EOF reached in Installer::install()";
}

void Installer::flash_chosen() {
  const FlashTargets targets = choose_targets(state_);
  state_.run->stop_signals.emplace();
  pelloxflashTargets(state_, targets.pellox);
  dunmarflashTargets(state_, targets.dunmar);
  flashTargets(targets.devices);
}

void Installer::flashTargets(hal::FlashDevices targets) {
  Outcome devices = filterFlashTargets(*state_.run, targets);
  if (!targets.empty()) devices.add(run_flashes(make_tasks(state_.run, targets)));
  end_run(devices, state_.dunmar.outcome, state_.pellox.outcome);
}

Outcome Installer::run_flashes(const std::vector<Task>& tasks) {
  ComponentLogger& logger = state_.run->logger;
  if (!run_watched({tasks.begin(), tasks.end()})) {
    for (const Task& task : tasks)
      for (const hal::FlashDeviceBase* device : task->unfinished()) {
        logger.logEvent(ComponentLogger::flash_failed);
        const std::string& silent = task->silent_device();
        logger.printf(ComponentLogger::summary | ComponentLogger::engineering,
                      "The flash of %s isn't confirmed: %s stopped answering\n", device->getID().c_str(),
                      silent.empty() ? "the device, or one before it," : silent.c_str());
      }
    return {DependencyOrToolException().code(),
            "Not all threads completed successfully. Any active/pending flashes could have timed-out and can not be "
            "confirmed successful. See log for details"};
  }
  Outcome worst;
  for (const Task& task : tasks) {
    flash_summary_ += task->toStr();
    worst.add({task->exitStatus(), task->errorStr()});
  }
  return worst;
}

}  // namespace KestroComponent
