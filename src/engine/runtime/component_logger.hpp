// The component's one logger: the summary log, the engineering log and the console, and the count of what became of the
// flashes. Any thread may use it.
#pragma once

#include <array>
#include <atomic>
#include <iostream>
#include <string>

#include "engine/runtime/log_streams.hpp"
#include "engine/runtime/signals.hpp"

class ComponentLogger {
 public:
  /// Where a message goes. They add up.
  enum Output {
    summary = 1,
    engineering = 2,
    logs = summary | engineering,
    terminal = 4,
    terminal_errors = 8,
    everywhere = 16,  ///< in both logs and on the terminal
  };

  enum EventType {
    flash_failed,
    refused_by_component,
    refused_by_user,
    activated,
    reboot_needed,
    reboot_advised,  ///< the same for a person. The new firmware runs already, or nobody knows
    power_cycle_needed,
    flash_interrupted,
    uncounted,  ///< nothing to do with a flash
  };

  /// Created when missing.
  static constexpr const char* defaultLogDirectory = "/var/zrk";
  /// The summary log's name in it.
  static constexpr const char* defaultComponentLog = "Component.log";

  explicit ComponentLogger(std::ostream& output = std::cout, std::ostream& errors = std::cerr)
      : stdout_(output), stderr_(errors) {}

  void printf(int outputs, const char* format, ...) __attribute__((format(printf, 3, 4)));

  /// Both are in memory only until they are given a file with reopen().
  FileLogStream& summaryLog() { return summary_; }
  FileLogStream& verboseLog() { return engineering_; }

  /// For a run whose engineering log nobody needs: deletes its file. What follows is in memory only.
  void cleanLogs();

  void logEvent(EventType type, unsigned count = 1) { events_[type] += count; }
  /// What was counted as one thing turned out to be another.
  void recount(EventType from, EventType to) {
    --events_[from];
    ++events_[to];
  }
  unsigned eventCount(EventType type) const { return events_[type]; }
  /// A sentence for each kind of event that occurred, in lines. The last one has no line end.
  std::string generateReport() const;

 private:
  /// Once in a run.
  void tell_of_broken_log();

  /// Whoever reads the console may go away in the middle of a flash.
  const CommonSignalHandler closed_console_{SIGPIPE, SIG_IGN};
  FileLogStream summary_{defaultLogDirectory};
  FileLogStream engineering_{defaultLogDirectory};
  OutputLogStream stdout_;
  OutputLogStream stderr_;
  std::array<std::atomic<unsigned>, uncounted + 1> events_{};
  std::atomic<bool> told_ = false;
};
