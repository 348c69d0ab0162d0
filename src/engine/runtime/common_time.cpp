#include "engine/runtime/common_time.hpp"

std::string CommonTime::toStr() const { return text("%b ") + std::to_string(day()) + text(" %H:%M:%S"); }

std::string CommonTime::text(const char* format) const { return local_time_text(format, fields_); }
