// For a test of what counts for the whole process and can't be taken back, such as a switch that is set once.
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

/// Runs this part of the test in a new process, where no other test has been.
template <class Part>
void in_own_process(Part part) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT((part(), _exit(testing::Test::HasFailure())), testing::ExitedWithCode(0), "");
}
