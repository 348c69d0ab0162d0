#include "engine/runtime/task_pool.hpp"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <iostream>
#include <utility>

#include "engine/runtime/thread.hpp"

using Clock = std::chrono::steady_clock;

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

bool SafeTask::abandon_if_silent(const TaskWatch& watch) {
  const std::lock_guard lock(mutex_);
  const auto silence = std::chrono::duration_cast<Period>(Clock::now() - beat_);
  if (period_.count() == 0 || !watch.is_too_long(silence, std::max(period_, time_limit_))) return false;
  silent_device_ = device_;
  return abandoned_ = true;
}

/// What the pool shares with its workers. Only the newest worker takes tasks: an older one was given up with its task,
/// and leaves as soon as it sees that.
struct TaskPool::Work {
  std::mutex mutex;
  std::condition_variable finished;
  std::deque<std::shared_ptr<SafeTask>> waiting;
  std::shared_ptr<SafeTask> running;
  unsigned newest_worker = 0;
  bool done = false;
  bool complete = true;

  void run(unsigned worker) {
    std::unique_lock lock(mutex);
    while (worker == newest_worker) {
      if (waiting.empty()) {
        done = true;
        finished.notify_one();
        return;
      }
      const std::shared_ptr<SafeTask> task = running = std::move(waiting.front());
      waiting.pop_front();
      task->call_returned();  // the time in the queue doesn't count
      lock.unlock();
      const bool ended = run(*task);
      lock.lock();
      if (worker != newest_worker) return;
      running.reset();
      complete = complete && ended;
    }
  }

  static bool run(SafeTask& task) {
    const host::Watched thread(task);
    try {
      task.run();
      return true;
    } catch (const std::exception& error) {
      std::cerr << "Tasks should not throw exceptions\n!" << error.what() << std::endl;
      return true;
    } catch (const host::Abandoned&) {
      return false;
    } catch (...) {
      std::cerr << "Thread died without any explanation\n";
      return false;
    }
  }
};

bool TaskPool::run(std::vector<std::shared_ptr<SafeTask>> tasks) {
  const auto work = std::make_shared<Work>();
  work->waiting.assign(std::make_move_iterator(tasks.begin()), std::make_move_iterator(tasks.end()));
  tasks.clear();
  const auto start_worker = [&] { return CommonThread([work, worker = work->newest_worker] { work->run(worker); }); };

  CommonThread thread = start_worker();
  std::unique_lock lock(work->mutex);
  while (!work->finished.wait_for(lock, watch_.refresh, [&] { return work->done; })) {
    if (!enforce_timeouts_ || !work->running || !work->running->abandon_if_silent(watch_)) continue;
    const std::string& device = work->running->silent_device();
    std::cerr << "Thread " << thread.getID() << (device.empty() ? "" : " @ ") << device << " Timed Out; Killing...\n";
    work->running.reset();
    work->complete = false;
    ++work->newest_worker;
    thread = start_worker();
  }
  lock.unlock();
  thread.join();
  return work->complete;
}
