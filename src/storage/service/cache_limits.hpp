// How much a cache on solid-state drives can hold, for whoever makes one. The controller tells it for each of the
// algorithms, from 1 to 4, by which it finds what is in a cache; any other number stands for 2.
#pragma once

#include "storage/schema/array_controller.hpp"

namespace Operations {

/// How many lines the controller's memory has room for.
std::uint64_t MaxCacheLinesByAlgorithm(const Schema::ArrayController& controller, unsigned algorithm);

/// The largest volume that can be cached in lines of 64, 128 or 256 KiB, in blocks of 512 bytes.
std::uint64_t MaxDataVolumePossibleBlocks(const Schema::ArrayController& controller, unsigned algorithm,
                                          unsigned cacheLineSizeKB);

}  // namespace Operations
