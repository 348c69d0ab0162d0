#include "engine/runtime/task_pool.hpp"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <iostream>
#include <utility>

#include "engine/runtime/log_streams.hpp"
#include "engine/runtime/thread.hpp"

using Clock = std::chrono::steady_clock;

namespace {
void terminal(const std::string& text) { OutputLogStream(std::cerr) << text; }
}  // namespace

SafeTask::Period SafeTask::allow(Period longest_silence) {
  const std::lock_guard lock(mutex_);
  beat_ = Clock::now();
  return std::exchange(period_, longest_silence);
}

void SafeTask::call_begins(std::string_view device, Period time_limit) {
  const std::lock_guard lock(mutex_);
  beat_ = Clock::now();
  time_limit_ = time_limit;
  device_ = device;
}

void SafeTask::call_returned() {
  const std::lock_guard lock(mutex_);
  beat_ = Clock::now();
  time_limit_ = {};
  device_.clear();
}

bool SafeTask::abandoned() const {
  const std::lock_guard lock(mutex_);
  return abandoned_;
}

void SafeTask::excuse(Clock::duration time) {
  const std::lock_guard lock(mutex_);
  beat_ += time;
}

bool SafeTask::abandon_if_silent(const TaskWatch& watch, Clock::time_point now) {
  const std::lock_guard lock(mutex_);
  const auto silence = std::chrono::duration_cast<Period>(now - beat_);
  if (period_.count() == 0 || !watch.is_too_long(silence, std::max(period_, time_limit_))) return false;
  silent_device_ = device_;
  return abandoned_ = true;
}

/// A thread that takes tasks. One that was given up with its task takes no more, and leaves as soon as it sees that.
struct TaskPool::Worker {
  std::shared_ptr<SafeTask> running;
  bool given_up = false;
};

/// What the pool shares with its workers. The lock guards them too.
struct TaskPool::Work {
  std::mutex mutex;
  std::condition_variable finished;
  std::deque<std::shared_ptr<SafeTask>> waiting;
  int workers = 0;  ///< that still take tasks
  bool complete = true;

  void run(Worker& self) {
    std::unique_lock lock(mutex);
    while (!waiting.empty()) {
      const std::shared_ptr<SafeTask> task = self.running = std::move(waiting.front());
      waiting.pop_front();
      task->call_returned();  // the time in the queue doesn't count
      lock.unlock();
      const bool ended = run(*task);
      lock.lock();
      if (self.given_up) return;
      self.running.reset();
      complete = complete && ended;
    }
    if (--workers == 0) finished.notify_one();
  }

  /// Returns whether it did.
  bool give_up_if_silent(Worker& worker, unsigned thread, const TaskWatch& watch, Clock::time_point now) {
    if (!worker.running || !worker.running->abandon_if_silent(watch, now)) return false;
    const std::string& device = worker.running->silent_device();
    terminal("Thread " + std::to_string(thread) + (device.empty() ? "" : " @ ") + device + " Timed Out; Killing...\n");
    complete = false;
    return worker.given_up = true;
  }

  static bool run(SafeTask& task) {
    const host::Watched thread(task);
    try {
      task.run();
      return true;
    } catch (const std::exception& error) {
      terminal(std::string("Tasks should not throw exceptions\n!") + error.what() + "\n");
      return true;
    } catch (const host::Abandoned&) {
      return false;
    } catch (...) {
      terminal("Thread died without any explanation\n");
      return false;
    }
  }
};

bool TaskPool::run(std::vector<std::shared_ptr<SafeTask>> tasks) {
  const auto work = std::make_shared<Work>();
  work->waiting.assign(std::make_move_iterator(tasks.begin()), std::make_move_iterator(tasks.end()));
  tasks.clear();

  struct Place {
    std::shared_ptr<Worker> worker = std::make_shared<Worker>();
    CommonThread thread;
    explicit Place(const std::shared_ptr<Work>& work) : thread([work, worker = worker] { work->run(*worker); }) {}
  };
  std::unique_lock lock(work->mutex);
  std::vector<Place> places;
  try {
    for (; work->workers < workers_; ++work->workers) places.emplace_back(work);
    auto looked = Clock::now();
    while (!work->finished.wait_for(lock, watch_.refresh, [&] { return work->workers == 0; })) {
      // Who was late here stood still, and the tasks with it: by Ctrl-Z, for example. That can also happen from here
      // on, so one time holds for the whole look.
      const Clock::time_point now = Clock::now();
      const Clock::duration late = now - looked - watch_.refresh;
      for (Place& place : places) {
        if (place.worker->running) place.worker->running->excuse(late);
        if (enforce_timeouts_ && work->give_up_if_silent(*place.worker, place.thread.getID(), watch_, now))
          place = Place(work);
      }
      looked = now;
    }
  } catch (...) {
    work->waiting.clear();  // nobody would watch them
    throw;
  }
  lock.unlock();
  for (Place& place : places) place.thread.join();
  return work->complete;
}
