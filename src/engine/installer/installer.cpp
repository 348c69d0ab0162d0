/*
 * Carries a run of the installer from its command line to one final outcome. An early phase reads
 * options and files, opens the logs and searches the hardware, and it may end the run; otherwise
 * the install phase chooses targets, flashes them and merges the results. Work that asks the
 * hardware goes through a task pool as watched tasks, which can be given up when a device stays
 * silent. For that reason such work holds shared pointers to the state, the run and its own
 * results, and a caller reads a task's result object only after the pool reports that the task
 * ended. Drives behind the MegaRAID and Marvell controllers are flashed first, one family after
 * the other, and their outcomes wait in the shared state until those of the remaining devices join
 * them.
 */
#include "engine/installer/installer.hpp"

#include <exception>
#include <functional>
#include <map>
#include <set>
#include <span>
#include <type_traits>
#include <utility>
#include <vector>

#include "engine/flash/disk_flash_task.hpp"
#include "engine/flash/host_flash_task.hpp"
#include "engine/installer/direct_flash.hpp"
#include "engine/installer/discovery.hpp"
#include "engine/installer/flash_targets.hpp"
#include "engine/installer/inventory.hpp"
#include "engine/installer/options.hpp"
#include "engine/installer/run_files.hpp"
#include "engine/installer/selection.hpp"
#include "engine/installer/tool_error.hpp"
#include "engine/installer/unseen_devices.hpp"
#include "engine/megaraid/drives.hpp"

