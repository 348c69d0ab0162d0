#include "storage/service/cache_limits.hpp"

#include "base/text.hpp"
#include "storage/operations/cached_volume.hpp"

namespace Operations {

namespace {

std::uint32_t number_of(const Schema::ArrayController& controller, std::string_view attribute) {
  return leading_number<std::uint32_t>(controller.getValueFor(attribute));
}

/// What the controller tells of the algorithm, wherever it stands among them. 0 when it doesn't know it.
std::uint32_t told(const Schema::ArrayController& controller, unsigned algorithm, std::string_view what) {
  if (algorithm < 1 || algorithm > 4) algorithm = 2;
  for (const char place : {'0', '1', '2', '3'}) {
    std::string name = std::string(names::ATTR_NAME_SSD_CACHING_ALGO) + place;
    if (number_of(controller, name + "_TYPE") == algorithm) return number_of(controller, name.append(what));
  }
  return 0;
}

}  // namespace

std::uint64_t MaxCacheLinesByAlgorithm(const Schema::ArrayController& controller, unsigned algorithm) {
  const std::uint32_t memory = number_of(controller, names::ATTR_NAME_SSD_CACHING_MEMORY_AVAILABLE),
                      header = told(controller, algorithm, "_FIXED_HEADER_SIZE"),
                      line = told(controller, algorithm, "_BYTES_PER_CACHE_LINE");
  return line == 0 || header >= memory ? 0 : (memory - header) / line;
}

std::uint64_t MaxDataVolumePossibleBlocks(const Schema::ArrayController& controller, unsigned algorithm,
                                          unsigned cacheLineSizeKB) {
  if (cacheLineSizeKB != 64 && cacheLineSizeKB != 128 && cacheLineSizeKB != 256) return 0;
  return largest_cached_volume(cacheLineSizeKB, told(controller, algorithm, "_MAXDATAVOL_BITS"));
}

}  // namespace Operations
