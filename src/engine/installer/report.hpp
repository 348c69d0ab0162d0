// What a run says of several devices at once, in its logs and perhaps on the terminal.
#pragma once

#include <string>
#include <vector>

#include "engine/flash/run_context.hpp"

namespace KestroComponent {

struct Report {
  std::string header;
  std::vector<std::string> titles = {};  ///< without any, nothing is said
  std::string reason;
};

/// Each title on a line of its own.
void log_report(RunContext& run, int outputs, const Report& report);

}  // namespace KestroComponent
