// How the cache of a RAID controller is shared out between reads and writes.
#pragma once

#include "storage/operations/operation.hpp"
#include "storage/schema/array.hpp"

namespace Operations {

/// In KiB.
struct CacheSizes {
  explicit CacheSizes(const payload::CACHE_CONFIG_STATUS& cache);

  std::uint32_t total, read, write, not_backed, backed;
};

/// Only what a battery backs can hold writes.
unsigned calculateMaxWritePercent(const CacheSizes& sizes);

/// Has the array's controller share out its cache as it does by default.
OperationReturn ResetCachePctsToDefault(Schema::Array& array);

}  // namespace Operations
