// Waits for drives that are busy with their new firmware before the next one gets any.
#pragma once

#include <chrono>
#include <string>

#include "engine/flash/run_context.hpp"
#include "engine/runtime/ask_until.hpp"
#include "engine/runtime/outcome.hpp"

namespace KestroComponent {

/// The long wait of a run. Returns whom `find_busy` still finds at the end. A run waits in vain only once, and with
/// --force-ignore-bad-dev-status never.
template <class Find>
auto wait_long(RunContext& run, Find&& find_busy) {
  auto busy = find_busy();
  if (!busy || run.has_waited_in_vain || run.options.hasOpt("force-ignore-bad-dev-status")) return busy;
  busy = ask_until(std::chrono::minutes(5), find_busy, [](const auto& found) { return !found; });
  run.has_waited_in_vain = static_cast<bool>(busy);
  return busy;
}

/// Whether a drive may get firmware though another one is silent since its flash, wherever that one is.
OutcomeOr<MayBeFlashed> wait_for_silent_drives(RunContext& run, const std::string& next);
/// The same for other drives that the next one has to wait for, with what there is to say of them.
OutcomeOr<MayBeFlashed> wait_for_drives(RunContext& run, AwaitedDrives& drives, const char* state,
                                        const std::string& next);

}  // namespace KestroComponent
