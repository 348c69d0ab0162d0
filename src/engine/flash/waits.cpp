#include "engine/flash/waits.hpp"

namespace KestroComponent {

using enum ComponentLogger::Output;

OutcomeOr<MayBeFlashed> wait_for_others(RunContext& run, const std::string& next,
                                        const MissingDevices::Arrays& arrays) {
  const auto find = [&] { return run.missing.find(arrays); };
  auto missing = find();
  if (missing && missing->device->can_be_asked()) missing = wait_long(run, find, missing);
  if (!missing) return MayBeFlashed();
  if (missing->state == MissingDevices::silent) run.missing.give_up(missing->device);
  const std::string& title = missing->device->title;
  const std::string why =
      (title == next ? "Another " : "") + title +
      (missing->state == MissingDevices::silent ? " hasn't answered since its flash" : " isn't ready since its flash");
  if (run.ignores(next + ": " + why, logs)) return MayBeFlashed();
  run.advice.clear();  // nobody is to run the package again now
  return Outcome(outcomes::FlashNotAllowed, why + ". Find out why before you run this package again");
}

MissingDevices::Readiness come_to_answer(RunContext& run, const std::function<MissingDevices::Readiness()>& ask,
                                         bool must_be_ready, std::chrono::seconds longest_silence) {
  const bool may_start = must_be_ready && !run.has_waited_for_start;
  const auto start = host::machine().steady_now();
  auto will_do = [&, silences = 0, others = 0](const MissingDevices::Readiness& told) mutable {
    if (!told.answers) return ++silences > 1 && host::machine().steady_now() - start >= longest_silence;
    return !must_be_ready || told.is_ready || (!told.sense.is_becoming_ready() && ++others == 2);
  };
  const auto told = ask_before_flash(may_start ? to_be_back : longest_silence, ask, will_do);
  if (may_start && told.sense.is_becoming_ready() && !StopSignals::last()) run.has_waited_for_start = true;
  return told;
}

MissingDevices::State wait_until_back(RunContext& run, MissingDevices::Place device, bool has_failed) {
  using enum MissingDevices::State;
  MissingDevices::State state = has_failed ? run.missing.ask(device) : run.missing.wait_for(device);
  if (has_failed && state == silent && run.has_waited_in_vain) state = run.missing.wait_for(device);
  return MissingDevices::holds_up(state, !device->arrays.empty()) ? state : back;
}

Outcome cancel(RunContext& run, const std::string& device) {
  run.logger.printf(everywhere, "Canceling Flash of <%s>\n", device.c_str());
  return outcomes::FlashingInterrupt;
}

}  // namespace KestroComponent
