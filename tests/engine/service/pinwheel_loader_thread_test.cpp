#include "engine/service/pinwheel_loader_thread.hpp"

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "engine/runtime/debug_tracer.hpp"

namespace {

/// Shows each frame, and lets the test act between two of them.
struct Console : PrintInterface {
  int print(const char* text) override {
    const std::string whole = text;
    if (whole.starts_with("[")) {
      frames.push_back(whole);
      after_frame(frames.size());
    } else {
      erased.push_back(whole.size() / 3);
    }
    return static_cast<int>(whole.size());
  }

  std::vector<std::string> frames;
  std::vector<std::size_t> erased;
  std::function<void(std::size_t)> after_frame = [](std::size_t) {};
};

TEST(PinwheelLoaderThread, DrawsUntilAllIsDone) {
  Console console;
  PinwheelLoaderThread bar(console, 110, 10);
  console.after_frame = [&](std::size_t count) {
    if (count == 2) bar.updateProgressAndStatus(60, std::string(100, 'x'));
    if (count == 4) ++bar;
    if (count == 5) bar.updateProgressAndStatus(150, "done");
  };
  bar.start();
  bar.join();
  const std::string status = " " + std::string(95, 'x');
  EXPECT_EQ(console.frames, (std::vector<std::string>{
                                "[#/    25     50     75     100]   0% ",
                                "[#-    25     50     75     100]   0% ",
                                "[######25#####50-    75     100]  50%" + status,
                                "[######25#####50\\    75     100]  50%" + status,
                                "[>#####25#####50\\    75     100]  51%" + status,
                                "[>#####25#####50#####75#####100] 100% done",
                            }));
  EXPECT_EQ(console.erased, (std::vector<std::size_t>{0, 38, 38, 133, 133, 133}));
}

TEST(PinwheelLoaderThread, CanBeStoppedAndStartedAgain) {
  Console console;
  {
    PinwheelLoaderThread bar(console, 1, 0);
    console.after_frame = [&](std::size_t) { bar.stop(); };
    for (int i = 0; i < 2; ++i) {
      bar.start();
      bar.join();
      EXPECT_EQ(console.frames.size(), i + 1);
    }
    console.after_frame = [](std::size_t) {};
    bar.start();
  }
  const std::size_t frames = console.frames.size();
  EXPECT_LE(frames, 3u) << "it ends with its object";
}

TEST(PinwheelLoaderThread, NeedsBoundsInOrder) {
  for (const auto& [upper, lower] : {std::pair(0, 0), {10, 20}, {5, -1}, {-1, 5}})
    EXPECT_THROW(PinwheelLoaderThread(upper, lower), PinwheelLoaderThread::InvalidPinwheelProgressBoundsException);
}

}  // namespace
