// Long work on a thread of its own, watched by the thread that started it. Work that is silent for too long, because a
// driver call never returns, is given up, and the rest of the work goes on.
#pragma once

#include <algorithm>
#include <chrono>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "host/watch.hpp"

/// How a pool looks after its tasks. A test makes both short.
struct TaskWatch {
  std::chrono::milliseconds refresh = std::chrono::seconds(2);
  double patience = 1;  ///< the part of the time that tasks may be silent

  /// Some looks are to spare: a call needs a moment to fail when its time limit is over.
  bool is_too_long(std::chrono::milliseconds silence, std::chrono::milliseconds allowed) const {
    return silence >= patience * allowed + 3 * refresh;
  }
};

/// A task may outlast the run that started it, so it shares ownership of all that it uses. Each of its calls to a
/// driver is a heartbeat when it begins and when it returns, and may take as long as the driver was told.
class SafeTask : public host::Watch {
 public:
  using Period = std::chrono::milliseconds;

  /// How long the task may go without a beat. 0: as long as it likes.
  explicit SafeTask(Period longest_silence) : period_(longest_silence) {}

  virtual void run() = 0;

  /// Whom the task was waiting for when it was given up, in words. Empty when it wasn't, or when that isn't known.
  const std::string& silent_device() const { return silent_device_; }

 protected:
  /// How long the task may go without a beat from now on. Returns the period that held before.
  Period allow(Period longest_silence);

 private:
  friend class PeriodGuard;
  friend class TaskPool;

  void call_begins(std::string_view device, Period time_limit) override;
  void call_returned() override;
  bool abandoned() const override;

  /// That much of its silence doesn't count.
  void excuse(std::chrono::steady_clock::duration time);
  bool abandon_if_silent(const TaskWatch& watch, std::chrono::steady_clock::time_point now);

  mutable std::mutex mutex_;
  Period period_;
  std::chrono::steady_clock::time_point beat_ = std::chrono::steady_clock::now();
  Period time_limit_{};  ///< of the call that goes on
  std::string device_;   ///< that it asks
  bool abandoned_ = false;
  std::string silent_device_;
};

/// Lets a task be silent for longer than usual, or less long, to the end of the block.
class PeriodGuard {
 public:
  PeriodGuard(SafeTask& task, SafeTask::Period period) : task_(task), before_(task.allow(period)) {}
  PeriodGuard(const PeriodGuard&) = delete;
  ~PeriodGuard() { task_.allow(before_); }

 private:
  SafeTask& task_;
  SafeTask::Period before_;
};

class TaskPool {
 public:
  /// Without time-outs the pool waits for a silent task for ever. There is at least one worker.
  explicit TaskPool(bool enforceTimeouts, TaskWatch watch, int workers = 1)
      : enforce_timeouts_(enforceTimeouts), watch_(watch), workers_(std::max(workers, 1)) {}

  /// Runs the tasks in their order, as many at a time as there are workers. False: one of them was given up, or left by
  /// an exception that is no std::exception. What became of such a task can't be told.
  bool run(std::vector<std::shared_ptr<SafeTask>> tasks);

 private:
  struct Work;
  struct Worker;

  bool enforce_timeouts_;
  TaskWatch watch_;
  int workers_;
};
