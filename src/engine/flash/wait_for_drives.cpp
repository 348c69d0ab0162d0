#include "engine/flash/wait_for_drives.hpp"

namespace KestroComponent {

OutcomeOr<MayBeFlashed> wait_for_silent_drives(RunContext& run, const std::string& next) {
  return wait_for_drives(run, run.silent_drives, " hasn't answered since its flash", next);
}

OutcomeOr<MayBeFlashed> wait_for_drives(RunContext& run, AwaitedDrives& drives, const char* state,
                                        const std::string& next) {
  const auto busy = wait_long(run, [&] { return drives.find(); });
  if (!busy) return MayBeFlashed();
  const std::string why = *busy + state;
  const bool ignored = run.options.hasOpt("force-ignore-bad-dev-status");
  run.logger.printf(ComponentLogger::summary | ComponentLogger::engineering, "%s: %s%s\n", next.c_str(), why.c_str(),
                    ignored ? ", ignoring..." : "");
  drives.give_up();
  if (ignored) return MayBeFlashed();
  return Outcome(outcomes::FlashNotAllowed, why + ". Find out why before you run this package again");
}

}  // namespace KestroComponent
