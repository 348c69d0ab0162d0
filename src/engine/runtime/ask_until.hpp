// Waits for a device, by one clock: what the questions themselves take counts, too.
#pragma once

#include <chrono>
#include <utility>

#include "host/host.hpp"

/// So long a drive may take to be back and well after its flash, and a controller to answer again.
constexpr std::chrono::seconds to_be_back{120};
/// For a question that only is put again.
constexpr std::chrono::seconds once_more{0};

/// Puts a question each second until its answer will do, and once more when the time is over: a device may have come
/// back while the one before was held. Returns the last answer. It is put twice at least, since any can get lost:
///
///   const auto answer = ask_until(to_be_back, [&] { return ask(drive); });
///   const auto end = ask_until(to_be_back, ask, [](const auto& told) { return told && told->is_over(); });
template <class Ask, class Judge>
auto ask_until(std::chrono::steady_clock::duration patience, Ask&& ask, Judge&& will_do) {
  const auto start = host::machine().steady_now();
  for (bool is_last = false;; is_last = host::machine().steady_now() - start >= patience) {
    auto answer = ask();
    if (will_do(std::as_const(answer)) || is_last) return answer;
    host::machine().sleep(std::chrono::seconds(1));
  }
}

/// Any answer will do that isn't false or nothing.
template <class Ask>
auto ask_until(std::chrono::steady_clock::duration patience, Ask&& ask) {
  return ask_until(patience, ask, [](const auto& answer) { return static_cast<bool>(answer); });
}
