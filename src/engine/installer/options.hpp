// The package's command line.
#pragma once

#include "engine/flash/run_context.hpp"

namespace KestroComponent {

/// Takes the options, and with them the package's directory. Help, the version and a command line that is refused end
/// the run here.
void parseCommandLineOptions(RunContext& run, int count, const char* const* words);

}  // namespace KestroComponent
