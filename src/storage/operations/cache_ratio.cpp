#include "storage/operations/cache_ratio.hpp"

#include <algorithm>

namespace Operations {

namespace {

using Cache = payload::CACHE_CONFIG_STATUS;

std::uint32_t scaled(const Cache& cache, std::uint32_t size) { return size << (cache.bMemorySizeShiftFactor & 31); }

unsigned most_writes(Schema::Array& array, const Cache& cache) {
  const auto controller = Core::findUp<Schema::ArrayController>(array);
  const bool needs_no_battery =
      controller && controller->hasAttributeAndIs(names::ATTR_NAME_NO_BATTERY_WRITE_CACHE,
                                                  names::ATTR_VALUE_NO_BATTERY_WRITE_CACHE_ENABLED);
  return needs_no_battery ? 100 : calculateMaxWritePercent(CacheSizes(cache));
}

}  // namespace

CacheSizes::CacheSizes(const Cache& cache)
    : total(scaled(cache, cache.wTotalMemorySize)),
      read(scaled(cache, cache.wReadCacheSize)),
      write(scaled(cache, cache.wWriteCacheSize)),
      not_backed(std::min(scaled(cache, cache.wNonBatteryBackedMemorySize), total)),
      backed(total - not_backed) {}

unsigned calculateMaxWritePercent(const CacheSizes& sizes) {
  return sizes.total != 0 ? static_cast<unsigned>(std::uint64_t{20} * sizes.backed / sizes.total * 5) : 0;
}

OperationReturn ResetCachePctsToDefault(Schema::Array& array) {
  OperationReturn result;
  const auto told = ask_whole<SenseControllerCacheConfigStatusTrait>(array, {}, result);
  if (!told) return result;
  Cache cache = *told;
  const unsigned total = cache.wTotalMemorySize, most = most_writes(array, cache);
  if (total == 0) return OperationReturn(names::ATTR_VALUE_STATUS_FAILURE);  // what didn't come isn't written back

  unsigned reads = cache.bDefaultPercentReadCache, writes = cache.bDefaultPercentWriteCache;
  if (reads == 0 && writes == 0) reads = 10, writes = 90;
  if (writes > most) reads = 100 - most, writes = most;
  cache.wWriteCacheSize = static_cast<std::uint16_t>(total * writes / 100);
  cache.wReadCacheSize = static_cast<std::uint16_t>(reads == 0 ? 0 : total - cache.wWriteCacheSize);
  const auto settings = told.bytes_with(cache);
  executeCommand(SetControllerCommand<SetControllerCacheConfigStatusTrait>(settings), array, result);
  return result;
}

}  // namespace Operations
