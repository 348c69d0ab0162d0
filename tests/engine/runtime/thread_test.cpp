#include "engine/runtime/thread.hpp"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <memory>

#include "engine/runtime/signals.hpp"

namespace {

std::atomic<int> interrupts = 0;

TEST(Thread, CanBeAbandonedAndKeepsWhatItUses) {
  const auto driver = std::make_shared<std::promise<void>>();
  const auto result = std::make_shared<std::promise<int>>();
  std::future<int> late = result->get_future();
  {
    const auto state = std::make_shared<int>(7);
    CommonThread stuck([driver, result, state] {
      driver->get_future().wait();
      result->set_value(*state);
    });
    stuck = CommonThread([] {});
    stuck.join();
  }
  driver->set_value();
  EXPECT_EQ(late.get(), 7);
}

TEST(Thread, IsNotInterruptedByCtrlC) {
  const CommonSignalHandler outer(SIGINT, [](int) { interrupts += 10; });
  {
    const CommonSignalHandler handler(SIGINT, [](int) { ++interrupts; });
    bool blocked = false;
    CommonThread thread([&blocked] {
      sigset_t mask;
      pthread_sigmask(SIG_BLOCK, nullptr, &mask);
      blocked = sigismember(&mask, SIGINT);
    });
    thread.join();
    EXPECT_TRUE(blocked);
    {
      const SignalBlock driver_call(SIGINT);
      raise(SIGINT);
      EXPECT_EQ(interrupts, 0);
    }
    EXPECT_EQ(interrupts, 1);
  }
  raise(SIGINT);
  EXPECT_EQ(interrupts, 11);
}

TEST(Signals, ThatCanNotBeCaughtAreRefused) {
  try {
    const CommonSignalHandler handler(SIGKILL, [](int) {});
    FAIL();
  } catch (const CommonSignalHandler::FailedSetSignalHandlerException& error) {
    EXPECT_TRUE(error.getMessage().ends_with("\n\tSignal: 9 (Killed)\nInvalid argument\n")) << error.getMessage();
  }
}

}  // namespace
