// Which logical drives a RAID controller makes: their RAID levels, and for each the sizes of a stripe.
#include <algorithm>

#include "base/text.hpp"
#include "storage/core/relatives.hpp"
#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

namespace {

using namespace names;

/// What a stripe has by default, in blocks, and what it can have at most.
struct Stripes {
  // Compared with the firmware family and with the controller name, so one row can stand for a
  // whole family or for a single model.
  std::string_view model;  ///< or a family of them
  // The defaults by kind of level: plain for levels without parity, raid5 and raid6 for those two,
  // grouped for RAID 50 and 60.
  std::uint16_t plain, raid5, raid6, grouped;
  // Caps the range of the levels without parity. The parity levels have a limit of their own in
  // getRaidCapability.
  std::uint16_t most = 512;
  std::uint16_t untold = 512;  ///< with parity, when the controller doesn't tell
};
constexpr Stripes models[] = {
    {ATTR_VALUE_CONTROLLER_NAME_OSTRAVEL, 256, 128, 32, 32},
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_QUORTEL, 512, 128, 128, 32},
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_VOSKEL, 512, 128, 128, 32},
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_KORBINAL, 512, 512, 512, 512},
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_ARDENVIK, 512, 512, 512, 512, 2048},
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_MIRVOSTAN, 512, 512, 512, 512, 2048},
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_OKRALUN, 512, 512, 512, 512, 2048},
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_ZANTRO, 512, 512, 512, 512, 2048},
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_TELMIRA, 512, 512, 512, 512, 2048},
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_CRENSHOLM, 512, 512, 512, 512, 2048},
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_BALMORVEN, 256, 128, 32, 32},
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_MKA_GORVEL, 256, 128, 32, 32},
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_TAVIREK, 256, 128, 32, 32},
    {"ATTR_VALUE_CONTROLLER_NAME_SAS_103C_3225", 256, 128, 32, 32},
};
// Has no model, as it is not searched for: stripes_of falls back on it when no row fits. Its most
// stays at 512.
constexpr Stripes other_models = {.plain = 256, .raid5 = 32, .raid6 = 32, .grouped = 32, .untold = 128};

// The first row that fits wins, so the order of the rows matters if a controller fits two. The
// reference stays valid because both sources are constants of this namespace.
const Stripes& stripes_of(const Core::AttributeSource& controller) {
  const auto known = std::ranges::find_if(models, [&](const Stripes& stripes) {
    return controller.hasAttributeAndIs(ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY, stripes.model) ||
           controller.hasAttributeAndIs(ATTR_NAME_CONTROLLER_NAME, stripes.model);
  });
  return known != std::end(models) ? *known : other_models;
}

// In blocks, with both ends included.
struct Range {
  std::uint16_t least, most;
};

Core::CapabilityClass choice_of(std::string_view attribute) {
  return {attribute, ATTR_VALUE_INSTANCE_TYPE_STRING, ATTR_VALUE_CARDINALITY_SINGLE, ATTR_VALUE_ACTION_NONE};
}

// Offers one level with its stripe sizes, in blocks and again in KiB. The two lists have to keep
// the same steps and the same default, as they describe the same choice.
void publishStripInfo(Core::Capability& levels, std::string_view level, Range range, std::uint16_t usual) {
  Core::Capability& offered = levels.Subscribe(Core::CapabilityInstance(level));
  Core::Capability& blocks = offered.Subscribe(choice_of(ATTR_NAME_STRIPE_SIZE));
  Core::Capability& kib = offered.Subscribe(choice_of(ATTR_NAME_STRIPE_SIZE_KB));
  // Sizes double from the least: 16 to 512 gives 16, 32, 64, 128, 256 and 512 blocks, or 8 to 256
  // KiB, as two blocks make one KiB. A least of 0 would never grow, so it ends the loop at once.
  // The counter is wider than the range's 16 bits, so doubling 32768 gives 65536 and ends the loop
  // instead of wrapping to 0. A usual size that isn't among the steps leaves no default.
  for (unsigned size = range.least; size != 0 && size <= range.most; size *= 2) {
    blocks.Subscribe(Core::CapabilityInstance(size, size == usual));
    kib.Subscribe(Core::CapabilityInstance(size / 2, size == usual));
  }
}

}  // namespace

