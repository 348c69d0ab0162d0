// Which operation serves which type of device.
#pragma once

namespace Interface::StorageMod {

/// Fills the registry. Before the first device is made; a second call changes nothing.
void InitializeModule();

}  // namespace Interface::StorageMod
