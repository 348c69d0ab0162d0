// Flashes the drives that the tree of devices doesn't know, one after another: those behind MegaRAID controllers and
// behind the Marvell boot controller.
#pragma once

#include <vector>

#include "engine/installer/installer_state.hpp"

namespace KestroComponent {

// The outcome of all is left with the drives of the state.
void dunmarflashTargets(InstallerState& state, const std::vector<DunmarDrive>& chosen);
void pelloxflashTargets(InstallerState& state, const std::vector<PelloxDrive>& chosen);

}  // namespace KestroComponent
