// A progress bar on the console. A thread of its own draws it, so that it moves while its owner waits for a device:
//
//   PinwheelLoaderThread bar(static_cast<int>(parts.size()), 0);
//   bar.start();
//   for (const Part& part : parts) send(part), ++bar;
//   bar.join();
#pragma once

#include <optional>
#include <source_location>
#include <string>
#include <string_view>

#include "engine/runtime/exception.hpp"
#include "engine/runtime/output.hpp"
#include "engine/runtime/synchronization.hpp"
#include "engine/runtime/thread.hpp"

class PinwheelLoaderThread {
 public:
  FW_EXCEPTION(InvalidPinwheelProgressBoundsException, RuntimeExceptionBase,
               "Invalid upper and lower bounds for progress");

  /// On standard output.
  PinwheelLoaderThread(int upper, int lower);
  /// The printer must outlive the bar.
  PinwheelLoaderThread(PrintInterface& printer, int upper, int lower);
  PinwheelLoaderThread(const PinwheelLoaderThread&) = delete;
  ~PinwheelLoaderThread() { end(); }

  /// Begins at the lower bound, without a status.
  void start();
  /// Waits until the progress has reached the upper bound and was shown, or the bar was stopped.
  void join();
  /// Doesn't wait for the thread.
  void stop();

  /// A value beyond the bounds counts as the bound.
  void updateProgress(int value);
  PinwheelLoaderThread& operator++();
  /// Shows the first 95 characters.
  void updateStatus(std::string_view text);
  /// Traces where a value beyond the bounds came from.
  void updateProgressAndStatus(int value, std::string_view text,
                               std::source_location where = std::source_location::current());

 private:
  void end();
  void draw();

  PrintInterface& printer_;
  const int lower_, upper_;
  std::optional<CommonThread> thread_;

  CommonMutex mutex_;
  CommonConditionVariable stopped_;
  int progress_ = lower_;
  std::string status_;
  bool done_on_finish_ = false;
  bool done_ = false;
};
