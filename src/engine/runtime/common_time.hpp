// The local date and time, in the forms in which logs and reports show it.
#pragma once

#include <chrono>
#include <string>

#include "base/local_time.hpp"

class CommonTime {
 public:
  explicit CommonTime(std::chrono::system_clock::time_point time = host::machine().now()) : fields_(local_time(time)) {}

  int year() const { return fields_.tm_year + 1900; }
  /// 0 is January.
  int month() const { return fields_.tm_mon; }
  int day() const { return fields_.tm_mday; }
  int hour() const { return fields_.tm_hour; }
  int minute() const { return fields_.tm_min; }
  int second() const { return fields_.tm_sec; }

  /// "Dec 5 09:03:07"
  std::string toStr() const;
  /// As the command `date` writes it: "Sat Dec  5 09:03:07 UTC 2026".
  std::string toDateCmdStr() const { return text("%a %b %e %H:%M:%S %Z %Y"); }

 private:
  std::string text(const char* format) const;

  std::tm fields_;
};
