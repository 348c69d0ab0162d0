#include "engine/flash/waits.hpp"

namespace KestroComponent {

constexpr int logs = ComponentLogger::summary | ComponentLogger::engineering;

OutcomeOr<MayBeFlashed> wait_for_others(RunContext& run, const std::string& next,
                                        const MissingDevices::Arrays& arrays) {
  const auto find = [&] { return run.missing.find(arrays); };
  auto missing = find();
  if (missing && missing->device->can_be_asked()) missing = wait_long(run, find, missing);
  if (!missing) return MayBeFlashed();
  missing->device->is_given_up = missing->state == MissingDevices::silent;
  const std::string& title = missing->device->title;
  const std::string why =
      (title == next ? "Another " : "") + title +
      (missing->state == MissingDevices::silent ? " hasn't answered since its flash" : " isn't ready since its flash");
  const bool ignored = run.options.hasOpt("force-ignore-bad-dev-status");
  run.logger.printf(logs, "%s: %s%s\n", next.c_str(), why.c_str(), ignored ? ", ignoring..." : "");
  if (ignored) return MayBeFlashed();
  return Outcome(outcomes::FlashNotAllowed, why + ". Find out why before you run this package again");
}

MissingDevices::Readiness come_to_be_ready(RunContext& run, const std::function<MissingDevices::Readiness()>& ask) {
  const auto patience = run.has_waited_for_start ? once_more : to_be_back;
  const auto told = ask_before_flash(patience, ask, [others = 0](const auto& answer) mutable {
    return answer.is_ready || !answer.answers || (!answer.sense.is_becoming_ready() && ++others == 2);
  });
  run.has_waited_for_start = run.has_waited_for_start || (told.sense.is_becoming_ready() && !StopSignals::last());
  return told;
}

MissingDevices::State wait_until_back(RunContext& run, MissingDevices::Place device, bool has_failed) {
  using enum MissingDevices::State;
  MissingDevices::State state = has_failed ? run.missing.ask(device) : run.missing.wait_for(device);
  if (has_failed && state == silent && run.has_waited_in_vain) state = run.missing.wait_for(device);
  return MissingDevices::holds_up(state, !device->arrays.empty()) ? state : back;
}

Outcome cancel(RunContext& run, const std::string& device) {
  run.logger.printf(logs | ComponentLogger::terminal, "Canceling Flash of <%s>\n", device.c_str());
  return outcomes::FlashingInterrupt;
}

}  // namespace KestroComponent
