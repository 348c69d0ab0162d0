// A moment as the local calendar and clock show it.
#pragma once

#include <chrono>
#include <ctime>
#include <string>

#include "host/host.hpp"

/// All fields are 0 when the machine can't tell.
inline std::tm local_time(std::chrono::system_clock::time_point time = host::machine().now()) {
  const std::time_t seconds = std::chrono::system_clock::to_time_t(time);
  std::tm fields{};
  return localtime_r(&seconds, &fields) ? fields : std::tm{};
}

/// In the form that std::strftime is told.
inline std::string local_time_text(const char* format, const std::tm& time = local_time()) {
  char text[256];
  return {text, std::strftime(text, sizeof text, format, &time)};
}
