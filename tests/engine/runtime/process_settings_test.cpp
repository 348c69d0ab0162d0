#include "engine/runtime/process_settings.hpp"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

TEST(ProcessSettings, TellHowAChildEndedWhereTheCallerIgnoresIt) {
  signal(SIGCHLD, SIG_IGN);
  {
    const ProcessSettings settings;
    const pid_t child = fork();
    if (child == 0) _exit(3);
    int status = 0;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(WEXITSTATUS(status), 3);
  }
  EXPECT_EQ(signal(SIGCHLD, SIG_DFL), SIG_IGN) << "the caller's own";
}

}  // namespace
