// The drives behind MegaRAID controllers: what the installer lists, logs and flashes.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "engine/direct/direct_drive.hpp"
#include "engine/flash/run_context.hpp"
#include "engine/hal/device_commands.hpp"
#include "engine/megaraid/controller.hpp"
#include "engine/runtime/component_logger.hpp"

namespace megaraid {

/// Finds the controllers, and says in the log what came of it.
std::vector<Controller> initalizeMegaRaid(ComponentLogger& logger);

/// The drives of all controllers that tell what they are.
std::vector<DunmarDrive> PopulateList(const std::vector<Controller>& controllers, ComponentLogger& logger);

/// What to do about a drive that its controller has taken offline: a flash that was broken off leaves an NVMe drive so.
std::string advice_for_offline(const DunmarDrive& drive);

/// The drives with their controllers, for a log.
std::string printDunmarTree(const std::vector<DunmarDrive>& drives);

/// Has the drive tell its model, serial number and firmware. Where that fails, nothing is known of it any more, but an
/// NVMe drive keeps what was known.
Status read_identity(const Controller& controller, DunmarDrive& drive);

/// What can have changed of the drive itself since it was found.
Status read_drive(const Controller& controller, DunmarDrive& drive);
/// The same, and whether all arrays of its controller are optimal, which takes a question for each of them.
Status read_drive_and_arrays(const Controller& controller, DunmarDrive& drive, ComponentLogger& logger);

/// Sends the image to the drive, which then tells what it runs. Returns whether the drive took it and is well, and what
/// a person should know besides. As long as the controller isn't prepared for the image, `may_be_flashed` is asked
/// about the drive as it is now. The run learns of a drive that isn't back, and of a controller that doesn't answer.
/// Nothing when the run was told to end before the drive got anything.
std::optional<hal::Flashed> runDunmarFlash(KestroComponent::RunContext& run, const std::vector<Controller>& controllers,
                                           DunmarDrive& drive, const std::string& image,
                                           const std::function<bool(const DunmarDrive&)>& may_be_flashed);

}  // namespace megaraid
