// When the host may be asked to look for new disks behind a controller.
#pragma once

namespace Operations {

bool isBusScanAllowed();
/// While controllers are read. True only when the above is, too.
bool isDiscoveryBusScanAllowed();

}  // namespace Operations
