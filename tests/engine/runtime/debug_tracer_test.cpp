#include "engine/runtime/debug_tracer.hpp"

#include <gtest/gtest.h>

#include <stdexcept>
#include <utility>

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
  EXPECT_EQ(DebugTracer::dump(), "traced\nvalue 3\n");
  EXPECT_EQ(DebugTracer::dump(), "");
}

TEST(DebugTracer, OutlivesALogThatTracesAndFails) {
  struct : OutputInterface {
    std::int64_t write(const void*, std::size_t) override {
      if (!std::exchange(written, true)) DebugTracer().print("def");
      throw std::runtime_error("disk full");
    }
    bool written = false;
  } log;
  DebugTracer::setLogger(&log);
  DebugTracer::enable = true;
  testing::internal::CaptureStderr();
  EXPECT_EQ(DebugTracer().print("abc"), 4);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "abc\ndef\nWarning: Exception thrown in debugger: disk full\n"
            "Warning: Exception thrown in debugger: disk full\n");
  DebugTracer::setLogger(nullptr);
  DebugTracer::enable = false;
  EXPECT_EQ(DebugTracer::dump(), "abc\ndef\n");
}

/// As an abandoned thread does.
TEST(DebugTracer, LetsWhoIsToEndGoOn) {
  struct End {};
  struct : OutputInterface {
    std::int64_t write(const void*, std::size_t) override { throw End(); }
  } log;
  DebugTracer::setLogger(&log);
  DebugTracer::enable = true;
  testing::internal::CaptureStderr();
  EXPECT_THROW(DebugTracer().print("abc"), End);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "abc\nWarning: Exception thrown in debugger\n");
  DebugTracer::setLogger(nullptr);
  DebugTracer::enable = false;
  DebugTracer::dump();
}

}  // namespace
