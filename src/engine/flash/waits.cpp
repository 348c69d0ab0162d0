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
  // What there is to wait for, as the run notes it when that was in vain.
  const auto awaited = [&](const MissingDevices::Readiness& told) -> std::atomic<bool>* {
    if (!told.answers) return &run.has_waited_for_answer;
    return must_be_ready && told.sense.is_becoming_ready() ? &run.has_waited_for_start : nullptr;
  };
  auto will_do = [&, start = host::machine().steady_now(), questions = 0,
                  others = 0](const MissingDevices::Readiness& told) mutable {
    const std::atomic<bool>* const in_vain = awaited(told);
    if (!in_vain) return !must_be_ready || told.is_ready || ++others == 2;
    const auto patience = must_be_ready && !*in_vain ? to_be_back : longest_silence;
    return ++questions > 1 && host::machine().steady_now() - start >= patience;
  };
  const auto told = ask_before_flash(to_be_back, ask, will_do);
  if (std::atomic<bool>* const in_vain = awaited(told); in_vain && must_be_ready && !StopSignals::last())
    *in_vain = true;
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
