// Finds the devices that a package can flash, and drops those that it may not flash after all.
#pragma once

#include "engine/installer/installer_state.hpp"

namespace KestroComponent {

/// Fills the candidates of the state, and reports why other devices are left out.
void identifyFlashCandidates(InstallerState& state);

/// Drops the chosen devices that need no firmware, need somebody to insist or don't answer, and returns what that comes
/// to.
Outcome filterFlashTargets(RunContext& run, hal::FlashDevices& targets);

}  // namespace KestroComponent
