// How large a drive is called. Makers count in thousands, the system in steps of 1024: this is the number of blocks by
// which it shows the figure that stands on the drive.
#pragma once

#include <string>

#include "storage/core/attributes.hpp"

namespace Operations {

/// By its published number of blocks and their size. Empty when it has none.
std::string marketingBlocksFor(const Core::AttributeSource& drive);

}  // namespace Operations