Core::Capability getRaidCapability(Core::Device& device) {
  Core::Capability root;
  const auto controller = Core::findUp<Schema::ArrayController>(device);
  // Without a controller in array mode the caller gets a root with nothing below it.
  if (!controller || !controller->support.isKestroArrayMode) return root;

  const auto told = [&](std::string_view attribute) {
    return leading_number<std::uint16_t>(controller->getValueFor(attribute));
  };
  // The controller's own minimum counts when it says that it supports one and the attribute is
  // there. Otherwise it is 16 blocks, which are 8 KiB.
  const auto least = [&](std::string_view attribute) -> std::uint16_t {
    const bool is_told =
        controller->hasAttributeAndIsTrue(ATTR_NAME_MIN_STRIP_SIZE_SUPPORTED) && controller->hasAttribute(attribute);
    return is_told ? told(attribute) : 16;
  };
  const Stripes& stripes = stripes_of(*controller);
  // Also decides for the parity levels: 0 here means that the controller tells no maximum at all.
  const std::uint16_t plain_most = told(ATTR_NAME_RAID_01_STRIPE_SIZE);
  const auto most_with_parity = [&](std::string_view attribute) {
    constexpr std::uint16_t limit = 2048;
    // A told maximum of 4096 becomes 2048. Where the controller tells none, the family's untold
    // value is the end of the range, 512 or 128.
    return plain_most != 0 ? std::min(told(attribute), limit) : stripes.untold;
  };
  const std::uint16_t parity_least = least(ATTR_NAME_MIN_PARITY_STRIP_SIZE);
  // A told maximum of 1024 stays 1024 for a family with a most of 2048 and becomes 512 for one
  // with 512.
  const Range plain = {least(ATTR_NAME_MIN_RAID_0_1_STRIP_SIZE),
                       plain_most != 0 ? std::min(plain_most, stripes.most) : std::uint16_t{512}},
              raid5 = {parity_least, most_with_parity(ATTR_NAME_RAID_45_STRIPE_SIZE)},
              raid6 = {parity_least, most_with_parity(ATTR_NAME_RAID_6_STRIPE_SIZE)};

  const Schema::ArrayController::Support& support = controller->support;
  const bool has_raid6 = controller->hasAttributeAndIsTrue(ATTR_NAME_IS_QRV_SUPPORTED);
  // Each row joins a level to its range and its default. RAID 50 shares the range of RAID 5 and
  // RAID 60 that of RAID 6, but both take the grouped default: with a row of 256, 128, 32, 32 the
  // default is 128 blocks for RAID 5 and 32 for RAID 50.
  const struct {
    bool offered;
    std::string_view level;
    Range range;
    std::uint16_t usual;
  } levels[] = {
      {true, ATTR_VALUE_RAID_0, plain, stripes.plain},
      {true, ATTR_VALUE_RAID_1, plain, stripes.plain},
      {support.allowNWayMirror, ATTR_VALUE_RAID_1ADM, plain, stripes.plain},
      {true, ATTR_VALUE_RAID_10, plain, stripes.plain},
      {support.allowNWayMirror, ATTR_VALUE_RAID_10ADM, plain, stripes.plain},
      {support.allowRAID56 && support.RAID5Supported, ATTR_VALUE_RAID_5, raid5, stripes.raid5},
      {support.allowRAID56 && has_raid6, ATTR_VALUE_RAID_6, raid6, stripes.raid6},
      {support.allowRAID56, ATTR_VALUE_RAID_50, raid5, stripes.grouped},
      {support.allowRAID56, ATTR_VALUE_RAID_60, raid6, stripes.grouped},
  };
  Core::Capability& offered = root.Subscribe(choice_of(ATTR_NAME_RAID));
  for (const auto& [is_offered, level, range, usual] : levels)
    if (is_offered) publishStripInfo(offered, level, range, usual);
  return root;
}

}  // namespace Operations
