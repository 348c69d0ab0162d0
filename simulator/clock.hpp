// The time of a simulated host. Waits and commands move it on, and cost no real time.
#pragma once

#include <chrono>
#include <functional>
#include <map>

namespace simulator {

class Clock {
 public:
  using Time = std::chrono::milliseconds;

  /// Since the host began.
  Time now() const { return now_; }

  /// What falls due meanwhile happens.
  void pass(Time time);

  /// The event happens so much later.
  void after(Time time, std::function<void()> event) { events_.emplace(now_ + time, std::move(event)); }

 private:
  Time now_{};
  std::multimap<Time, std::function<void()>> events_;
};

}  // namespace simulator
