// Deletes logical drives, with their data.
#pragma once

#include "storage/operations/operation.hpp"
#include "storage/schema/array.hpp"

namespace Operations {

/// Deletes all logical drives of a controller or of an array, or a single one, as the tree knows them since the last
/// re-enumeration; the tree itself doesn't change. What caches them on solid-state drives goes with them.
///
/// After a failure no further drive is deleted. It is the first one that is returned, also when only something failed
/// that was to be put in order beside: then all drives are gone. `cacheDestroyFlag` chooses between the controller's
/// two ways to dissolve a cache.
OperationReturn deleteLuns(Core::Device& device, bool cacheDestroyFlag);

}  // namespace Operations
