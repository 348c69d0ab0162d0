#include "engine/runtime/common_time.hpp"

std::string CommonTime::toStr() const { return text("%b ") + std::to_string(day()) + text(" %H:%M:%S"); }

std::string CommonTime::text(const char* format) const {
  char text[256];
  return {text, std::strftime(text, sizeof text, format, &fields_)};
}
