#include "engine/runtime/debug_tracer.hpp"

#include <gtest/gtest.h>

#include "engine/runtime/log_streams.hpp"

namespace {

TEST(DebugTracer, WritesToTheLogOnlyWhileItIsEnabled) {
  FileLogStream log;
  DebugTracer::setLogger(&log);
  DebugTracer().print("silent");
  DebugTracer::enable = true;
  DebugTracer().print("traced");
  DebugTracer() << "value " << 3 << "\n";
  DebugTracer::enable = false;
  EXPECT_EQ(DebugTracer::setLogger(nullptr), &log);
  EXPECT_EQ(log.readBuffer(), "traced\nvalue 3\n");
}

}  // namespace
