// Locks. All but one are the standard library's.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <mutex>
#include <thread>

using CommonMutex = std::mutex;
using CommonConditionVariable = std::condition_variable;

/// Holds a lock to the end of the block.
template <class Lockable>
using CommonLock = std::lock_guard<Lockable>;

/// A lock that its owner may take again and has to give back as often. It differs from the standard's in that a thread
/// that doesn't own it can call unlock() and change nothing, and in that waiting for it can have a limit.
class CommonRecursiveMutex {
 public:
  void lock();
  /// False: another thread held it all the time. Until that one gives it back, nobody else is kept waiting here.
  bool try_lock_for(std::chrono::milliseconds limit);
  void unlock();

 private:
  bool free_for_caller() const { return depth_ == 0 || owner_ == std::this_thread::get_id(); }
  void take();

  std::mutex guard_;
  std::condition_variable released_;
  std::thread::id owner_;
  std::size_t depth_ = 0;
  bool given_up_ = false;  ///< somebody waited in vain for the present owner
};
