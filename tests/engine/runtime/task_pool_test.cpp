#include "engine/runtime/task_pool.hpp"

#include <gtest/gtest.h>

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

TEST(TaskPool, RunsItsTasksInOrderWhateverTheyThrow) {
  std::string order;
  const bool complete = TaskPool(true, {.refresh = 1ms})
                            .run({
                                task([&](Task&) { order += "a"; }),
                                task([&](Task&) { throw std::runtime_error("b"); }),
                                task([&](Task& self) {
                                  const PeriodGuard patience(self, 10s);
                                  std::this_thread::sleep_for(50ms);
                                  order += "c";
                                }),
                                task(
                                    [&](Task& self) {
                                      for (int beat = 0; beat < 20; ++beat) {
                                        std::this_thread::sleep_for(2ms);
                                        self.heartbeat();
                                      }
                                      order += "d";
                                    },
                                    200ms),
                            });
  EXPECT_TRUE(complete);
  EXPECT_EQ(order, "acd");
}

TEST(TaskPool, GivesUpATaskThatHangsAndGoesOnWithTheNext) {
  std::promise<void> driver_returns;
  auto outcome = std::make_shared<std::promise<std::string>>();
  bool next = false;
  const bool complete = TaskPool(true, {.refresh = 1ms})
                            .run({
                                task([outcome, driver = driver_returns.get_future().share()](Task& self) {
                                  driver.wait();
                                  try {
                                    self.heartbeat();
                                    outcome->set_value("went on");
                                  } catch (const std::exception&) {
                                    outcome->set_value("took it for a failure");
                                  } catch (const SafeTask::Abandoned&) {
                                    outcome->set_value("left");
                                    throw;
                                  }
                                }),
                                task([&](Task&) { next = true; }),
                            });
  EXPECT_FALSE(complete);
  EXPECT_TRUE(next);
  driver_returns.set_value();
  EXPECT_EQ(outcome->get_future().get(), "left");
}

TEST(TaskPool, WaitsForSilentTasksWhenTold) {
  EXPECT_TRUE(TaskPool(false, {.refresh = 1ms}).run({task([](Task&) { std::this_thread::sleep_for(60ms); })}));
  EXPECT_TRUE(TaskPool(true, {.refresh = 1ms}).run({}));
}

}  // namespace
