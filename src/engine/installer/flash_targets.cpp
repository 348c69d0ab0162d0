/*
 * Decides which devices are flashed, in two stages that share the state. identifyFlashCandidates
 * matches the tree and the direct drives with the package's requirements, takes out what a rule
 * refuses, settles how each remaining device of the tree is flashed and logs the result. Later
 * filterFlashTargets goes over the devices that were chosen, leaves out those whose vendor or
 * version speaks against it and those that don't answer, and returns an outcome for them. On the
 * way, flashCandidates holds what can be flashed, supportedDevices what the package fits, and
 * refused, silentDevices and left_behind the reasons for the difference.
 */
#include "engine/installer/flash_targets.hpp"

#include <algorithm>
#include <iterator>
#include <set>
#include <string>
#include <vector>

#include "base/text.hpp"
#include "engine/flash/device_filters.hpp"
#include "engine/flash/waits.hpp"
#include "engine/installer/direct_flash.hpp"
#include "engine/installer/report.hpp"
#include "engine/installer/tool_error.hpp"
#include "engine/installer/unseen_devices.hpp"
#include "engine/megaraid/drives.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/version.hpp"

namespace KestroComponent {

using hal::FlashDeviceBase;
using hal::FlashDevices;
using hal::FlashDevice::Ctrl;
using hal::FlashDevice::Disk;
using enum ComponentLogger::Output;

namespace {

template <class Drive>
void add_titles(std::vector<std::string>& titles, const std::vector<Drive>& drives) {
  for (const Drive& drive : drives) titles.push_back(drive.title());
}
std::vector<std::string> titles_of(const FlashDevices& devices) {
  std::vector<std::string> titles;
  for (const FlashDeviceBase* device : devices) titles.push_back(device->title());
  return titles;
}

/// Devices that aren't flashed for the same reason, though the package fits them.
struct LeftOut {
  std::string rule;
  int outputs = logs;
  std::vector<std::string> titles = {};
  std::size_t outdated = 0;  ///< how many of them run other firmware than the package's, where that is counted

