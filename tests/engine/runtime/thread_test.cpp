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

TEST(Signals, ThatEndAProcessAreNotedAndKeptFromThreads) {
  const CommonSignalHandler outer(SIGTERM, [](int) { ++interrupts; });
  {
    const StopSignals signals;
    for (const int signal : {SIGINT, SIGHUP, SIGTERM}) {
      bool blocked = false;
      CommonThread thread([&] {
        sigset_t mask;
        pthread_sigmask(SIG_BLOCK, nullptr, &mask);
        blocked = sigismember(&mask, signal);
      });
      thread.join();
      EXPECT_TRUE(blocked) << signal;
    }
    {
      const SignalBlock driver_call;
      raise(SIGTERM);
      EXPECT_EQ(StopSignals::last(), 0);
    }
    EXPECT_EQ(StopSignals::last(), SIGTERM);
    raise(SIGTERM);  // a second one doesn't end the process either
    EXPECT_EQ(interrupts, 0);
  }
  EXPECT_EQ(StopSignals::last(), 0);
  raise(SIGTERM);
  EXPECT_EQ(interrupts, 1);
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
