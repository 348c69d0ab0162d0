// Long work on a thread of its own, watched by the thread that started it. Work that stops beating, because a driver
// call never returns for example, is given up, and the rest of the work goes on.
#pragma once

#include <chrono>
#include <memory>
#include <mutex>
#include <source_location>
#include <string>
#include <vector>

#include "engine/runtime/heartbeat.hpp"

/// A task may outlast the run that started it, so it shares ownership of all that it uses.
class SafeTask : public HeartbeatInterface {
 public:
  using Period = std::chrono::milliseconds;

  /// What heartbeat() throws in a task that was given up. It is no std::exception, so that nobody takes it for a
  /// failure to deal with.
  struct Abandoned {};

  /// How long the task may go without a beat. 0: as long as it likes.
  explicit SafeTask(Period longest_silence) : period_(longest_silence) {}

  virtual void run() = 0;

  void heartbeat(std::source_location where = std::source_location::current()) override;

 protected:
  /// How long the task may go without a beat from now on. Returns the period that held before.
  Period allow(Period longest_silence);

 private:
  friend class PeriodGuard;
  friend class TaskPool;

  bool is_overdue(double patience) const;
  /// " @ src/engine/flash/flash_task.cpp:12"
  std::string last_beat() const;
  void abandon();

  mutable std::mutex mutex_;
  Period period_;
  std::chrono::steady_clock::time_point beat_ = std::chrono::steady_clock::now();
  std::source_location where_;
  bool abandoned_ = false;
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
  /// How the pool looks after its tasks. A test makes both short.
  struct Watch {
    SafeTask::Period refresh = std::chrono::seconds(2);
    double patience = 1;  ///< the part of its longest silence after which a task is given up
  };

  /// Without time-outs the pool waits for a silent task for ever.
  explicit TaskPool(bool enforceTimeouts, Watch watch) : enforce_timeouts_(enforceTimeouts), watch_(watch) {}

  /// Runs the tasks one after another. False: one of them was given up, or left by an exception that is no
  /// std::exception. What became of such a task can't be told.
  bool run(std::vector<std::shared_ptr<SafeTask>> tasks);

 private:
  struct Work;

  bool enforce_timeouts_;
  Watch watch_;
};
