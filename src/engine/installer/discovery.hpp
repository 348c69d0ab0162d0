// What a package could flash here, for the update manager and for people. Nothing is flashed.
#pragma once

#include <string>

#include "engine/installer/installer_state.hpp"

namespace KestroComponent {

/// Writes the discovery file. An empty path: into the package's directory, under the component's name.
void generateDiscoveryFile(const InstallerState& state, std::string path);

/// Prints all devices, and which of them the package has firmware for.
void displayInventoryData(const InstallerState& state);

}  // namespace KestroComponent