namespace KestroComponent {

using namespace outcomes;
using enum ComponentLogger::Output;
using Task = std::shared_ptr<FlashTask>;

namespace {

/// The arrays that a drive is in, and those that share a drive with them: a spare can serve several.
std::set<std::string> joined_arrays(const hal::DeviceBase& drive) {
  // Walks from drive to array to drive until no new array turns up. The insert doubles as the
  // visited check: an array already in the set isn't entered again, so the recursion ends although
  // drives and arrays point at each other. Example: D1 is in A1, D2 in A2, and a spare S serves
  // both. Starting from any of the three gives {A1, A2}.
  std::set<std::string> ids;
  const auto add = [&](const auto& self, const hal::DeviceBase& member) -> void {
    for (const hal::DeviceBase* array : member.getAssociates())
      if (array->isType(hal::TypeArray) && ids.insert(array->getID()).second)
        for (const hal::DeviceBase* other : array->getAssociates())
          if (hal::is_drive(other->type())) self(self, *other);
  };
  add(add, drive);
  return ids;
}

/// A task for each controller with its enclosure processors, and then one for the drives behind a controller whose
/// arrays are joined.
std::vector<Task> make_tasks(const std::shared_ptr<RunContext>& run, const hal::FlashDevices& targets) {
  // The order of these values matters: the map sorts by group first, so the host tasks precede the
  // disk tasks in the returned vector.
  enum FlashGroup { HostGroup, DiskGroup };
  std::map<std::pair<FlashGroup, std::string>, FlashTask::Devices> groups;
  for (hal::FlashDeviceBase* device : targets) {
    const bool host = hal::is_controller(device->type()) || device->isType(hal::TypeSep);
    // A device without a controller gets an empty ID, so such devices share a key within their
    // group.
    std::string key = device->getCtrl() ? device->getCtrl()->getID() : "";
    if (!host)
      for (const std::string& array : joined_arrays(*device)) key += "_" + array;
    // The set of arrays is sorted, so drives with joined arrays build the same key wherever the
    // walk began: with controller C and arrays A1 and A2 it is "C_A1_A2". Drives in no array keep
    // the bare "C" and form one group per controller.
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

/// What a phase of the run returns, or what its failure comes to.
template <class Phase>
std::invoke_result_t<Phase> outcome_of(const char* detail, Phase&& phase) {
  // Exceptions become an Outcome, which converts to the return type of the phase. For a phase that
  // returns OutcomeOr, a failure therefore looks like an early end of the run, and the caller goes
  // no further.
  try {
    return asToolError(detail, phase);
  } catch (const std::exception& error) {
    return Outcome(DependencyOrTool, error.what());
  } catch (const host::Abandoned&) {
    // Passed on unchanged. This handler has to stand before the catch-all, which would turn it
    // into an ordinary outcome.
    throw;
  } catch (...) {
    return Outcome(DependencyOrTool, "Unknown Exception");
  }
}

/// Finds the drives behind MegaRAID controllers, and says how they are flashed.
void inventoryDunmarDrives(InstallerState& state) {
  ComponentLogger& logger = state.run->logger;
  // Shared because the flash function stored below keeps using the controllers after this function
  // has returned.
  const auto controllers =
      std::make_shared<const std::vector<megaraid::Controller>>(megaraid::initalizeMegaRaid(logger));
  state.dunmar.discoveredDrives = megaraid::PopulateList(*controllers, logger);
  // The tree is passed as an argument, not as the format, so a percent sign in a device's text
  // does no harm.
  logger.printf(engineering, "%s", megaraid::printDunmarTree(state.dunmar.discoveredDrives).c_str());
  state.dunmar.flash = [controllers, run = state.run](DunmarDrive& drive, const std::string& image,
                                                      const auto& may_be_flashed) {
    return megaraid::runDunmarFlash(*run, *controllers, drive, image, may_be_flashed);
  };
}

/// Finds the drives behind the Marvell boot controller, and says how they are flashed.
void inventoryPelloxDrives(InstallerState& state) {
  const std::shared_ptr<RunContext> run = state.run;
  // The stored flash function holds a share of this interface, so the one that listed the drives
  // also serves to flash them.
  const auto controller = std::make_shared<PelloxDriveInterface>(run->logger, run->directory);
  state.pellox.discoveredDrives = controller->CreatePelloxDeviceTree();
  state.pellox.flash = [run, controller](const PelloxDrive& drive, const std::string& image,
                                         const auto& may_be_flashed) {
    return flashPelloxDrive(*run, controller, drive, image, may_be_flashed);
  };
}

/// Everything before a flash that asks the hardware.
OutcomeOr<RunGoesOn> search_and_choose(InstallerState& state) {
  RunContext& run = *state.run;
  inventorySystemHardware(run);
  inventoryDunmarDrives(state);
  inventoryPelloxDrives(state);
  identifyFlashCandidates(state);
  // Both letters write a discovery file and end the run. With both given, only the argument of 'd'
  // is used, since the loop returns at its first match.
  for (const char letter : {'d', 'z'}) {
    if (!run.options.hasOpt(letter)) continue;
    generateDiscoveryFile(state, run.options.getOptArg(letter));
    return Outcome(NoFlashAttemptMade) << "Device discovery complete";
  }
  if (run.options.hasOpt("inventory")) {
    displayInventoryData(state);
    return Outcome(NoFlashAttemptMade) << "System inventory complete";
  }
  return RunGoesOn();
}

/// Work that a driver may keep for ever. It may outlast the run that gave it up, so it owns a share of all that it
/// uses, also of what it finds out. That isn't read before the task has ended.
class WatchedWork : public SafeTask {
 public:
  explicit WatchedWork(std::function<void()> work) : SafeTask(std::chrono::seconds(120)), work_(std::move(work)) {}

  void run() override { work_(); }

 private:
  const std::function<void()> work_;
};

/// Whom a task was given up for.
std::string silent_in(const SafeTask& task) {
  // Never empty, which warn_of_reboot relies on to tell a search that was given up from one that
  // found nobody silent.
  return task.silent_device().empty() ? "something on this host" : task.silent_device();
}

std::vector<std::string> ids_of(const auto& devices) {
  std::vector<std::string> ids;
  for (const hal::FlashDeviceBase* device : devices) ids.push_back(device->getID());
  return ids;
}

/// The task was given up at the first of these devices.
void report_unfinished(ComponentLogger& logger, const std::vector<std::string>& devices, const SafeTask& task,
                       const char* end = "isn't confirmed") {
  const std::string& silent = task.silent_device();
  for (const std::string& device : devices) {
    logger.logEvent(ComponentLogger::flash_failed);
    logger.printf(logs, "The flash of %s %s: %s stopped answering\n", device.c_str(), end,
                  silent.empty() ? "the device, or one before it," : silent.c_str());
    // Only the first device can have been in progress; those after it were still waiting. For A, B
    // and C with the default text, A "isn't confirmed", while B and C "was not started".
    end = "was not started";
  }
}

/// What a run comes to that gave up a flash.
Outcome unconfirmed() {
  return {DependencyOrTool,
          "Not all threads completed successfully. Any active/pending flashes could have timed-out and can not be "
          "confirmed successful. See log for details"};
}

/// By a selection file, by --silent, or by asking.
FlashTargets choose_targets(const InstallerState& state) {
  RunContext& run = *state.run;
  // A selection file takes precedence over --silent, and only without either of them is the user
  // asked.
  if (run.options.hasOpt('u')) {
    SelectionXmlHandler selection;
    selection.reasons = state.refused;
    parseSelectionFile(run, selection, run.options.getOptArg('u'));
    return {.devices = userSelectXmlFlashTargets(state, selection),
            .dunmar = userSelectXmlFlashTargets(run, state.dunmar.candidateDrives, selection),
            .pellox = userSelectXmlFlashTargets(run, state.pellox.candidateDrives, selection)};
  }
  // Ordinary devices are narrowed down by wanted(), whereas the two families of directly flashed
  // drives are taken with all their candidates.
  if (run.options.hasOpt('s')) return {state.wanted(), state.dunmar.candidateDrives, state.pellox.candidateDrives};
  return userSelectFlashTargets(state);
}

}  // namespace

// An outcome from initialize, be it a planned early end or a failure, keeps install from running.
// The summaries are logged in either case, provided that at least one of them has text.
Outcome Installer::run(int count, const char* const* words) {
  const auto early = outcome_of("exception while initializing installer", [&] { return initialize(count, words); });
  const Outcome outcome = early ? *early : outcome_of("exception while running installer", [&] { return install(); });
  const std::string &dunmar = state_.dunmar.flashSummary, &pellox = state_.pellox.flashSummary;
  if (!flash_summary_.empty() || !dunmar.empty() || !pellox.empty())
    state_.run->logger.printf(engineering, "Devices %s %s %s", flash_summary_.c_str(), dunmar.c_str(), pellox.c_str());
  return outcome;
}

// Options come first because they can end the run before a log is generated. The last words take
// the paths of both logs, so they are set up after the calls that generate them, and before the
// search, which may hang.
OutcomeOr<RunGoesOn> Installer::initialize(int count, const char* const* words) {
  RunContext& run = *state_.run;
  if (const auto early = parseCommandLineOptions(run, count, words)) return early;
  asToolError("exception while generating component log file", [&] { generateComponentLog(run); });
  parseTaskXmlFile(run);
  parseComponentXmlFile(run);
  asToolError("exception while generating verbose log file", [&] { generateVerboseLog(run); });
  run.last_words.emplace(std::vector{run.logger.summaryLog().getPath(), run.logger.verboseLog().getPath()});
  asToolError("exception while reporting OS information", [&] { collectSystemInformation(run); });
  return search_devices();
}

OutcomeOr<RunGoesOn> Installer::search_devices() {
  // Nothing is flashed unless the search says so.
  const auto outcome = std::make_shared<OutcomeOr<RunGoesOn>>(DependencyOrTool);
  // The exception handling sits inside the task, so a failing search ends normally and leaves its
  // failure in the shared outcome. If the search is given up, that object is left alone and a
  // separate outcome is returned.
  const auto search = std::make_shared<WatchedWork>([outcome, state = shared_state_] {
    *outcome = outcome_of("exception while initializing installer", [&] { return search_and_choose(*state); });
  });
  if (run_watched({search})) return *outcome;
  state_.run->logger.printf(
      everywhere,
      "Nothing was flashed: %s doesn't answer.\nLook for its errors in the host's log (vmkernel.log), reboot the host, "
      "and run this package again.\n",
      silent_in(*search).c_str());
  return Outcome(DependencyOrTool) << "The search for devices was given up";
}

// Returns false when the pool didn't see its tasks through. Callers keep their own pointers to the
// tasks, to ask afterwards which device was silent. With force-ignore-timeouts the pool's first
// argument is false instead of true.
bool Installer::run_watched(std::vector<std::shared_ptr<SafeTask>> tasks) const {
  return TaskPool(!state_.run->options.hasOpt("force-ignore-timeouts"), watch_).run(std::move(tasks));
}

// Targets are chosen before the last words are dropped and the stop signals set up, and both steps
// precede the first flash. The two direct families must be done before flashTargets, which reads
// their outcomes from the state, and the reboot warning comes last because it counts events logged
// during the flashes.
Outcome Installer::install() {
  const FlashTargets targets = choose_targets(state_);
  state_.run->last_words.reset();
  state_.run->stop_signals.emplace();
  flash_watched(state_.pellox, targets.pellox, pelloxflashTargets);
  flash_watched(state_.dunmar, targets.dunmar, dunmarflashTargets);
  const Outcome outcome = outcome_with_gaps(state_, flashTargets(targets.devices));
  warn_of_reboot();
  return outcome;
}

// Sets advice only if some firmware waits for a reboot and a flashed device hasn't come back.
// Looking for that device may itself hang, so it is a watched task too. If it ends without finding
// one, the name stays empty and no advice is given; if it is given up, silent_in supplies a name.
void Installer::warn_of_reboot() {
  RunContext& run = *state_.run;
  const unsigned waiting = run.logger.eventCount(ComponentLogger::reboot_needed);
  if (waiting == 0 || run.missing.were_all_back()) return;
  const auto found = std::make_shared<std::string>();
  const auto look = std::make_shared<WatchedWork>([found, state = shared_state_] {
    // No other device has waited for the last of them.
    if (const auto missing = state->run->missing.find_silent()) *found = missing->device->title;
  });
  const std::string silent = run_watched({look}) ? *found : silent_in(*look);
  if (!silent.empty())
    run.advice = "Don't reboot the host before you know why " + silent +
                 " hasn't answered since its flash: the reboot activates the new firmware of " +
                 std::to_string(waiting) + " other device(s)";
}

template <class Drive>
void Installer::flash_watched(DirectDrives<Drive>& drives, const std::vector<Drive>& chosen,
                              void (*flash)(InstallerState& state, const std::vector<Drive>& chosen)) {
  if (chosen.empty()) return;
  // Copies the chosen drives and the function pointer into the task, because the caller's list may
  // be gone while an abandoned task still runs.
  const auto task = std::make_shared<WatchedWork>([=, state = shared_state_] { flash(*state, chosen); });
  // A task that ended is not enough: the count of finished drives must match too. With four drives
  // to flash and one finished, the three from index 1 on are reported, the first as unconfirmed
  // and the others as not started.
  if (run_watched({task}) && drives.finished == drives.drivesToFlash.size()) return;
  std::vector<std::string> unfinished;
  for (const Drive& drive : std::span(drives.drivesToFlash).subspan(drives.finished))
    unfinished.push_back(drive.title());
  report_unfinished(state_.run->logger, unfinished, *task);
  drives.outcome.add(unconfirmed());
}

// Merges the three outcomes into one. The remark about devices left behind is added only when the
// result says that nothing was needed, where it would otherwise go unexplained.
Outcome Installer::flashTargets(const hal::FlashDevices& chosen) {
  Outcome devices = flash_devices(chosen);
  Outcome outcome = outcome_of_run(devices, state_.dunmar.outcome, state_.pellox.outcome);
  if (outcome.says_nothing_was_needed() && !state_.left_behind.empty()) outcome.remark(state_.left_behind);
  return outcome;
}

// Filters in a watched task, then flashes what is left. The filter's own outcome is kept and the
// outcome of the flashes added to it, so devices that were dropped still count in the result.
Outcome Installer::flash_devices(const hal::FlashDevices& chosen) {
  struct Choice {
    hal::FlashDevices targets = {};  ///< what the filters leave
    Outcome outcome = DependencyOrTool;
  };
  const auto choice = std::make_shared<Choice>();
  const auto task = std::make_shared<WatchedWork>([choice, chosen, run = state_.run] {
    choice->outcome = outcome_of("exception while running installer", [&] {
      // The filter works on a local copy, which is handed over only once it has returned. If it
      // throws, the shared targets stay empty, and no flash starts from a half-filtered list.
      hal::FlashDevices targets = chosen;
      const Outcome left_out = filterFlashTargets(*run, targets);
      choice->targets = std::move(targets);
      return left_out;
    });
  });
  if (!run_watched({task})) {
    // No flash task exists yet at this point, so the first device is reported as not started as
    // well.
    report_unfinished(state_.run->logger, ids_of(chosen), *task, "was not started");
    return Outcome(DependencyOrTool) << "The chosen devices weren't flashed: " << silent_in(*task) << " doesn't answer";
  }
  Outcome outcome = choice->outcome;
  if (!choice->targets.empty()) outcome.add(run_flashes(make_tasks(state_.run, choice->targets)));
  return outcome;
}

// Runs the tasks in one pool. If the pool doesn't complete, the outcomes and summaries of the
// tasks are not read, not even those of tasks that did finish; only their unfinished devices are
// logged.
Outcome Installer::run_flashes(const std::vector<Task>& tasks) {
  const bool complete = run_watched({tasks.begin(), tasks.end()});
  // They don't answer, or the call that hangs holds the only way to them.
  for (const std::string& controller : state_.run->paused_controllers.titles())
    state_.run->logger.printf(everywhere,
                              "%s may do no work of its own now, such as rebuilding an array. It goes on when the host "
                              "has been rebooted\n",
                              controller.c_str());
  if (!complete) {
    // Each task is reported by a call of its own, so the first unfinished device of each one
    // counts as unconfirmed.
    for (const Task& task : tasks) report_unfinished(state_.run->logger, ids_of(task->unfinished()), *task);
    return unconfirmed();
  }
  // The starting value is also the result when there are no tasks.
  Outcome worst = NothingToFlash;
  for (const Task& task : tasks) {
    flash_summary_ += task->toStr();
    worst.add(task->outcome());
  }
  return worst;
}

}  // namespace KestroComponent
