#include "engine/runtime/common_time.hpp"

CommonTime::CommonTime(std::chrono::system_clock::time_point time) {
  const std::time_t seconds = std::chrono::system_clock::to_time_t(time);
  localtime_r(&seconds, &fields_);
}

std::string CommonTime::toStr() const { return text("%b ") + std::to_string(day()) + text(" %H:%M:%S"); }

std::string CommonTime::text(const char* format) const {
  char text[256];
  return {text, std::strftime(text, sizeof text, format, &fields_)};
}
