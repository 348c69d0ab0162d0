/*
 * Redraws a progress bar about 20 times a second in a thread of its own. The owner changes
 * progress_ and status_ under mutex_, and draw copies them under the same lock before it prints.
 * Two flags end the loop: stop sets done_, which ends it at the next check, and join sets
 * done_on_finish_, which lets it run until the full bar was drawn. start and the destructor use
 * both through end.
 */
#include "engine/service/pinwheel_loader_thread.hpp"

#include <algorithm>
#include <cctype>
#include <chrono>
#include <cstdint>
#include <cstring>
#include <iostream>

#include "engine/runtime/debug_tracer.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/output.hpp"

namespace {

constexpr int frames_a_second = 20;

/// Unlike the other texts there, this one moves the cursor.
PrintInterface& terminal() {
  static struct : PrintInterface {
    int print(const char* text) override {
      // A frame has no line feed, so without the flush it could stay in the buffer.
      std::cout << text << std::flush;
      return static_cast<int>(std::strlen(text));
    }
  } stream;
  return stream;
}

/// The bar, with what moves on it from frame to frame: a wheel at its end, and a pulse that runs the faster the more is
/// done.
class Picture {
 public:
  std::string next(std::int64_t done, std::int64_t all) {
    std::string bar = "      25     50     75     100";
    // The bar has 30 cells, so 5 of 10 gives 29 * 5 / 10 = 14 as the last filled one.
    const int last = static_cast<int>((static_cast<std::int64_t>(bar.size()) - 1) * done / all);
    const bool pulses = last >= 2;
    for (int i = 0; i <= last; ++i)
      if (char& cell = bar[i]; pulses && i == pulse_)
        cell = '>';
      else if (!std::isdigit(cell))
        cell = '#';
    // The wheel stands behind the filled part. A full bar has no cell left for it.
    if (last + 1 < static_cast<int>(bar.size())) bar[last + 1] = "|/-\\"[wheel_];

    if (frame_ % 2 == 0) wheel_ = (wheel_ + 1) % 4;
    // The pulse moves after 20 frames when nothing is done, after 3 at one half and after 2 at the
    // end. It never gets to 0, which the remainder below couldn't take.
    const std::int64_t frames_a_step = frames_a_second * all / (9 * done + all);
    // At -1 the pulse is on no cell; it goes back there after passing the last filled one.
    if (pulses && frame_ % frames_a_step == 0 && ++pulse_ > last) pulse_ = -1;
    ++frame_;
    return bar;
  }

 private:
  std::int64_t frame_ = 0;
  int wheel_ = 1;
  int pulse_ = -1;
};

}  // namespace

PinwheelLoaderThread::PinwheelLoaderThread(int upper, int lower) : PinwheelLoaderThread(terminal(), upper, lower) {}

PinwheelLoaderThread::PinwheelLoaderThread(PrintInterface& printer, int upper, int lower)
    : printer_(printer), lower_(lower), upper_(upper) {
  // With upper above lower the range is at least 1, and draw divides by it.
  if (lower < 0 || lower >= upper) throw InvalidPinwheelProgressBoundsException();
}

void PinwheelLoaderThread::start() {
  // An earlier thread must be gone before the fields are reset, as that happens without the lock.
  end();
  progress_ = lower_;
  status_.clear();
  done_on_finish_ = done_ = false;
  thread_.emplace([this] {
    try {
      draw();
    } catch (const std::exception&) {  // the work goes on without its picture
    }
  });
}

void PinwheelLoaderThread::join() {
  if (!thread_) return;
  {
    // Released before the wait below, because the thread needs the mutex to finish.
    const CommonLock lock(mutex_);
    done_on_finish_ = true;
  }
  thread_->join();
  thread_.reset();
}

void PinwheelLoaderThread::stop() {
  const CommonLock lock(mutex_);
  done_ = true;
  stopped_.notify_one();
}

void PinwheelLoaderThread::end() {
  stop();
  join();
}

void PinwheelLoaderThread::updateProgress(int value) {
  const CommonLock lock(mutex_);
  progress_ = std::clamp(value, lower_, upper_);
}

PinwheelLoaderThread& PinwheelLoaderThread::operator++() {
  const CommonLock lock(mutex_);
  if (progress_ < upper_) ++progress_;
  return *this;
}

void PinwheelLoaderThread::updateStatus(std::string_view text) {
  const CommonLock lock(mutex_);
  status_ = text.substr(0, 95);
}

void PinwheelLoaderThread::updateProgressAndStatus(int value, std::string_view text, std::source_location where) {
  if (value < lower_ || value > upper_)
    DebugTracer().printf("Invalid progress %d given at %s:%u\n", value, where.file_name(), where.line());
  updateProgress(value);
  updateStatus(text);
}

void PinwheelLoaderThread::draw() {
  const std::int64_t all = std::int64_t{upper_} - lower_;
  Picture picture;
  // What was drawn last, not the current progress: join thus ends after the full bar was shown,
  // not merely reached.
  std::int64_t done = 0;
  int printed = 0;
  std::unique_lock lock(mutex_);
  while (!done_ && !(done_on_finish_ && done == all)) {
    done = progress_ - lower_;
    const std::string status = status_;
    lock.unlock();  // a slow console doesn't keep the owner waiting
    // Backspace, blank, backspace rubs out one character, so nothing of a longer frame remains.
    printer_.print(Extensions::String::times("\b \b", static_cast<std::size_t>(printed)).c_str());
    const int percent = static_cast<int>(100 * done / all);
    // A negative result would become a huge count in the cast above.
    printed = std::max(0, printer_.printf("[%s] %3d%% %s", picture.next(done, all).c_str(), percent, status.c_str()));
    lock.lock();
    stopped_.wait_for(lock, std::chrono::milliseconds(1000 / frames_a_second), [this] { return done_; });
  }
}
