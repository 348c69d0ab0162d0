#include "engine/runtime/task_pool.hpp"

#include <condition_variable>
#include <deque>
#include <iostream>
#include <utility>

#include "engine/runtime/thread.hpp"

using Clock = std::chrono::steady_clock;

void SafeTask::heartbeat(std::source_location where) {
  const std::lock_guard lock(mutex_);
  if (abandoned_) throw Abandoned();
  beat_ = Clock::now();
  where_ = where;
}

SafeTask::Period SafeTask::allow(Period longest_silence) {
  const std::lock_guard lock(mutex_);
  beat_ = Clock::now();
  return std::exchange(period_, longest_silence);
}

bool SafeTask::is_overdue(double patience) const {
  const std::lock_guard lock(mutex_);
  return period_.count() > 0 && Clock::now() - beat_ > patience * period_;
}

std::string SafeTask::last_beat() const {
  const std::lock_guard lock(mutex_);
  if (where_.line() == 0) return {};
  return std::string(" @ ") + where_.file_name() + ":" + std::to_string(where_.line());
}

void SafeTask::abandon() {
  const std::lock_guard lock(mutex_);
  abandoned_ = true;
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
      task->heartbeat();  // the time in the queue doesn't count
      lock.unlock();
      const bool ended = run(*task);
      lock.lock();
      if (worker != newest_worker) return;
      running.reset();
      complete = complete && ended;
    }
  }

  static bool run(SafeTask& task) {
    try {
      task.run();
      return true;
    } catch (const std::exception& error) {
      std::cerr << "Tasks should not throw exceptions\n!" << error.what() << std::endl;
      return true;
    } catch (const SafeTask::Abandoned&) {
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
    if (!enforce_timeouts_ || !work->running || !work->running->is_overdue(watch_.patience)) continue;
    std::cerr << "Thread " << thread.getID() << work->running->last_beat() << " Timed Out; Killing...\n";
    work->running->abandon();
    work->running.reset();
    work->complete = false;
    ++work->newest_worker;
    thread = start_worker();
  }
  lock.unlock();
  thread.join();
  return work->complete;
}
