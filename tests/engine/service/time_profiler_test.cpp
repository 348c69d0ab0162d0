#include "engine/service/time_profiler.hpp"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

TEST(TimeProfile, ReportsTheGreatestTotalFirst) {
  TimeProfile::reset();
  EXPECT_EQ(TimeProfile::report(), "");
  TimeProfile::addEntry("idle", 0s);
  TimeProfile::addSubEntry("idle", "wait", 1s);
  TimeProfile::addEntry("read", 250ms);
  TimeProfile::addEntry("read", 750ms);
  TimeProfile::addEntry("flash", 1500ms);
  for (const auto& [part, time] : {std::pair("open", 500ms), {"skip", 0ms}, {"write", 1ms}, {"write", 3ms}})
    TimeProfile::addSubEntry("flash", part, time);
  const std::string read = "read: calls:2 total:1.000000000 avg:0.500000000 min:0.250000000 max:0.750000000\n";
  const std::string write = "-> write: calls:2 total:0.004000000 avg:0.002000000 min:0.001000000 max:0.003000000\n";
  EXPECT_EQ(TimeProfile::report(),
            "flash: total:1.500000000\n\t-> open: total:0.500000000\n\t-> skip: total:0.000000000\n\t" + write + read +
                "idle: total:0.000000000\n\t-> wait: total:1.000000000\n");
  EXPECT_EQ(TimeProfile::report(true),
            "flash: total:1.500000000\n\tflash -> open: total:0.500000000\n\tskip " + write + read);
}

TEST(TimeProfiler, MeasuresItsBlock) {
  TimeProfile::reset();
  {
    TimeProfiler profiler("block");
    profiler.tick("part");
    EXPECT_EQ(TimeProfile::report(), "");
  }
  EXPECT_TRUE(TimeProfile::report(true).starts_with("block: total:0.")) << TimeProfile::report();
  EXPECT_NE(TimeProfile::report(true).find("\n\tblock -> part: total:0."), std::string::npos);
  TimeProfile::reset();
}

}  // namespace
