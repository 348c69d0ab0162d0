#include "storage/service/mutex.hpp"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <thread>

using Common::Synchronization::Mutex;

namespace {

const std::string name = "flash-engine-test-" + std::to_string(getpid());

/// What this answers in another process.
template <class Question>
bool elsewhere(Question question) {
  const pid_t process = fork();
  if (process == 0) _exit(question());
  int status = 0;
  return waitpid(process, &status, 0) == process && WIFEXITED(status) && WEXITSTATUS(status) == true;
}
bool can_capture() { return Mutex(name).capture(); }
bool gives_back_what_it_could_not_capture() {
  Mutex other(name);
  return !other.capture() && other.release();
}

TEST(Mutex, KeepsOtherProcessesOut) {
  Mutex mine(name);
  EXPECT_TRUE(mine.release()) << "it wasn't held";
  ASSERT_TRUE(mine.capture());
  EXPECT_TRUE(mine.capture());
  EXPECT_FALSE(elsewhere(gives_back_what_it_could_not_capture));
  EXPECT_FALSE(elsewhere(can_capture));
  EXPECT_TRUE(mine.release());
  EXPECT_TRUE(elsewhere(can_capture));
  EXPECT_TRUE(mine.capture()) << "the other is gone";
}

TEST(Mutex, IsWaitedForByAll) {
  Mutex mine(name);
  EXPECT_TRUE(mine.Wait()) << "nobody has it";
  ASSERT_TRUE(mine.capture());
  std::atomic<int> waited = 0;
  std::vector<std::jthread> others;
  for (int i = 0; i < 3; ++i) others.emplace_back([&] { waited += Mutex(name).Wait(); });
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  EXPECT_EQ(waited, 0);
  EXPECT_TRUE(mine.Wait());
  others.clear();
  EXPECT_EQ(waited, 3);
}

}  // namespace
