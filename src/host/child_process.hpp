// Real child processes. The simulated host has them too.
#pragma once

#include "host/host.hpp"

namespace host {

/// As Host::run.
ChildResult run_child(const std::vector<std::string>& words, std::chrono::milliseconds time_limit, AtLimit at_limit);

}  // namespace host
