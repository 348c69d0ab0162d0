// The package's command line.
#pragma once

#include "engine/flash/run_context.hpp"
#include "engine/runtime/outcome.hpp"

namespace KestroComponent {

/// Takes the options, and with them the package's directory. Help and the version end the run here.
OutcomeOr<RunGoesOn> parseCommandLineOptions(RunContext& run, int count, const char* const* words);

}  // namespace KestroComponent
