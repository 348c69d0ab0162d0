// How large the cache of a RAID controller is, and how reads and writes share it.
#include <algorithm>

#include "storage/common/conversion.hpp"
#include "storage/operations/cache_ratio.hpp"
#include "storage/operations/read/controller/publishers.hpp"
#include "storage/schema/controller_quirks.hpp"

namespace Operations {

namespace {

using Core::bit;
using Schema::ControllerQuirk;
using Cache = payload::CACHE_CONFIG_STATUS;

// These counters are published for a usable cache only, unlike the sizes, which a split cache gets
// in any case.
constexpr Core::Rule<Cache> parity_rules[] = {
    {names::ATTR_NAME_CACHE_PARITY_READ_ERRORS, Core::as_number<&Cache::wParityReadErrors>},
    {names::ATTR_NAME_CACHE_PARITY_WRITE_ERRORS, Core::as_number<&Cache::wParityWriteErrors>},
};

/// Each size has two attributes: one in blocks of 512 bytes, one in KiB.
void publish_size(Schema::ArrayController& controller, std::string_view attribute, std::uint64_t kib) {
  // A KiB holds two blocks of 512 bytes, so 1024 KiB are 2048 blocks. The parameter has 64 bits,
  // so that doubling a 32-bit size can't overflow.
  controller.Publish(attribute, 2 * kib);
  controller.Publish(std::string(attribute) + "_KB", kib);
}

std::string ratio(unsigned read, unsigned write) { return std::to_string(read) + "_" + std::to_string(write); }

/// The whole that isn't written to is read from.
std::string ratio_of_writes(unsigned percent) {
  // The integer division rounds down to a step of 5 and the cap keeps the subtraction below from
  // wrapping. 73 becomes 70 and gives "30_70"; 255 becomes 100 and gives "0_100".
  percent = std::min(percent / 5 * 5, 100u);
  return ratio(100 - percent, percent);
}

// `total` must not be 0; both callers check that before. The shares are computed apart from each
// other, so they needn't add up to 100, for instance when part of the total is neither for reads
// nor for writes. 300 of 1000 gives 30 before `clampPercentage`, and a part larger than the total
// counts as 100.
std::string rounded_ratio(std::uint64_t read, std::uint64_t write, std::uint64_t total) {
  const auto share = [&](std::uint64_t part) {
    return Conversion::clampPercentage(static_cast<unsigned>(std::min(100 * part / total, std::uint64_t{100})));
  };
  return ratio(share(read), share(write));
}

std::string default_ratio(const Cache& cache, const CacheSizes& sizes) {
  // Without any backed memory, which includes a cache of size 0, everything goes to reads.
  if (sizes.total == sizes.not_backed) return ratio(100, 0);
  // Both percentages at 0 mean that the controller names no default. Then a partly backed cache
  // gets the largest share of writes that its backed memory allows, and a fully backed one is
  // halved.
  if (cache.bDefaultPercentReadCache != 0 || cache.bDefaultPercentWriteCache != 0)
    return ratio_of_writes(cache.bDefaultPercentWriteCache);
  return sizes.not_backed != 0 ? ratio_of_writes(calculateMaxWritePercent(sizes)) : ratio(50, 50);
}

std::string current_ratio(const Cache& cache, const CacheSizes& sizes) {
  // Percentages that add up to 100 are preferred to the sizes: 25 and 75 give "25_75". Otherwise
  // the sizes decide, after the line below has ruled out a division by zero.
  if (cache.bPercentReadCache + cache.bPercentWriteCache == 100) return ratio_of_writes(cache.bPercentWriteCache);
  if (sizes.total == 0 || (sizes.read == 0 && sizes.write == 0)) return ratio(100, 0);
  return rounded_ratio(sizes.read, sizes.write, sizes.total);
}

void publish_ratio(const ControllerReplies& replies, const Cache& cache, const CacheSizes& sizes) {
  Schema::ArrayController& controller = replies.controller;
  const std::string otherwise = default_ratio(cache, sizes);
  controller.Publish(names::ATTR_NAME_DEFAULT_CACHE_RATIO, "ATTR_VALUE_CACHE_RATIO_" + otherwise);
  // Without logical drives the current ratio is taken to be the default one, whatever the
  // controller's percentages or sizes say.
  controller.PublishChoice(names::ATTR_NAME_CACHE_RATIO,
                           replies.logicalDriveCount() != 0 ? current_ratio(cache, sizes) : otherwise);
  controller.Clear(names::ATTR_NAME_CACHE_RATIO_OVERRIDDEN);
  const std::uint32_t read = cache.wOverriddenPostedReadMemoryMiB, write = cache.wOverriddenPostedWriteMemoryMiB;
  // Besides the override bit, the sum must not be 0, because `rounded_ratio` divides by it. As the
  // attribute was cleared above, it exists only while an override is in force.
  if (bit<&Cache::dwStatus, 31>(cache) && read + write != 0)
    controller.PublishChoice(names::ATTR_NAME_CACHE_RATIO_OVERRIDDEN, rounded_ratio(read, write, read + write));
}

/// In KiB: the memory in which the layout of logical drives can be changed.
std::uint32_t transformation_memory(const Schema::ArrayController& controller, const Cache& cache,
                                    const CacheSizes& sizes) {
  const std::uint32_t reserved = controller.support.transformationMemorySize;
  // Without batteries the reserved memory counts only if the controller can transform without
  // power.
  if (cache.wBatteryCount == 0) return controller.support.powerlessTransform ? reserved : 0;
  // The battery status is read from the controller's attributes, so `publish_batteries` has to run
  // first. A missing status gives 0, just like a bad one.
  if (!controller.hasAttributeAndIs(names::ATTR_NAME_BATTERY_STATUS, names::ATTR_VALUE_BATTERY_STATUS_OK)) return 0;
  // With good batteries and nothing reserved, all of the backed cache is available.
  return reserved != 0 ? reserved : sizes.backed;
}

bool has_large_transformations(const ControllerReplies& replies) {
  using Page = payload::SENSE_FEATURE_PAGE_C_MISC_SUB_PAGE_1;
  // Where there are feature pages, their bit alone decides. Older controllers need the Identify
  // bit, no quirk against it, and either cache operations or transformation without power. The
  // attribute for cache operations must therefore have been published before.
  if (replies.senseFeatureSupported) return bit<&Page::bFlags1, 1>(replies.page<Page>());
  return bit<&Identify::bControllerFlags, 2>(replies.identify) &&
         !Schema::hasQuirk(replies.controller, ControllerQuirk::small_transformations) &&
         (replies.controller.hasAttributeAndIsTrue(names::ATTR_NAME_CACHE_OPERATIONS_SUPPORTED) ||
          replies.controller.support.powerlessTransform);
}

void publish_transformation_size(const ControllerReplies& replies, const Cache& cache, const CacheSizes& sizes) {
  constexpr std::uint32_t small = 0xFFFF;
  std::uint32_t blocks = 2 * transformation_memory(replies.controller, cache, sizes);
  // The cap applies to blocks and comes before the halving, so that both attributes agree: 65535
  // blocks are published as 32767 KiB.
  if (!has_large_transformations(replies)) blocks = std::min(blocks, small);
  replies.controller.Publish(names::ATTR_NAME_TRANSFORMATION_CACHE_SIZE, blocks);
  replies.controller.Publish(names::ATTR_NAME_TRANSFORMATION_CACHE_SIZE_KB, blocks / 2);
}

void publish_sizes(const ControllerReplies& replies, const Cache& cache, bool split) {
  Schema::ArrayController& controller = replies.controller;
  const CacheSizes sizes(cache);
  if (!split) publish_size(controller, names::ATTR_NAME_CACHE_SIZE_TOTAL, sizes.total);
  // A split cache gets its read and write sizes but no total. Otherwise the two sizes appear only
  // if the percentages leave at least 2 of 100 unaccounted for and one of the sizes isn't 0; with
  // 50 and 50 the ratio has to do.
  if (split || (cache.bPercentReadCache + cache.bPercentWriteCache <= 98 && (sizes.read != 0 || sizes.write != 0))) {
    publish_size(controller, names::ATTR_NAME_CACHE_SIZE_READ, sizes.read);
    publish_size(controller, names::ATTR_NAME_CACHE_SIZE_WRITE, sizes.write);
  }
  publish_size(controller, names::ATTR_NAME_CACHE_SIZE_TOTAL_NON_BBBWC, sizes.not_backed);
  publish_size(controller, names::ATTR_NAME_CACHE_SIZE_TOTAL_BBBWC, sizes.backed);
  controller.PublishFlag(names::ATTR_NAME_CACHE_HAS_BBWC, sizes.backed != 0);
  const bool partly_backed = sizes.backed != 0 && sizes.not_backed != 0;
  controller.PublishFlag(names::ATTR_NAME_CACHE_MEMORY_NOT_FULLY_BATTERY_BACKED, partly_backed);
  // The limit on writes has a meaning only for a mix of backed and unbacked memory, as writes have
  // to fit the backed part.
  if (partly_backed)
    controller.Publish(names::ATTR_NAME_CACHE_RATIO_MAX_WRITE_PERCENT,
                       static_cast<double>(calculateMaxWritePercent(sizes)));
  controller.PublishFlag(names::ATTR_NAME_SURFACE_ANALYSIS_REQUIRES_FW_UPDATE,
                         Schema::hasQuirk(controller, ControllerQuirk::surface_analysis_needs_update));
  if (!Schema::hasQuirk(controller, ControllerQuirk::no_cache_ratio)) publish_ratio(replies, cache, sizes);
  publish_transformation_size(replies, cache, sizes);
}

}  // namespace

// Called last by `publishAcceleratorInfo`, as it relies on the battery status and the flag for
// cache operations that are published there. What it clears first is what the branches below may
// leave out.
void publishCacheSizeInfo(const ControllerReplies& replies, const Cache& cache, bool usable) {
  Schema::ArrayController& controller = replies.controller;
  for (const std::string_view name :
       {names::ATTR_NAME_CACHE_SIZE_READ, names::ATTR_NAME_CACHE_SIZE_WRITE, names::ATTR_NAME_CACHE_SIZE_TOTAL,
        names::ATTR_NAME_CACHE_SIZE_TOTAL_BBBWC, names::ATTR_NAME_CACHE_SIZE_TOTAL_NON_BBBWC}) {
    controller.Clear(name);
    controller.Clear(std::string(name) + "_KB");
  }
  controller.Clear(names::ATTR_NAME_CACHE_RATIO);

  const Schema::ArrayController::Support& support = controller.support;
  const bool split = controller.hasAttributeAndIsTrue(names::ATTR_NAME_HAS_SPLITCACHE);
  // The sizes matter to controllers that make arrays, and to those that have memory reserved for
  // transformations and can do them without power.
  const bool counts =
      support.isKestroArrayMode || (support.transformationMemorySize != 0 && support.powerlessTransform);
  if (usable && counts) Core::publish(controller, cache, parity_rules);
  // A split cache has its sizes published even when it isn't usable.
  if ((usable || split) && counts) publish_sizes(replies, cache, split);
  if (usable) return;
  // For an unusable cache the reserved memory is published as it is, without the battery check and
  // the cap of `publish_transformation_size`.
  publish_size(controller, names::ATTR_NAME_TRANSFORMATION_CACHE_SIZE, support.transformationMemorySize);
  controller.PublishFlag(names::ATTR_NAME_POWERLESS_TRANSFORMATION_SUPPORT, support.powerlessTransform);
}

}  // namespace Operations
