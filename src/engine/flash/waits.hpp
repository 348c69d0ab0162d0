// The waits around a flash: for other devices that are away with their firmware, for the device itself to be ready, and
// then for it to be back. Being told to end the run ends those before the flash.
#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <type_traits>

#include "engine/flash/run_context.hpp"
#include "engine/runtime/ask_until.hpp"
#include "engine/runtime/outcome.hpp"

namespace KestroComponent {

/// Like `ask_until`, for a device that hasn't got anything yet.
template <class Ask, class Judge>
auto ask_before_flash(std::chrono::steady_clock::duration patience, Ask&& ask, Judge&& will_do) {
  return ask_until(patience, ask, [&](const auto& answer) { return will_do(answer) || StopSignals::last(); });
}

/// The long wait of a run, for somebody whom `find_busy` has found. Returns whom it still finds at the end. A run waits
/// in vain only once, and with --force-ignore-bad-dev-status never. Then there is only a second look.
template <class Find>
auto wait_long(RunContext& run, Find&& find_busy, std::invoke_result_t<Find> busy) {
  if (!busy) return busy;
  if (run.has_waited_in_vain || run.options.hasOpt("force-ignore-bad-dev-status")) {
    host::machine().sleep(std::chrono::seconds(1));  // what befell one question would befall the other
    return find_busy();
  }
  busy = ask_before_flash(std::chrono::minutes(5), find_busy, [](const auto& found) { return !found; });
  run.has_waited_in_vain = busy && !StopSignals::last();
  return busy;
}

/// Whether a device of these arrays may get firmware, or another one isn't back from its flash.
OutcomeOr<MayBeFlashed> wait_for_others(RunContext& run, const std::string& next, const MissingDevices::Arrays& arrays);

/// What a device says before its flash. It is taken to be silent after `longest_silence` only. One whose array will
/// have to do without it is waited for longer while it is silent, or still starts. In a run each is in vain only once.
MissingDevices::Readiness come_to_answer(RunContext& run, const std::function<MissingDevices::Readiness()>& ask,
                                         bool must_be_ready, std::chrono::seconds longest_silence);

/// What a device is when it has taken firmware: back when it holds up nobody. One whose flash failed isn't waited for,
/// since the next device does that, as long as it still does.
MissingDevices::State wait_until_back(RunContext& run, MissingDevices::Place device, bool has_failed);

/// For a device that gets nothing because the run was told to end.
Outcome cancel(RunContext& run, const std::string& device);

}  // namespace KestroComponent
