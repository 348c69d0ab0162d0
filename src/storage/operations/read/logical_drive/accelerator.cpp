// What makes a logical drive faster: the cache of its controller, or another logical drive on solid-state drives, which
// caches it. The two are a pair then.
#include "storage/operations/read/logical_drive/publishers.hpp"
#include "storage/schema/drive_map.hpp"
#include "storage/schema/storage_system.hpp"

namespace Operations {

namespace {

using namespace names;
using Core::as_choice;
using Core::bit;
using Settings = payload::LU_CACHE_SENSE;
using Statistics = payload::LU_CACHE_STATS;

constexpr std::string_view unknown = "UNKNOWN";
constexpr Core::Code algorithms[] = {{1, "HASHING"}, {2, "HASHING2"}, {3, "REGIONAL"}, {4, "SIMPLE"}};
constexpr Core::Code policies[] = {{1, "READONLY"}, {2, "WRITETHROUGH"}, {3, "WRITEBACK"}};
// 5 is 1 and 4 together, but it has an entry of its own because the codes are looked up as whole
// values.
constexpr Core::Code policy_reasons[] = {
    {0, "OK"}, {1, "DDR_UNSAFE"}, {4, "CACHE_LUN_DEGRADED"}, {5, "DDR_UNSAFE_AND_LUN_DEGRADED"}};
// Named because publish_pair treats a destroyed pair apart from the other states.
constexpr std::uint8_t destroyed = 0x10;
constexpr Core::Code states[] = {{0x01, "GOOD"},
                                 {0x02, "LIMITED"},
                                 {0x03, "DDR_UNSAFE"},
                                 {0x04, "CACHE_LUN_OFFLINE"},
                                 {0x08, "PRIMARY_LUN_OFFLINE"},
                                 {destroyed, "DESTROYED"},
                                 {0x20, "FLUSHING"},
                                 {0x40, "CONFIGURING"},
                                 {0x80, "PAIR_FAIL_AT_POWERUP"}};

// The line size comes in blocks, and two blocks make a KB: 128 blocks are published as 64.
constexpr Core::Rule<Configuration> caching_rules[] = {
    {ATTR_NAME_CACHE_ALGORITHM, as_choice<&Configuration::bLUCacheCachingAlgorithm, algorithms, unknown>},
    {ATTR_NAME_SSD_CACHING_CACHE_LINE_SIZE_KB, [](const Configuration& c) { return c.dwCacheLineSizeBlocks / 2; }},
};
constexpr Core::Rule<Settings> setting_rules[] = {
    {ATTR_NAME_CACHE_WRITE_POLICY_STATUS, as_choice<&Settings::bWritePolicyReason, policy_reasons, unknown>},
    {ATTR_NAME_CACHE_WRITE_POLICY_REQUESTED, as_choice<&Settings::bRequestedWritePolicy, policies, unknown>},
};

/// What only a logical drive of a pair has.
constexpr std::string_view of_a_pair[] = {ATTR_NAME_CACHING_ASSOCIATION,
                                          ATTR_NAME_PRIMARY_LUN,
                                          ATTR_NAME_CACHE_LUN,
                                          ATTR_NAME_LU_CACHE_STATE,
                                          ATTR_NAME_CACHE_ALGORITHM,
                                          ATTR_NAME_CACHE_WRITE_POLICY,
                                          ATTR_NAME_SSD_CACHING_CACHE_LINE_SIZE_KB,
                                          ATTR_NAME_DIRTY_CACHE_LINES,
                                          ATTR_NAME_STARTING_DIRTY_CACHE_LINES,
                                          ATTR_NAME_CACHE_FLUSH_PROGRESS_PERCENT};

// The two bits give this drive's own part in the pair: bit 0 when it caches the other, bit 1 when
// the other caches it.
constexpr auto is_cache = bit<&Configuration::bLUCacheBits, 0>;
constexpr auto is_cached = bit<&Configuration::bLUCacheBits, 1>;

bool is_served_by_controller(Schema::LogicalDrive& drive) {
  using Cache = payload::CACHE_CONFIG_STATUS;
  // The controller can say no in three ways: for its whole cache by the flag, by its permanently
  // disabled status, or for this drive in the map. No answer counts as no, and it is tested first
  // because the flag and the map are read from the answer.
  const auto cache = ask<SenseControllerCacheConfigStatusTrait>(drive);
  const auto controller = Schema::arrayControllerFinder(drive);
  return cache && cache->bDisableFlag == 0 &&
         !controller->hasAttributeAndIs(ATTR_NAME_CACHE_STATUS, ATTR_VALUE_CACHE_STATUS_PERMANENTLY_DISABLED) &&
         !Schema::logicalDriveMap<&Cache::dwCacheDisabledMap, &Cache::wOffsetToExtendedCacheDisabledMap>(cache)
              .contains(drive.logicalDriveNumber());
}

void publish_role(Schema::LogicalDrive& drive, const Configuration& configuration) {
  // Both drives of a pair publish the same two numbers. If drive 2 caches drive 5, drive 2 has
  // itself as cache and 5 as primary; drive 5 finds 2 in the other-unit field and arrives at the
  // same.
  const std::uint16_t own = drive.logicalDriveNumber(), other = configuration.wLUCacheOtherUnitNumber;
  const bool caches = is_cache(configuration);
  drive.PublishChoice(ATTR_NAME_CACHING_ASSOCIATION, caches ? "CACHE_LUN" : "PRIMARY_LUN");
  drive.Publish(ATTR_NAME_CACHE_LUN, caches ? own : other);
  drive.Publish(ATTR_NAME_PRIMARY_LUN, caches ? other : own);
  drive.PublishChoice(ATTR_NAME_CACHE_WRITE_POLICY,
                      Core::meaning_of(configuration.bLUCacheWritePolicy, policies, unknown));
}

void publish_statistics(Schema::LogicalDrive& drive, const Configuration& configuration, const Statistics& statistics) {
  drive.PublishChoice(ATTR_NAME_LU_CACHE_STATE, Core::meaning_of(statistics.bCacheState, states, unknown));
  const std::uint32_t dirty = statistics.dwDirtyCacheLines, at_start = statistics.dwStartingDirtyCacheLines;
  if (is_cache(configuration) || is_cached(configuration)) drive.Publish(ATTR_NAME_DIRTY_CACHE_LINES, dirty);
  // Progress needs the count at the start as well as the present one. When percentDone gives no
  // value, both attributes stay cleared.
  if (const auto flushed = percentDone(at_start, dirty)) {
    drive.Publish(ATTR_NAME_STARTING_DIRTY_CACHE_LINES, at_start);
    drive.Publish(ATTR_NAME_CACHE_FLUSH_PROGRESS_PERCENT, *flushed / 100);  // a fraction, whatever it is called
  }
}

/// The controller is one that can cache by solid-state drives.
void publish_pair(Schema::LogicalDrive& drive, const Configuration& configuration) {
  const std::uint16_t own = drive.logicalDriveNumber();
  if (const auto statistics = ask<SenseControllerCacheConfigStatisticsTrait>(drive, own)) {
    // A destroyed pair still leaves its traces in the configuration bits. The caching drive then
    // shows its state and counts but no role, while the cached one shows "NONE" and no state, and
    // both stop here.
    const bool is_over = statistics->bCacheState == destroyed;
    if (!is_over || is_cache(configuration)) publish_statistics(drive, configuration, *statistics);
    if (is_over && is_cached(configuration)) drive.PublishChoice(ATTR_NAME_CACHING_ASSOCIATION, "NONE");
    if (is_over) return;
  }
  // Statistics may have been published by now, but without a role bit there is no partner to name.
  if (!is_cache(configuration) && !is_cached(configuration)) return;
  publish_role(drive, configuration);
  Core::publish(drive, configuration, caching_rules);
  // The settings are asked for by the caching drive's number, whichever of the two is being read.
  // If drive 5 is cached by drive 2, the request made for drive 5 names 2.
  const std::uint16_t cache = is_cached(configuration) ? configuration.wLUCacheOtherUnitNumber.value() : own;
  const auto settings = ask<SenseControllerCacheConfigSettingsTrait>(drive, cache);
  // Where the controller's caching version is "1", these settings aren't published even when it
  // answers.
  if (settings && !Schema::arrayControllerFinder(drive)->hasAttributeAndIs(ATTR_NAME_SSD_CACHING_VERSION, "1"))
    Core::publish(drive, *settings, setting_rules);
}

}  // namespace

void publishAcceleratorInfo(Schema::LogicalDrive& drive, const Configuration& configuration) {
  const bool is_served = is_served_by_controller(drive);
  drive.PublishChoice(ATTR_NAME_ARRAY_ACCELERATOR, is_served ? "ENABLED" : "DISABLED");

  // The branches below each publish some of these or none, so values from a former pair have to go
  // first.
  for (const std::string_view attribute : of_a_pair) drive.Clear(attribute);
  const bool can_cache = Schema::controllerHas(drive, ATTR_NAME_SSD_CACHING_SUPPORTED);
  // A shorter configuration may end before bLUCacheBits. The length must be greater than the
  // offset, since one equal to it stops just before that byte.
  const bool is_told = can_cache || configuration.dwFixedStructureLength > offsetof(Configuration, bLUCacheBits);
  if (!is_told || configuration.bLUCacheBits == 0) {
    drive.PublishChoice(ATTR_NAME_CACHING_ASSOCIATION, "NONE");
  } else if (can_cache) {
    // Only this branch asks for statistics and settings; it returns without a role when the pair
    // is destroyed.
    publish_pair(drive, configuration);
  } else if (is_cache(configuration) || is_cached(configuration)) {
    // Without caching support in the controller, the role is taken from the configuration alone.
    publish_role(drive, configuration);
  }

  // Read back from the attribute instead of the bits, so a drive whose pair was destroyed, now
  // "NONE", no longer counts as cached.
  const bool is_cached_by_other =
      drive.hasAttributeAndIs(ATTR_NAME_CACHING_ASSOCIATION, ATTR_VALUE_CACHING_ASSOCIATION_PRIMARY_LUN);
  // The other drive's cache goes before the controller's, so a cached drive is "SSD_CACHE" even
  // when the controller serves it too. A drive that does the caching isn't, and "IO_BYPASS" is
  // considered only when neither cache applies.
  drive.PublishChoice(ATTR_NAME_LOGICAL_DRIVE_ACCELERATOR, is_cached_by_other ? "SSD_CACHE"
                                                           : is_served        ? "CONTROLLER_CACHE"
                                                           : bit<&Configuration::bMoreUnitFlags, 3>(configuration)
                                                               ? "IO_BYPASS"
                                                               : "ALL_DISABLED");
}

}  // namespace Operations
