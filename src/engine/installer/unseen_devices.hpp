// What the search for devices may have missed, since somebody didn't answer it.
#pragma once

#include "engine/installer/installer_state.hpp"

namespace KestroComponent {

/// Names all who didn't answer, whatever else was found.
void report_gaps(InstallerState& state);
bool is_in_gaps(const InstallerState& state, const hal::FlashDevice::Ctrl& controller);

/// How a run ends that came to this: without a device that the search for devices may have missed, none is up to date.
Outcome outcome_with_gaps(const InstallerState& state, const Outcome& outcome);

}  // namespace KestroComponent
