#include "engine/runtime/task_pool.hpp"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <functional>
#include <future>
#include <stdexcept>

using namespace std::chrono_literals;

namespace {

struct Task : SafeTask {
  Task(Period longest_silence, std::function<void(Task&)> work) : SafeTask(longest_silence), work_(std::move(work)) {}
  void run() override { work_(*this); }

 private:
  std::function<void(Task&)> work_;
};

std::shared_ptr<SafeTask> task(std::function<void(Task&)> work, SafeTask::Period longest_silence = 20ms) {
  return std::make_shared<Task>(longest_silence, std::move(work));
}

/// What a task does on the machine.
void call_driver(std::function<void()> call, SafeTask::Period time_limit = {}) {
  host::watched("the driver", time_limit, [&] {
    call();
    return true;
  });
}

TEST(TaskPool, RunsItsTasksInOrderWhateverTheyThrow) {
  const auto takes = [](SafeTask::Period time) { return [=] { std::this_thread::sleep_for(time); }; };
  std::string order;
  const bool complete = TaskPool(true, {.refresh = 1ms})
                            .run({
                                task([&](Task&) { order += "a"; }),
                                task([&](Task&) { throw std::runtime_error("b"); }),
                                task([&](Task& self) {
                                  const PeriodGuard patience(self, 10s);
                                  takes(50ms)();
                                  order += "c";
                                }),
                                task([&](Task&) {
                                  call_driver(takes(50ms), 10s);
                                  order += "d";
                                }),
                                task(
                                    [&](Task&) {
                                      for (int call = 0; call < 20; ++call) call_driver(takes(15ms));
                                      order += "e";
                                    },
                                    200ms),
                            });
  EXPECT_TRUE(complete);
  EXPECT_EQ(order, "acde");
}

TEST(TaskPool, GivesUpATaskThatHangsAndGoesOnWithTheNext) {
  std::promise<void> driver_returns;
  auto steps = std::make_shared<std::promise<std::string>>();
  const auto hanging = task([steps, driver = driver_returns.get_future().share()](Task&) {
    std::string done;
    try {
      {
        const host::MustFinish so_that_it_ends;
        call_driver([&] { driver.wait(); });
        done = "switched off, ";
      }
      try {
        call_driver([&] { done += "went on, "; });
      } catch (const std::exception&) {
        done += "took it for a failure, ";
      }
    } catch (const host::Abandoned&) {
      const host::MustFinish its_end;
      call_driver([&] { done += "switched on"; });
    }
    steps->set_value(done);
  });
  bool next = false;
  EXPECT_FALSE(TaskPool(true, {.refresh = 1ms}).run({hanging, task([&](Task&) { next = true; })}));
  EXPECT_TRUE(next);
  EXPECT_EQ(hanging->silent_device(), "the driver");
  driver_returns.set_value();
  EXPECT_EQ(steps->get_future().get(), "switched off, switched on");
}

TEST(TaskPool, TakesAProcessThatWasStoppedForNoSilentTask) {
  const auto work = [](Task&) {
    const pid_t test = getpid();
    if (fork() == 0) {  // as Ctrl-Z and fg do
      kill(test, SIGSTOP);
      std::this_thread::sleep_for(1s);
      kill(test, SIGCONT);
      _exit(0);
    }
    for (int i = 0; i < 20; ++i) call_driver([] { std::this_thread::sleep_for(20ms); }, 300ms);
    wait(nullptr);
  };
  EXPECT_TRUE(TaskPool(true, {.refresh = 10ms}).run({task(work)}));
}

/// One that hangs holds up no other, and another worker takes the place of its own.
TEST(TaskPool, HasSeveralTasksDoneAtATime) {
  std::promise<void> driver_returns, left;
  std::promise<void> arrivals[2];
  const auto hanging = task([&, driver = driver_returns.get_future().share()](Task&) {
    driver.wait();
    left.set_value();
  });
  const auto meeting = [&](int self) {
    return task(
        [&, self](Task&) {
          arrivals[self].set_value();
          arrivals[1 - self].get_future().wait();
        },
        0ms);
  };
  EXPECT_FALSE(TaskPool(true, {.refresh = 1ms}, 2).run({hanging, meeting(0), meeting(1)}));
  driver_returns.set_value();
  left.get_future().wait();
}

/// Whenever the pool happens to look, a command that is given 30 seconds can fail by itself before its task is given
/// up.
TEST(TaskPool, GivesUpATaskOf30SecondsAfter36To38) {
  const TaskWatch watch;
  for (SafeTask::Period first_look = 0s; first_look < watch.refresh; first_look += 100ms) {
    SafeTask::Period look = first_look;
    while (!watch.is_too_long(look, 30s)) look += watch.refresh;
    EXPECT_GE(look, 36s);
    EXPECT_LE(look, 38s);
  }
}

TEST(TaskPool, WaitsForSilentTasksWhenTold) {
  EXPECT_TRUE(TaskPool(false, {.refresh = 1ms}).run({task([](Task&) { std::this_thread::sleep_for(60ms); })}));
  EXPECT_TRUE(TaskPool(true, {.refresh = 1ms}).run({}));
  bool done = false;
  EXPECT_TRUE(TaskPool(true, {.refresh = 1ms}, -3).run({task([&](Task&) { done = true; })}));
  EXPECT_TRUE(done) << "there is at least one worker";
}

}  // namespace
