/*
 * Translates a controller's fault tolerance codes into RAID levels and computes from a level, a
 * drive count and a number of parity groups how wide the stripes are. The calculations look the
 * level up in one table, so a new level needs a row there. The check for transformation memory
 * builds on them: it compares the stripes of the present layout with those of the wanted one.
 */
#include "storage/schema/raid_layout.hpp"

#include <algorithm>
#include <numeric>

#include "base/text.hpp"
#include "storage/core/relatives.hpp"
#include "storage/schema/array_controller.hpp"

namespace Schema {

namespace {

using namespace names;

// For levels with parity groups, `least` and `most` hold for one group, otherwise for all drives
// together.
struct Level {
  std::string_view name;
  unsigned copies, parity;        ///< how many drives of a group hold parity
  unsigned least, most = 0xFFFF;  ///< drives of a group
  bool hasGroups = false, hasUserStripe = true;
};

constexpr Level levels[] = {
    {ATTR_VALUE_RAID_0, 1, 0, 1},
    {ATTR_VALUE_RAID_1, 2, 0, 2, 2},
    {ATTR_VALUE_RAID_10, 2, 0, 4},
    {ATTR_VALUE_RAID_1ADM, 3, 0, 3, 3},
    {ATTR_VALUE_RAID_10ADM, 3, 0, 6},
    {ATTR_VALUE_RAID_5, 1, 1, 3},
    {ATTR_VALUE_RAID_6, 1, 2, 4},
    {.name = ATTR_VALUE_RAID_50, .copies = 1, .parity = 1, .least = 3, .hasGroups = true},
    {.name = ATTR_VALUE_RAID_60, .copies = 1, .parity = 2, .least = 4, .hasGroups = true},
    {.name = ATTR_VALUE_RAID_4, .copies = 1, .parity = 1, .least = 3, .hasUserStripe = false},
    {.name = ATTR_VALUE_RAID_51, .copies = 2, .parity = 1, .least = 6, .hasUserStripe = false},
    {.name = ATTR_VALUE_RAID_61, .copies = 2, .parity = 2, .least = 8, .hasUserStripe = false},
};

/// Null for one that no controller makes.
const Level* level_of(const RaidLayout& layout) {
  const auto level = std::ranges::find(levels, layout.level, &Level::name);
  return level == std::end(levels) ? nullptr : level;
}

// Can be 0 for RAID 50 and 60 when the layout tells no groups, so callers that divide by it check
// first.
unsigned groups_of(const RaidLayout& layout, const Level& level) { return level.hasGroups ? layout.parityGroups : 1; }

/// How many drives the data would fill without its protection.
unsigned data_drives(const RaidLayout& layout, const Level& level) {
  const unsigned distinct = layout.drives / level.copies;
  // RAID 51 on 6 drives has 3 distinct ones and 1 for parity, which leaves 2. The minimum keeps
  // the unsigned difference from wrapping when there are fewer drives than parity needs.
  return distinct - std::min(distinct, groups_of(layout, level) * level.parity);
}

}  // namespace

std::string_view faultTolerance(const payload::LOGICAL_DRIVE_CONFIG& configuration) {
  const bool is_one_group = configuration.bDataDistributionMode == 2;
  const unsigned redundant = configuration.wDrivesConsumedForFaultTolerance;
  // Only the low byte holds the mode.
  switch (configuration.wFaultToleranceMode & 0xFF) {
    case 0: return ATTR_VALUE_RAID_0;
    case 1: return ATTR_VALUE_RAID_4;
    // One redundant drive means a single mirrored pair; more of them mean several pairs.
    case 2: return redundant == 1 ? ATTR_VALUE_RAID_1 : ATTR_VALUE_RAID_10;
    case 3: return is_one_group ? ATTR_VALUE_RAID_5 : ATTR_VALUE_RAID_50;
    case 4: return ATTR_VALUE_RAID_51;
    case 5: return is_one_group ? ATTR_VALUE_RAID_6 : ATTR_VALUE_RAID_60;
    case 6:
      if (is_one_group) return redundant < 3 ? ATTR_VALUE_RAID_1ADM : ATTR_VALUE_RAID_10ADM;
      [[fallthrough]];
    default: return {};
  }
}

RaidLayout layoutOf(const LogicalDrive& drive) {
  const auto array = std::dynamic_pointer_cast<Array>(drive.pParent());
  // Only the array's data drives count, not its spares. Without an array as parent the count is 0.
  return {.level = drive.getValueFor(ATTR_NAME_RAID),
          .drives = array ? static_cast<unsigned>(array->drives().data.size()) : 0,
          .parityGroups = leading_number<std::uint16_t>(drive.getValueFor(ATTR_NAME_PARITY_GROUP_COUNT))};
}

bool isDriveCountValidFor(const RaidLayout& layout) {
  const Level* const level = level_of(layout);
  // Leaving here with fewer than two groups also keeps the divisions below from dividing by zero.
  if (!level || (level->hasGroups && layout.parityGroups < 2)) return false;
  const unsigned groups = groups_of(layout, *level), drives = layout.drives / groups;
  // RAID 50 on 8 drives in 2 groups passes: 8 divides by 2, and 4 drives a group are at least 3.
  // With 9 drives it fails on the remainder.
  return layout.drives % (groups * level->copies) == 0 && drives >= level->least && drives <= level->most;
}

unsigned CalcFullStripeMultiplier(const RaidLayout& layout) {
  const Level* const level = level_of(layout);
  if (!level) return layout.drives;
  // Mirrored drives repeat the same stripe, so RAID 10 on 6 drives gives 3. The parity levels
  // below count all drives of a group, even the mirrors of RAID 51.
  if (level->parity == 0) return layout.drives / level->copies;
  const unsigned groups = groups_of(layout, *level);
  return groups == 0 ? 0 : layout.drives / groups;
}

unsigned CalcUserFullStripeMultiplier(const RaidLayout& layout) {
  const Level* const level = level_of(layout);
  if (!level || !level->hasUserStripe || groups_of(layout, *level) == 0) return 0;
  // RAID 50 on 8 drives in 2 groups holds data on 6 drives, so 3 a group.
  return data_drives(layout, *level) / groups_of(layout, *level);
}

unsigned CalcTransformationStripeMultiplier(const RaidLayout& layout) {
  const Level* const level = level_of(layout);
  // The same RAID 50 gives 6 here, since the groups are not divided out. Only levels with groups
  // have their drive count checked.
  return !level || (level->hasGroups && !isDriveCountValidFor(layout)) ? 0 : data_drives(layout, *level);
}

/// While the stripe size changes, the controller holds as much as both kinds of stripes go into without a rest.
bool EnoughMemoryToTransform(LogicalDrive& drive, const RaidLayout& layout, std::uint64_t newStripeSizeKB) {
  const auto controller = Core::findUp<ArrayController>(drive);
  if (!controller) return false;
  const std::uint64_t memory = controller->support.transformationMemorySize,
                      stripe = leading_number<std::uint64_t>(drive.getValueFor(ATTR_NAME_STRIPE_SIZE_KB)),
                      multiplier = CalcTransformationStripeMultiplier(layout);
  if (newStripeSizeKB == 0 || newStripeSizeKB == stripe) return stripe * multiplier <= memory;
  // Both are at least 1, as the result is used as a divisor below.
  const std::uint64_t before = std::max<std::uint64_t>(stripe * CalcTransformationStripeMultiplier(layoutOf(drive)), 1),
                      after = std::max<std::uint64_t>(newStripeSizeKB * multiplier, 1);
  // With 192 before and 512 after, the greatest common divisor is 64 and the multiple 1536. A
  // memory of 2048 is enough, as 3 <= 4; one of 1024 isn't, as 3 > 2.
  return before / std::gcd(before, after) <= memory / after;  // their least common multiple can have more than 64 bits
}

std::uint16_t maxStripeAlignment(Core::Device& device) {
  const auto controller = Core::findUp<ArrayController>(device);
  std::uint16_t largest = 0;
  for (const std::string_view attribute : {ATTR_NAME_RAID_45_STRIPE_SIZE, ATTR_NAME_RAID_6_STRIPE_SIZE})
    if (controller) largest = std::max(largest, leading_number<std::uint16_t>(controller->getValueFor(attribute)));
  // Also the answer when no array controller is found above the device.
  return largest != 0 ? largest : 512;
}

}  // namespace Schema
