// A mirror that was split leaves two logical drives, each of which names the other by its signature.
#pragma once

#include "storage/schema/array.hpp"

namespace Operations {

/// Whether the two logical drives of the controller are the halves of one mirror. Both have been read.
bool isSplitMirrorSibling(const Core::AttributeSource& controller, const Schema::LogicalDrive& drive,
                          const Schema::LogicalDrive& other);

}  // namespace Operations
