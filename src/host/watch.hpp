// A driver may keep a thread for ever. Whoever watches the thread learns here of each call by which that can happen:
// the machine's functions tell it by themselves (host.hpp), so every call is a heartbeat.
#pragma once

#include <chrono>
#include <string>
#include <string_view>
#include <utility>

namespace host {

/// By this a thread leaves that was given up: the call that came back at last throws it, or the next one. It is no
/// std::exception, so that nobody takes it for a failure to deal with.
struct Abandoned {};

class Watch {
 public:
  virtual ~Watch() = default;

  /// A call begins. The device is named in words, or empty where nobody said; a time limit of 0 isn't known.
  virtual void call_begins(std::string_view device, std::chrono::milliseconds time_limit) = 0;
  virtual void call_returned() = 0;
  virtual bool abandoned() const = 0;
};

/// What is known of the present thread. The classes below set it.
struct ThisThread {
  Watch* watch = nullptr;
  std::string_view device;
  bool must_finish = false;

  void leave_if_abandoned() const {
    if (!must_finish && watch->abandoned()) throw Abandoned();
  }
};
inline constinit thread_local ThisThread this_thread;

/// Gives something that is known of the thread another value to the end of the block.
template <class T>
class ForNow {
 public:
  ForNow(T& place, T value) : place_(place), before_(std::exchange(place, value)) {}
  ForNow(const ForNow&) = delete;
  ~ForNow() { place_ = before_; }

 private:
  T& place_;
  const T before_;
};

/// The thread is watched to the end of the block.
class Watched : ForNow<Watch*> {
 public:
  explicit Watched(Watch& watch) : ForNow(this_thread.watch, &watch) {}
};

/// To the end of the block the thread asks this device, in words that a person knows it by.
class Asking {
 public:
  explicit Asking(std::string device) : name_(std::move(device)), device_(this_thread.device, name_) {}

 private:
  const std::string name_;
  const ForNow<std::string_view> device_;
};

/// To the end of the block the thread goes on though it was given up. Whoever switches something off needs this for the
/// command that does so and for the one that switches it on again. The commands are heartbeats all the same.
class MustFinish : ForNow<bool> {
 public:
  MustFinish() : ForNow(this_thread.must_finish, true) {}
};

/// Makes a call that may not return. `device` counts where nobody said whom the thread asks.
template <class Call>
auto watched(std::string_view device, std::chrono::milliseconds time_limit, Call&& call) {
  if (!this_thread.watch) return call();
  this_thread.leave_if_abandoned();
  this_thread.watch->call_begins(this_thread.device.empty() ? device : this_thread.device, time_limit);
  auto result = call();
  this_thread.watch->call_returned();
  this_thread.leave_if_abandoned();
  return result;
}

/// Makes a call that waits for a person, who may take as long as he likes: a paused terminal is no silent device.
/// Whoever is given up meanwhile finds out later.
template <class Call>
auto at_leisure(Call&& call) {
  const MustFinish printing;
  return watched("", std::chrono::milliseconds::max(), call);
}

}  // namespace host
