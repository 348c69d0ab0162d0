#include "engine/flash/wait_for_drives.hpp"

namespace KestroComponent {

OutcomeOr<MayBeFlashed> wait_for_silent_drives(RunContext& run, const std::string& next) {
  const auto silent = wait_for_drives(run, [&] { return run.silent_drives.find(); });
  if (!silent) return MayBeFlashed();
  const std::string why = *silent + " hasn't answered since its flash";
  const bool ignored = run.options.hasOpt("force-ignore-bad-dev-status");
  run.logger.printf(ComponentLogger::summary | ComponentLogger::engineering, "%s: %s%s\n", next.c_str(), why.c_str(),
                    ignored ? ", ignoring..." : "");
  run.silent_drives.give_up();
  if (ignored) return MayBeFlashed();
  return Outcome(outcomes::FlashNotAllowed, why + ". Find out why before you run this package again");
}

}  // namespace KestroComponent