  void add(InstallerState& state, const std::string& id, const std::string& title, const std::string& fault = "") {
    titles.push_back(title + (fault.empty() ? "" : "\n   " + fault));
    // The fault takes the place of the general rule if there is one. A device that several rules
    // are against keeps the text of the last one that was added.
    state.refused[id] = title + " isn't updated. " + (fault.empty() ? rule : fault);
  }
  void report(RunContext& run) const {
    log_report(run, outputs,
               {"The following " + std::to_string(titles.size()) + " device(s) will not be updated", titles, rule});
  }
};

std::string left_out_line(std::size_t count, const std::string& rule) {
  return std::to_string(count) + " device(s) left out: " + rule;
}

/// For the end of a run that calls all others up to date.
void leave_behind(InstallerState& state, std::size_t outdated, const std::string& rule) {
  // One line for each rule, with a line break between them and none at the ends. A rule that left
  // out nothing outdated adds no line.
  if (outdated != 0) state.left_behind += (state.left_behind.empty() ? "" : "\n") + left_out_line(outdated, rule);
}

FlashDevices both(const FlashDevices& some, const FlashDevices& others) {
  FlashDevices common;
  // The algorithm needs both ranges sorted by the comparison it is given, so it gets the one by
  // which the sets are ordered.
  std::ranges::set_intersection(some, others, std::inserter(common, common.end()), FlashDevices::key_compare());
  return common;
}

/// A drive is a candidate once for each requirement that names it.
template <class Drive>
void match(DirectDrives<Drive>& drives, const std::vector<Requirement>& requirements, const std::string& version) {
  for (Drive& drive : drives.discoveredDrives) {
    // The size before the inner loop tells afterwards whether a requirement matched. A drive named
    // twice adds two entries, which later steps recognise by its address.
    const std::size_t before = drives.candidateDrives.size();
    for (const Requirement& requirement : requirements) {
      if (!requirement.satisfyModel(drive.model)) continue;
      // Version and action are set before the copy is made, as getInstallState reads the action
      // from the candidates and not from discoveredDrives.
      drive.component_firmware = version;
      drive.generateAction();
      drives.candidateDrives.push_back(drive);
    }
    if (drives.candidateDrives.size() == before) drives.unsupportedDrives.push_back(drive);
  }
}

/// Some drives behind MegaRAID and Marvell controllers are found in the tree, too. Not everybody tells the blanks in a
/// serial number.
bool are_twins(const FlashDeviceBase& device, const DirectDrive& drive) {
  const auto without_blanks = [](std::string text) {
    std::erase(text, ' ');
    return text;
  };
  const std::string serial = without_blanks(device.serialNumber());
  // Drives that tell no serial number are never twins, or two such drives would be taken for one.
  // Otherwise "S1 23" and "S123" are the same.
  return !serial.empty() && serial == without_blanks(drive.serial_number);
}

bool has_twin(const FlashDevices& devices, const DirectDrive& drive) {
  return std::ranges::any_of(devices, [&](const FlashDeviceBase* device) { return are_twins(*device, drive); });
}

/// They are flashed as what their controller says.
template <class Drive>
void drop_twins(InstallerState& state, const std::vector<Drive>& drives) {
  // The twin leaves both sets, so that it is neither flashed twice nor counted twice in the
  // summary.
  for (FlashDevices* const devices : {&state.flashCandidates, &state.supportedDevices})
    std::erase_if(*devices, [&](const FlashDeviceBase* device) {
      return std::ranges::any_of(drives, [&](const Drive& drive) { return are_twins(*device, drive); });
    });
}

// Just controllers are asked. A drive gives false here, and leaves_questions judges it by other
// signs.
bool is_silent(const FlashDeviceBase& device) {
  const auto* const controller = dynamic_cast<const Ctrl*>(&device);
  return controller && controller->is_silent();
}

void report_unwell_controllers(const InstallerState& state) {
  RunContext& run = *state.run;
  Report unwell{.header = "But these controllers aren't well", .reason = "Not all that hangs on them is found"};
  // Looks at what hangs directly on the root. Controllers that are in the gaps are skipped.
  for (hal::DeviceBase* const adapter : run.system.getDeviceTree()->getChildren())
    if (auto* const controller = dynamic_cast<Ctrl*>(adapter);
        controller && !controller->isOk() && !is_in_gaps(state, *controller))
      unwell.titles.push_back(controller->title() + "\n   " + fault_of(*controller));
  log_report(run, everywhere, unwell);
}

/// What a rule is against among the devices that the package fits.
struct Refusal {
  // The argument has been moved from by the time devices is set up, so devices reads the member
  // rule. That works because rule is declared, and so initialised, before devices.
  explicit Refusal(RefusalRule of)
      : rule(std::move(of)), devices{rule.filter.rule, rule.is_for_the_logs() ? logs : everywhere} {}

