// Flashes the drives that the tree of devices doesn't know, one after another: those behind MegaRAID controllers and
// behind the Marvell boot controller.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/direct/pellox_drive_interface.hpp"
#include "engine/installer/installer_state.hpp"

namespace KestroComponent {

// The outcome of all is left with the drives of the state.
void dunmarflashTargets(InstallerState& state, const std::vector<DunmarDrive>& chosen);
void pelloxflashTargets(InstallerState& state, const std::vector<PelloxDrive>& chosen);

/// For DirectDrives::flash. Waits until the tool tells of the drive again. If the tool still runs with the image when
/// its time is over, the drive counts as silent for good.
std::optional<hal::Flashed> flashPelloxDrive(RunContext& run, const std::shared_ptr<PelloxDriveInterface>& controller,
                                             const PelloxDrive& drive, const std::string& image,
                                             const std::function<bool(const PelloxDrive&)>& may_be_flashed);

}  // namespace KestroComponent
