/*
 * Forks a child that waits on a named semaphore and signals it from the parent; the name holds the
 * process id to keep parallel runs apart.
 */
#include "storage/service/signal.hpp"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <thread>

using namespace Common::Synchronization;

namespace {

TEST(Signal, WakesAnotherProcessThatWaitsForIt) {
  const std::string name = "flash-engine-test-signal-" + std::to_string(getpid());
  ASSERT_TRUE(SignalSem(name)) << "nobody hears it";
  const pid_t process = fork();
  if (process == 0) _exit(WaitSem(name));
  int status = 0;
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  EXPECT_EQ(waitpid(process, &status, WNOHANG), 0) << "it took the signal from before";
  // A signal sent before the child waits is lost, so it's repeated until waitpid reports the exit.
  while (waitpid(process, &status, WNOHANG) == 0) {
    ASSERT_TRUE(SignalSem(name));
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == true);
  EXPECT_TRUE(ClearSem(name));
  EXPECT_FALSE(ClearSem(name));
}

}  // namespace
