// What the library's core tells about itself, and its one switch.
#pragma once

#include <string_view>

namespace Interface::VantleMod {

inline constexpr std::string_view Version = "6.10.8.0";
inline constexpr std::string_view BuildDate = "2022-04-26";

/// Only the first call counts. With profiling each result tells how long its operation took, and is logged.
void InitializeModule(bool enableProfiling);
bool profilingEnabled();

}  // namespace Interface::VantleMod
