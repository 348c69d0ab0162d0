#include "engine/runtime/synchronization.hpp"

#include <gtest/gtest.h>

#include <future>

namespace {

TEST(RecursiveMutex, IsFreeOnceItsOwnerGaveItBackAsOftenAsItTookIt) {
  CommonRecursiveMutex mutex;
  const auto taken_by_another = [&] {
    return std::async(std::launch::async,
                      [&] {
                        const bool taken = mutex.try_lock_for(std::chrono::milliseconds(5));
                        mutex.unlock();  // changes nothing for a thread that doesn't own it
                        return taken;
                      })
        .get();
  };
  mutex.lock();
  mutex.lock();
  EXPECT_FALSE(taken_by_another());
  mutex.unlock();
  EXPECT_FALSE(taken_by_another());
  mutex.unlock();
  EXPECT_TRUE(taken_by_another());
  EXPECT_TRUE(taken_by_another());
}

TEST(RecursiveMutex, KeepsOnlyTheFirstWaitingForAnOwnerThatHangs) {
  CommonRecursiveMutex mutex;
  mutex.lock();
  std::async(std::launch::async, [&] {
    EXPECT_FALSE(mutex.try_lock_for(std::chrono::milliseconds(5)));
    EXPECT_FALSE(mutex.try_lock_for(std::chrono::hours(1)));
  }).get();
  mutex.unlock();
  EXPECT_TRUE(mutex.try_lock_for(std::chrono::hours(1)));
}

}  // namespace
