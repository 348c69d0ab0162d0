/*
 * Flashes drives that are reached through their controllers, with one sequence of templates for
 * both kinds. filter() sorts the chosen drives into those to flash and those left out, then
 * flash_targets() takes them one by one through flash() and its reports. Just before the image
 * goes out, the flashing code calls back to have the drive judged once more, as it may have
 * changed during the wait. Each result ends up in the outcome, the summary and the counter of the
 * DirectDrives, and a failure or a stop doesn't keep the later drives from getting theirs.
 */
#include "engine/installer/direct_flash.hpp"

#include <set>

#include "base/text.hpp"
#include "engine/flash/device_filters.hpp"
#include "engine/flash/waits.hpp"
#include "engine/runtime/common_time.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/signals.hpp"

namespace KestroComponent {

using namespace outcomes;
using enum ComponentLogger::Output;

namespace {

const std::string rule = Extensions::String::times("=", 85) + "\n";

std::string location_of(const DunmarDrive& drive) { return drive.title(); }
std::string location_of(const PelloxDrive&) { return std::string(names::ATTR_VALUE_SLOT_UNKNOWN); }

/// Puts the chosen drives that may be flashed into drivesToFlash.
template <class Drive>
void filter(RunContext& run, DirectDrives<Drive>& drives, const std::vector<Drive>& chosen) {
  const DeviceFilter rewrite = RewriteFilter(run), downgrade = DowngradeFilter(run);
  std::vector<Drive> up_to_date, newer;
  std::set<std::string> seen;
  for (const Drive& drive : chosen) {
    if (!seen.insert(drive.address()).second) continue;  // the package names its model more than once
    // The checks form a chain, so a drive that both filters are against lands in up_to_date alone
    // and is counted once.
    if (!keeps(rewrite, drive))
      up_to_date.push_back(drive);
    else if (!keeps(downgrade, drive))
      newer.push_back(drive);
    else
      drives.drivesToFlash.push_back(drive);
  }
  const auto report = [&](const std::vector<Drive>& left_out, const Outcome& outcome, const char* reason) {
    // An empty list must leave no trace: otherwise the outcome for drives left out would be added
    // though none was.
    if (left_out.empty()) return;
    drives.outcome.add(outcome);
    run.logger.printf(logs, "The following device(s) will not be updated \n");
    for (const Drive& drive : left_out) run.logger.printf(logs, "* %s \n", drive.title().c_str());
    run.logger.logEvent(outcome->counts_as, static_cast<unsigned>(left_out.size()));
    run.logger.printf(logs, "Reason: \n %s", reason);
  };
  report(up_to_date, rewrite.outcome,
         "Device(s) are up - to - date and can only be updated with --force or --rewrite\n\n");
  report(newer, downgrade.outcome,
         "Device(s) are up - to - date and can only be updated with --force or --downgrade\n");
}

template <class Drive>
void report_begin(RunContext& run, const Drive& drive) {
  const std::string title = drive.title();
  run.logger.printf(terminal, "Flashing %s [%s]\n", title.c_str(), drive.FWto().c_str());
  run.logger.printf(engineering, "\n%s%sFlashing device: %s\n%s", rule.c_str(), rule.c_str(),
                    drive.getDrivedata().c_str(), rule.c_str());
  run.logger.printf(summary, "%s Begin flash\nModel: %s\nLocation: %s\n%s\n", CommonTime().toStr().c_str(),
                    drive.model.c_str(), location_of(drive).c_str(), drive.FWto1().c_str());
}

void report_end(RunContext& run, const DirectDrive& drive, const Outcome& outcome) {
  const std::string message = std::string(trimmed(outcome.text())) + "\n";
  run.logger.printf(logs, "%s Complete flash, status %d\n%s\n", CommonTime().toStr().c_str(), outcome->code,
                    message.c_str());
  run.logger.printf(engineering, "\n%sCompleted flash of device: %s %s%s%s", rule.c_str(), drive.getDrivedata().c_str(),
                    message.c_str(), rule.c_str(), rule.c_str());
  run.logger.printf(terminal, "%s", message.c_str());
}

OutcomeOr<MayBeFlashed> check_status(RunContext& run, const DirectDrive& drive) {
  const std::string fault = drive.fault();
  // An empty fault means that the drive is well. The option lets a faulty drive through here, but
  // the other checks of flash() still apply to it.
  if (fault.empty() || run.options.hasOpt("force-ignore-bad-dev-status")) return MayBeFlashed();
  run.logger.printf(engineering, "Status of device %s is now %s\n", drive.title().c_str(), fault.c_str());
  return Outcome(FlashNotAllowed) << fault_of(drive) << "\nUsually this is because an Array/LUN has become degraded.";
}

/// The drive gets what it runs afterwards.
template <class Drive>
Outcome flash(RunContext& run, const DirectDrives<Drive>& drives, Drive& drive) try {
  report_begin(run, drive);
  const std::string image = image_for_drives(run);
  const Outcome failed = Outcome(DriveFlashFailed) << "Device flashing failed to " + drive.title();
  if (image.empty()) {
    run.logger.printf(logs, "The package has no firmware image for %s\n", drive.title().c_str());
    return failed;
  }
  if (run.lost_controllers.contains(drive.controller_key()))
    return Outcome(FlashNotAllowed) << "Its controller doesn't answer.";
  OutcomeOr<MayBeFlashed> refusal = wait_for_others(run, drive.title(), drive.arrays());
  // The stop is asked for before the refusal is looked at, so that a wait cut short by a signal is
  // told as cancelled and not as refused.
  if (StopSignals::last()) return cancel(run, drive.title());
  if (refusal) return *refusal;
  // Works on its own copy of the drive as it was chosen, since flashing may change drive itself.
  // What it decides is left in refusal, which the outcome below reads.
  const auto may_be_flashed = [&, chosen = drive, is_first = true](const Drive& now) mutable {
    refusal = check_status(run, now);
    if (!refusal) refusal = is_first ? judge_again(run, chosen, now) : check_identity(chosen, now);
    // The full judgement is repeated until it has passed once. After that a call checks the status
    // and that it is still the same drive: refused, passed, asked again gives judge_again,
    // judge_again, check_identity.
    is_first = is_first && refusal;
    return !refusal;
  };
  const std::optional<hal::Flashed> flashed = drives.flash(drive, image, may_be_flashed);
  // No value means that the run was told to end, unlike a value that is false, which is a failed
  // flash.
  if (!flashed) return cancel(run, drive.title());
  // Both are needed for the immediate success: a drive that could switch at once but doesn't run
  // the package's firmware is told as deferred.
  const bool runs_it = drive.runs_at_once() && drive.runs_component_firmware();
  // The order matters: a refused drive wasn't flashed either, so the refusal must be looked at
  // before the failure, or its reason would be lost.
  Outcome outcome = refusal                   ? *refusal
                    : !*flashed               ? failed
                    : flashed->is_unconfirmed ? Outcome(UnconfirmedDriveFlash)
                    : runs_it                 ? Outcome(ImmediateFlashSuccess)
                                              : Outcome(DeferredDriveFlashSuccess);
  if (!flashed->remark.empty()) outcome.remark(flashed->remark);
  if (flashed->may_wait) outcome.remark(new_firmware_may_wait);
  return outcome;
} catch (const std::exception& error) {
  return {UnexpectedError, error.what()};
}

template <class Drive>
void flash_targets(RunContext& run, DirectDrives<Drive>& drives, const std::vector<Drive>& chosen) {
  filter(run, drives, chosen);
  for (const Drive& drive : drives.drivesToFlash) {
    // A copy takes the changes that flashing makes, and the end report reads it. The entry in
    // drivesToFlash stays as it was before.
    Drive flashed = drive;
    // After a stop the loop isn't left: the remaining drives go through cancel(), so that they too
    // are counted and appear in flashSummary.
    const Outcome outcome = StopSignals::last() ? cancel(run, drive.title()) : flash(run, drives, flashed);
    if (outcome->code != FlashingInterrupt.code) report_end(run, flashed, outcome);
    run.logger.logEvent(outcome->counts_as);
    drives.outcome.add(outcome);
    drives.flashSummary += "[" + drive.title() + "]: " + std::to_string(outcome->code) + "\n" + outcome.text() + "\n";
    ++drives.finished;
  }
}

}  // namespace

void dunmarflashTargets(InstallerState& state, const std::vector<DunmarDrive>& chosen) {
  flash_targets(*state.run, state.dunmar, chosen);
}

std::optional<hal::Flashed> flashPelloxDrive(RunContext& run, const std::shared_ptr<PelloxDriveInterface>& controller,
                                             const PelloxDrive& drive, const std::string& image,
                                             const std::function<bool(const PelloxDrive&)>& may_be_flashed) {
  std::optional<MissingDevices::Place> place;
  const auto begin = [&](const PelloxDrive& now) {
    // A stop comes first, so that nobody judges the drive any more and no refusal is noted for it.
    if (StopSignals::last() || !may_be_flashed(now)) return false;
    // The question is asked again after this call is over, so it holds the controller and the
    // drive by value; references would dangle.
    const auto ask = [controller, now]() -> MissingDevices::Readiness { return {.answers = controller->finds(now)}; };
    place = run.missing.add({.title = drive.title(), .ask = ask});
    return true;
  };
  const hal::Flashed flashed = controller->runPelloxFlash(drive, image, begin);
  // Without a place the flash never got past begin. A stop then gives no value, and otherwise the
  // tool's own answer is passed on.
  if (!place) return StopSignals::last() ? std::nullopt : std::optional(flashed);
  const bool is_back = wait_until_back(run, *place, !flashed) == MissingDevices::back;
  run.missing.release(*place);
  // The tool's success doesn't count if the drive stays away: the result is then a failure with a
  // remark of its own. The place was released before, whichever way the wait ended.
  return is_back ? flashed : hal::Flashed(false, "It hasn't answered since", true);
}

void pelloxflashTargets(InstallerState& state, const std::vector<PelloxDrive>& chosen) {
  flash_targets(*state.run, state.pellox, chosen);
}

}  // namespace KestroComponent
