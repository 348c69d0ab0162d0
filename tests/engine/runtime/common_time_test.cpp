#include "engine/runtime/common_time.hpp"

#include <gtest/gtest.h>
#include <stdlib.h>

namespace {

TEST(CommonTime, HasAShortAndALongForm) {
  setenv("TZ", "UTC", 1);
  tzset();
  const CommonTime time(std::chrono::sys_days(std::chrono::year(2026) / 12 / 5) + std::chrono::seconds(32587));
  EXPECT_EQ(time.toStr(), "Dec 5 09:03:07");
  EXPECT_EQ(time.toDateCmdStr(), "Sat Dec  5 09:03:07 UTC 2026");
  EXPECT_EQ(time.year(), 2026);
  EXPECT_EQ(time.month(), 11);
}

}  // namespace
