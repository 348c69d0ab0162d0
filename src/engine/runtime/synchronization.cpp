#include "engine/runtime/synchronization.hpp"

void CommonRecursiveMutex::lock() {
  std::unique_lock guard(guard_);
  released_.wait(guard, [this] { return free_for_caller(); });
  take();
}

bool CommonRecursiveMutex::try_lock_for(std::chrono::milliseconds limit) {
  std::unique_lock guard(guard_);
  if (given_up_) limit = limit.zero();
  given_up_ = !released_.wait_for(guard, limit, [this] { return free_for_caller(); });
  if (given_up_) return false;
  take();
  return true;
}

void CommonRecursiveMutex::unlock() {
  const std::lock_guard guard(guard_);
  if (depth_ == 0 || owner_ != std::this_thread::get_id()) return;
  if (--depth_ == 0) released_.notify_one();
}

void CommonRecursiveMutex::take() {
  owner_ = std::this_thread::get_id();
  ++depth_;
}
