// Which operation serves which type of device, and when: the list is in the source file.
#pragma once

namespace Interface::StorageMod {

/// Fills the registry, and switches on all that a run performs. Before the first device is made; a second call changes
/// nothing.
void InitializeModule();

}  // namespace Interface::StorageMod