  RefusalRule rule;
  LeftOut devices;
};

/// Whether the package has newer firmware for the device.
template <class Device>
bool is_outdated(const RunContext& run, Device& device) {
  return keeps(RewriteFilter(run), device) && keeps(DowngradeFilter(run), device);
}

/// A drive of the tree that was refused isn't flashed on another road either.
template <class Drive>
void drop_refused(InstallerState& state, DirectDrives<Drive>& drives, std::vector<Refusal>& refusals,
                  const FlashDevices& counted) {
  std::set<std::string> seen;
  std::erase_if(drives.candidateDrives, [&](const Drive& drive) {
    for (auto& [rule, devices] : refusals) {
      // Passes over rules that hold for the tree alone, and over those that have nothing against
      // the drive or a twin of it. The first rule that remains takes the drive out.
      if (!rule.is_for_all_roads || (keeps(rule.filter, drive) && !has_twin(rule.filter.dropped, drive))) continue;
      if (!seen.insert(drive.address()).second) return true;  // the package names its model more than once
      devices.add(state, drive.getXmlDeviceID(), drive.title());
      // If the drive's twin was already counted as outdated in the tree, the drive adds nothing
      // here: one piece of hardware is one device in the line for the end of the run.
      devices.outdated += !has_twin(counted, drive) && is_outdated(*state.run, drive);
      state.run->logger.logEvent(ComponentLogger::refused_by_component);
      return true;
    }
    return false;
  });
}

/// They can be chosen, but aren't flashed as long as they are like this.
void report_unwell_drives(RunContext& run, const std::vector<DunmarDrive>& drives) {
  // With this option the status doesn't keep a drive from being flashed, so the warning would be
  // untrue.
  if (run.options.hasOpt("force-ignore-bad-dev-status")) return;
  Report unwell{.header = "The following drive(s) can't be updated as they are now",
                .reason = "A drive must be well, and the arrays of its controller, too, if it is in one"};
  for (const DunmarDrive& drive : drives)
    if (const std::string fault = fault_of(drive); !fault.empty())
      unwell.titles.push_back(drive.title() + "\n   " + fault);
  log_report(run, everywhere, unwell);
}

void report_unsupported(const InstallerState& state, const DeviceFilter& support) {
  FlashDevices devices = support.dropped;
  // The root is a node of the tree but no device that anybody could flash, so it mustn't appear in
  // the list.
  devices.erase(state.run->system.getDeviceTree().get());
  Report unsupported{"The following devices are not supported by this component", titles_of(devices), support.rule};
  if (!support.rule.empty()) {
    add_titles(unsupported.titles, state.dunmar.unsupportedDrives);
    add_titles(unsupported.titles, state.pellox.unsupportedDrives);
  }
  log_report(*state.run, engineering, unsupported);
}

void report_supported(InstallerState& state) {
  RunContext& run = *state.run;
  Report supported{"", titles_of(state.flashCandidates), "Meet all requirements"};
  add_titles(supported.titles, state.dunmar.candidateDrives);
  add_titles(supported.titles, state.pellox.candidateDrives);
  supported.header = "The following " + std::to_string(supported.titles.size()) + " devices are supported";
  log_report(run, engineering, supported);
  report_gaps(state);
  // Devices that fit but were refused have been found all the same, so the message is kept for a
  // run in which the drives, the tree and the refusals are all empty.
  if (!supported.titles.empty() || !state.supportedDevices.empty() || !state.refused.empty()) return;
  run.logger.printf(everywhere, "No device was found that this component supports\n");
  report_unwell_controllers(state);
}

// Judges the tree first and the direct drives after it, because their twins are looked up in what
// the rules dropped from the tree. The reports come last, when both are settled.
void filterFlashCandidates(InstallerState& state) {
  RunContext& run = *state.run;
  const std::vector<Requirement> requirements = getSupportedRequirements(run.component);
  DeviceFilter support = SupportFilter(requirements);
  std::vector<Refusal> refusals;
  for (RefusalRule& rule : refusal_rules(run, Moment::choice)) refusals.emplace_back(std::move(rule));
  DeviceFilters filters = {&support};
  // The filters are pointers into refusals, so nothing may be added to it from here on: growing
  // could move its elements and leave the pointers dangling.
  for (Refusal& refusal : refusals) filters.push_back(&refusal.rule.filter);
  state.flashCandidates = find_flashable(*run.system.getDeviceTree(), filters);
  state.supportedDevices = support.kept;

  FlashDevices counted;  // each by the first rule that is against it
  for (auto& [rule, devices] : refusals) {
    FlashDevices& refused = rule.filter.dropped;
    // Narrowed to devices that the package fits. The others are listed as unsupported and needn't
    // be told a second reason. The result replaces the filter's own list, which the steps below
    // read again.
    refused = both(support.kept, refused);
    for (FlashDeviceBase* device : refused) {
      const bool is_for_its_state = rule.refuses == RefusalRule::to_be_named, cannot_tell = is_silent(*device);
      devices.add(state, device->getID(), device->title(), is_for_its_state ? fault_of(*device) : "");
      // The insertion yields 1 for a device that is new to counted and 0 otherwise. So if two
      // rules are against the same outdated device, the first counts 1 and the second 0. A silent
      // controller isn't counted at all.
      if (rule.is_told_at_the_end() && !cannot_tell && is_outdated(run, *device))
        devices.outdated += counted.insert(device).second;
      if (is_for_its_state && cannot_tell) state.silentDevices.insert(device);
      if (rule.is_final) state.supportedDevices.erase(device);
    }
  }
  // A device that is also refused for something other than its state stays refused whatever it
  // would answer, so it isn't kept as silent. This takes a loop of its own, since such a rule may
  // come before the one that put the device in.
  for (const Refusal& refusal : refusals)
    if (refusal.rule.refuses != RefusalRule::to_be_named)
      for (FlashDeviceBase* device : refusal.rule.filter.dropped) state.silentDevices.erase(device);

  // The order matters. drop_twins needs the list of candidates before drop_refused shortens it:
  // the other way round, a drive refused behind its controller could leave its twin among the
  // tree's candidates and be flashed there.
  const auto take = [&](auto& drives) {
    match(drives, requirements, run.component.getVersion());
    drop_twins(state, drives.candidateDrives);
    drop_refused(state, drives, refusals, counted);
  };
  take(state.dunmar);
  take(state.pellox);

  report_unsupported(state, support);
  // The package's description of its dependencies is logged if a rule meant for the logs is
  // against some device of the tree. Direct drives don't count for this.
  const bool are_restricted = std::ranges::any_of(refusals, [](const Refusal& refusal) {
    return refusal.rule.is_for_the_logs() && !refusal.rule.filter.dropped.empty();
  });
  if (const std::string why = run.task.getNode("dependencies/description").getValue(); are_restricted && !why.empty())
    run.logger.printf(logs, "%s\n", why.c_str());
  for (const auto& [rule, devices] : refusals) {
    devices.report(run);
    leave_behind(state, devices.outdated, devices.rule);
  }
  report_unwell_drives(run, state.dunmar.candidateDrives);
  for (const DunmarDrive& drive : state.dunmar.candidateDrives)
    if (drive.interface_type == names::ATTR_VALUE_INTERFACE_NVME && drive.state == names::ATTR_VALUE_STATE_OFFLINE)
      run.logger.printf(everywhere, "%s\n", megaraid::advice_for_offline(drive).c_str());
  report_supported(state);
}

/// New firmware runs at once where that is possible, unless TASK.xml wants it otherwise.
bool impose_flash_method(FlashDeviceBase& device) {
  using enum FlashDeviceBase::FlashType;
  // A type that is already set is just checked and never replaced, so a device that can't do what
  // was asked for gives false instead of being flashed in another way.
  if (device.getFlashType() != unknown) return device.supportFlashType(device.getFlashType());
  // The second type is tried if the first was turned down. When both are, the device has no way to
  // be flashed now.
  return device.setFlashType(ndu, false) || device.setFlashType(deferred, false);
}

/// A drive that nobody knows how to flash, for it didn't tell. It isn't unable.
bool hides_its_abilities(const FlashDeviceBase& device) {
  // All three must hold: it is a drive, no type could be settled, and questions to it are still
  // open. A drive that answered everything and supports nothing is unable, and gives false.
  return dynamic_cast<const Disk*>(&device) && device.getFlashType() == FlashDeviceBase::FlashType::unknown &&
         device.getInterface()->commands().leaves_questions_open(device.getID());
}

bool leaves_questions(const FlashDeviceBase& device) {
  return is_silent(device) || hidesItsVendor(device) || hides_its_abilities(device);
}

/// After a boot a drive answers its first questions with what is new, or it still starts. Only that is waited for: one
/// that sleeps, tests or erases itself can do so for hours.
bool answers_after_all(FlashDeviceBase& device, std::chrono::steady_clock::duration patience = to_be_back) {
  const auto* const drive = dynamic_cast<const Disk*>(&device);
  if (!drive) return false;
  // Asks until the drive is no longer on its way to being ready, or until the patience is used up.
  // Other states, such as sleep, end the waiting at once.
  const auto readiness = ask_before_flash(
      patience, [&] { return drive->readiness(); }, [](const auto& told) { return !told.sense.is_becoming_ready(); });
  // A refusal is an answer too, so such a drive is judged further, like a ready one.
  if (!readiness.is_ready && !readiness.sense.is_refusal()) return false;
  // What was learned while the drive was starting must be forgotten first, or the flash method
  // would be judged by the old answers.
  device.refresh();
  return impose_flash_method(device) && !leaves_questions(device);
}

/// The search asks drives on adapters for their size, and waits for those that start.
bool was_waited_for(const FlashDeviceBase& device) {
  // A size of 0 is taken as the sign that the search waited for this drive in vain. It then gets
  // the time once_more and not all that is left.
  return device.isType(hal::TypeNonKestroDrive) && device.getAttr(names::ATTR_NAME_TOTAL_BLOCKS) == "0";
}

void imposeFlashMethodOnCandidates(InstallerState& state) {
  const bool online = SystemInterface::isOnline();
  const auto end = host::machine().steady_now() + to_be_back;  // of all waiting here
  std::size_t outdated = 0;
  std::erase_if(state.flashCandidates, [&](FlashDeviceBase* device) {
    // Has to be read before impose_flash_method, which may set the type itself. Afterwards a type
    // from TASK.xml couldn't be told from one chosen here.
    const bool forced = device->getFlashType() != FlashDeviceBase::FlashType::unknown;
    if (impose_flash_method(*device)) return false;
    if (hides_its_abilities(*device)) {
      // The drives draw on one common deadline: what the first uses up is missing for the next.
      // Once it has passed, the remaining ones aren't waited for at all, so many dead drives don't
      // add up their waits.
      const auto patience = end - host::machine().steady_now();
      if (patience.count() > 0 && answers_after_all(*device, was_waited_for(*device) ? once_more : patience))
        return false;
      return state.silentDevices.insert(device).second;
    }
    state.refused[device->getID()] = device->title() + " isn't updated. It can't be flashed now";
    outdated += is_outdated(*state.run, *device);
    // The message blames the running host just where that can be the reason: the system is online
    // and no type was prescribed. Otherwise a plainer one goes to the engineering log.
    if (online && !forced)
      state.run->logger.printf(
          logs, "Device %s will not be updated because it does not support deferred or immediate flashing online\n",
          device->title().c_str());
    else
      state.run->logger.printf(
          engineering, "Device %s will not be updated because it does not support deferred or immediate flashing\n",
          device->getID().c_str());
    return true;
  });
  leave_behind(state, outdated,
               online ? "They can't be flashed while the host is at work" : "They can't be flashed now");
}

bool is_makers_drive(const FlashDeviceBase& device) {
  return dynamic_cast<const Disk*>(&device) && isFlashTargetQN(device);
}

/// The oldest controller; without one the oldest of the others, and the maker's own drives last.
const FlashDeviceBase* getOldestSupportedDevice(const FlashDevices& devices) {
  // Three separate searches, because the maker's drives are compared as QNDriveVersion and the
  // rest as SimpleVersion, and the two don't mix. An empty set gives a null pointer, which
  // log_summary allows for.
  const FlashDeviceBase *controller = nullptr, *drive = nullptr, *other = nullptr;
  for (const FlashDeviceBase* device : devices) {
    if (is_makers_drive(*device)) {
      if (!drive || QNDriveVersion(device->firmware()) < QNDriveVersion(drive->firmware())) drive = device;
      continue;
    }
    // A reference to the pointer itself, so that the next line serves both groups. Of equally old
    // devices the first one stays.
    const FlashDeviceBase*& oldest = dynamic_cast<const Ctrl*>(device) ? controller : other;
    if (!oldest || SimpleVersion(device->firmware()) < SimpleVersion(oldest->firmware())) oldest = device;
  }
  return controller ? controller : other ? other : drive;
}

// log_summary prints the value as a number, from 0 for NoDevices to 3 for DowngradeOnly, so a
// change of the order changes what the log says.
enum class InstallState { NoDevices, UpgradeAvailable, AlreadyCurrent, DowngradeOnly };

InstallState getInstallState(const InstallerState& state) {
  std::vector<std::string> actions;
  const RunContext& run = *state.run;
  for (const FlashDeviceBase* device : state.supportedDevices) {
    const std::string active = device->firmware(), target = run.component.getVersion(*device, run.directory);
    // Each kind of device has its own way to compare versions: controllers and other devices that
    // aren't drives, the maker's drives, and foreign drives. Direct drives bring their action
    // along from match().
    if (!dynamic_cast<const Disk*>(device))
      actions.push_back(flashAction(compare_versions(active, target)));
    else if (is_makers_drive(*device))
      actions.push_back(flashAction(QNDriveVersion(active) <=> QNDriveVersion(target)));
    else
      actions.push_back(flashAction(SimpleVersion(active) <=> SimpleVersion(target)));
  }
  for (const DunmarDrive& drive : state.dunmar.candidateDrives) actions.push_back(drive.action);
  for (const PelloxDrive& drive : state.pellox.candidateDrives) actions.push_back(drive.action);
  const auto any = [&](const char* action) { return std::ranges::find(actions, action) != actions.end(); };
  // The most useful action decides for all: one "upgrade" among many "rewrite" gives
  // UpgradeAvailable, and "rewrite" beside older targets gives AlreadyCurrent. DowngradeOnly is
  // what remains if there are devices but neither word occurs.
  if (any("upgrade")) return InstallState::UpgradeAvailable;
  if (any("rewrite")) return InstallState::AlreadyCurrent;
  return actions.empty() ? InstallState::NoDevices : InstallState::DowngradeOnly;
}

void log_summary(const InstallerState& state) {
  struct Device {
    std::string title = "n/a";
    std::string version = "n/a";
  } oldest;
  bool found = false;
  const auto consider = [&](const std::string& title, const std::string& version) {
    // The first device is taken without a comparison, since the "n/a" that stands there at the
    // start is no version. After that a strictly older one is needed to replace it.
    if (!found || QNDriveVersion(version) < QNDriveVersion(oldest.version)) oldest = {title, version};
    found = true;
  };
  RunContext& run = *state.run;
  const FlashDeviceBase* const device = getOldestSupportedDevice(state.supportedDevices);
  if (device) consider(device->title(), device->firmware());
  for (const DunmarDrive& drive : state.dunmar.candidateDrives) consider(drive.title(), drive.firmware);
  for (const PelloxDrive& drive : state.pellox.candidateDrives) consider(drive.title(), drive.firmware);
  // The image version is that for the oldest device of the tree, even if a direct drive turned out
  // to be older. Without a device in the tree it is the package's own version.
  const std::string version = run.component.getVersion(),
                    image_version = device ? run.component.getVersion(*device, run.directory) : version;
  run.logger.printf(summary,
                    "Any Supported?:        %s\nComponent Version:     %s\nOldest Device:         %s (%s)\n"
                    "Image Version:         %s\nInstaller State:       %d\n",
                    found ? "yes" : "no", version.c_str(), oldest.title.c_str(), oldest.version.c_str(),
                    image_version.c_str(), static_cast<int>(getInstallState(state)));
}

std::strong_ordering compare(const FlashDeviceBase& device, const std::string& one, const std::string& other) {
  return dynamic_cast<const Disk*>(&device) ? last_four(one) <=> last_four(other) : compare_versions(one, other);
}

/// What a drive or a controller runs from the next boot on, if that isn't what it runs now. Empty for other devices.
std::string waiting_firmware(const FlashDeviceBase& device) {
  const bool is_drive = dynamic_cast<const Disk*>(&device);
  // Drives and controllers tell their pending version under different attributes. The blanks
  // around it are cut off, so that a field of nothing but blanks counts as empty.
  const std::string field = device.getAttr(is_drive ? names::PhysicalDriveAttrDeferredFirmware
                                                    : names::ATTR_NAME_FIRMWARE_VERSION_PENDING),
                    running = is_drive ? device.firmware() : device.getAttr(names::ATTR_NAME_FIRMWARE_VERSION),
                    waiting{trimmed(field)};
  // Many devices may name the version they already run. That isn't waiting, so a field equal to
  // the running version gives empty text.
  return !waiting.empty() && compare(device, waiting, running) != 0 ? waiting : "";
}

/// Those that are left alone are up to date or newer only until then. Those that are flashed lose it, which isn't said
/// of older firmware.
void report_waiting_firmware(RunContext& run, const std::vector<const DeviceFilter*>& filters,
                             const FlashDevices& targets) {
  std::vector<std::string> kept, lost;
  for (const DeviceFilter* filter : filters)
    for (const FlashDeviceBase* device : filter->dropped)
      if (const std::string waiting = waiting_firmware(*device); !waiting.empty())
        kept.push_back(device->title() + ": " + waiting);
  // Told just where something is lost: if the package has 5.10, a waiting 5.20 is listed and a
  // waiting 5.00 isn't.
  for (const FlashDeviceBase* device : targets)
    if (const std::string waiting = waiting_firmware(*device);
        !waiting.empty() && compare(*device, waiting, run.component.getVersion(*device, run.directory)) > 0)
      lost.push_back(device->title() + ": " + waiting);
  log_report(run, everywhere,
             {"The following " + std::to_string(kept.size()) + " device(s) will run other firmware after a reboot",
              kept, "It was flashed earlier. With --force this package's firmware takes its place"});
  log_report(run, everywhere,
             {"The following " + std::to_string(lost.size()) + " device(s) lose newer firmware that waits for a reboot",
              lost, "This package's firmware takes its place"});
}

/// Nothing is sent to a controller or drive that doesn't answer. It counts as one that falls silent a moment later.
/// When the run is told to end, nobody is waited for, and their tasks say that they get nothing.
Outcome drop_silent(RunContext& run, FlashDevices& targets) {
  Outcome worst = outcomes::NothingToFlash;
  if (run.options.hasOpt("force-ignore-bad-dev-status")) return worst;
  std::erase_if(targets, [&](FlashDeviceBase* device) {
    // The checks run from cheap to slow. A device without open questions stays, a stop ends the
    // matter, and the wait comes last. A silent controller isn't waited for, as answers_after_all
    // returns false at once for anything but a drive.
    if (!leaves_questions(*device) || StopSignals::last() || answers_after_all(*device)) return false;
    // Asked again because the signal may have come during the wait. The false answer then says
    // nothing about the device, which stays among the targets.
    if (StopSignals::last()) return false;
    const Outcome outcome = Outcome(outcomes::FlashNotAllowed) << device->title() << " doesn't answer";
    run.logger.printf(logs, "%s\n", outcome.text().c_str());
    run.logger.logEvent(outcome->counts_as);
    worst.add(outcome);
    return true;
  });
  return worst;
}

}  // namespace

void identifyFlashCandidates(InstallerState& state) {
  asToolError("exception while identifying flash candidates", [&] {
    // The steps build on each other: the second shortens the candidates that the first found, and
    // the summary describes what is left. An exception in one of them ends as a tool error.
    filterFlashCandidates(state);
    imposeFlashMethodOnCandidates(state);
    log_summary(state);
    // Counts the refused devices of the tree as a difference: 10 supported and 7 wanted give 3.
    // Refused direct drives were already logged one by one in drop_refused.
    state.run->logger.logEvent(ComponentLogger::refused_by_component,
                               static_cast<unsigned>(state.supportedDevices.size() - state.wanted().size()));
  });
}

Outcome filterFlashTargets(RunContext& run, FlashDevices& targets) {
  // Built anew from the run, since the devices are judged as they are now and not as they were
  // when they were found.
  DeviceFilter vendor = DeviceVendorFilter(run), blank = BlankVersionFilter(run), downgrade = DowngradeFilter(run),
               rewrite = RewriteFilter(run);
  // Has to be taken before targets is replaced by what the filters leave over.
  const std::size_t chosen = targets.size();
  targets = find_flashable(targets, {&vendor, &blank, &downgrade, &rewrite});
  const std::size_t left = targets.size();
  Outcome left_out = outcomes::NothingToFlash;
  for (const DeviceFilter* filter : {&vendor, &blank, &downgrade, &rewrite}) {
    LeftOut{filter->rule, logs, titles_of(filter->dropped)}.report(run);
    // A filter that dropped nothing mustn't add its outcome, or the run would report a reason that
    // applies to no device.
    if (!filter->dropped.empty()) left_out.add(filter->outcome);
  }
  report_waiting_firmware(run, {&downgrade, &rewrite}, targets);
  // Logged before drop_silent, which logs its own devices. With 5 chosen and 3 left, 2 are refused
  // here, and a silent one among the 3 is counted there, so no device counts twice.
  run.logger.logEvent(ComponentLogger::refused_by_component, static_cast<unsigned>(chosen - left));
  if (!vendor.dropped.empty())  // they needn't be up to date
    left_out.remark(left_out_line(vendor.dropped.size(), vendor.rule));
  Outcome outcome = drop_silent(run, targets);
  outcome.add(left_out);
  return outcome;
}

}  // namespace KestroComponent
