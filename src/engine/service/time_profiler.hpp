// How long named stretches of the code take, for whoever looks for lost time. Nothing is measured by itself:
//
//   TimeProfiler flash("flash");  // to the end of the block
//   open();
//   flash.tick("open");
//   ...
//   std::cerr << TimeProfile::report();
#pragma once

#include <chrono>
#include <string>
#include <utility>

/// What was measured in the whole process. Any thread may add to it.
namespace TimeProfile {

using Seconds = std::chrono::duration<long double>;

void addEntry(const std::string& name, Seconds time);
/// A part of what is measured under the name.
void addSubEntry(const std::string& name, const std::string& part, Seconds time);
void reset();

/// A line for each name, the greatest total first, with its parts below it. As steps: each part stands behind the one
/// that it followed, and what took no time is left out.
std::string report(bool as_steps = false);

}  // namespace TimeProfile

class TimeProfiler {
 public:
  explicit TimeProfiler(std::string name) : name_(std::move(name)) {}
  TimeProfiler(const TimeProfiler&) = delete;
  ~TimeProfiler() { TimeProfile::addEntry(name_, Clock::now() - start_); }

  /// What was done since the last tick, or since the start, is this part.
  void tick(const std::string& part) {
    const Clock::time_point before = std::exchange(last_tick_, Clock::now());
    TimeProfile::addSubEntry(name_, part, last_tick_ - before);
  }

 private:
  using Clock = std::chrono::steady_clock;

  const std::string name_;
  const Clock::time_point start_ = Clock::now();
  Clock::time_point last_tick_ = start_;
};
