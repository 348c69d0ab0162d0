// What --inventory shows.
#pragma once

#include "engine/installer/installer_state.hpp"

namespace KestroComponent {

/// Prints all devices, and which of them the package has firmware for.
void displayInventoryData(const InstallerState& state);

}  // namespace KestroComponent
