// The discovery file: what a package could flash here, for the update manager. Nothing is flashed.
#pragma once

#include <string>

#include "engine/installer/installer_state.hpp"

namespace KestroComponent {

/// An empty path: into the package's directory, under the component's name.
void generateDiscoveryFile(const InstallerState& state, std::string path);

}  // namespace KestroComponent
