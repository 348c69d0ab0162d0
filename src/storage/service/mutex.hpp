// What only one process at a time may do:
//
//   Common::Synchronization::Mutex flashing("flashing");
//   if (flashing.capture()) ...
#pragma once

#include <string>
#include <utility>

#include "host/named_lock.hpp"

namespace Common::Synchronization {

/// It is given back at the end of the object that has it.
class Mutex {
 public:
  explicit Mutex(std::string name) : name_(std::move(name)) {}
  Mutex(const Mutex&) = delete;
  ~Mutex() { release(); }

  /// Doesn't wait. False when another has it.
  bool capture() {
    if (state_ != State::captured) state_ = host::take_lock(name_) ? State::captured : State::failed;
    return state_ == State::captured;
  }

  /// False when it couldn't be captured, and then it stays with whoever has it.
  bool release() {
    if (state_ == State::captured && host::free_lock(name_) == 0) state_ = State::released;
    return state_ == State::released;
  }

  /// Gives it back, and waits until nobody has it. False when that can't be told.
  bool Wait() {
    release();
    return state_ != State::captured && host::await_lock(name_) == 0;
  }

 private:
  enum class State { captured, failed, released };

  const std::string name_;
  State state_ = State::released;
};

}  // namespace Common::Synchronization
