#include "engine/installer/installer.hpp"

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
    inventorySystemHardware(run);
    identifyFlashCandidates(state_);
    for (const char letter : {'d', 'z'}) {
      if (!run.options.hasOpt(letter)) continue;
      generateDiscoveryFile(state_, run.options.getOptArg(letter));
      throw NoFlashAttemptMadeException() << "Device discovery complete";
    }
    if (run.options.hasOpt("inventory")) {
      displayInventoryData(state_);
      throw NoFlashAttemptMadeException() << "System inventory complete";
    }
  });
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
  const auto complete = [&] {
    const bool enforce_timeouts = !state_.run->options.hasOpt("force-ignore-timeouts");
    return TaskPool(enforce_timeouts, watch_).run({tasks.begin(), tasks.end()});
  };
  if (!complete()) {
    for (const Task& task : tasks)
      for (const hal::FlashDeviceBase* device : task->unfinished()) {
        logger.logEvent(ComponentLogger::flash_failed);
        logger.printf(ComponentLogger::summary | ComponentLogger::engineering,
                      "The flash of %s isn't confirmed: the device, or one before it, stopped answering\n",
                      device->getID().c_str());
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
