// What surrounds a run: the package's files, the logs, and the inventory of the hardware.
#pragma once

#include <string>

#include "engine/flash/run_context.hpp"

namespace KestroComponent {

// The package's files. Without a TASK.xml it may run on all systems; without a description it can't run.
void parseTaskXmlFile(RunContext& run);
void parseComponentXmlFile(RunContext& run);

/// "CP000001": the name of the package's own file without its ending.
std::string getComponentName(const RunContext& run);
/// The package and its version, in lines. It works without a package too.
std::string getVersionInfo(RunContext& run);

std::string generateSummaryLogPath(const RunContext& run);
// Open the log files. Each gets what was logged before.
void generateComponentLog(RunContext& run);
void generateVerboseLog(RunContext& run);

void collectSystemInformation(RunContext& run);
/// Finds the storage devices.
void inventorySystemHardware(RunContext& run);

}  // namespace KestroComponent
