// Which arrays a RAID controller makes, and what it can do with them.
#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

using Core::bit;

namespace {

using Page = payload::SENSE_FEATURE_PAGE_2_RAID_SUB_PAGE_1;

// Two attributes below rest on this test and its counterpart for the identify reply, so a change
// here moves both.
constexpr auto keeps_double_parity = bit<&Page::dwRAIDLevelSupportBitmap, 4>;
// The identify reply has a code where the page has a bit. Both ends of the range count: 0xC9 is a
// yes, 0xCA is a no.
bool has_double_parity_code(const Identify& i) { return i.bRAID6Support >= 0xC0 && i.bRAID6Support <= 0xC9; }

/// Only a controller that makes its arrays itself can split a mirror.
template <unsigned Bit>
bool splits_mirrors(const Identify& i) {
  // Bit 26 overrules the feature bit, whichever of the two the template is made for.
  return bit<&Identify::pbFeaturesSupported, Bit>(i) && !bit<&Identify::dwYetMoreControllerFlags, 26>(i);
}

// A row holds one attribute with two ways to find it out, first from the feature page, then from
// the identify reply. Some rows share a bit on the page but not in the reply: N-way mirroring
// supported and enabled are one bit there and bits 40 and 41 here. A row with never has no
// counterpart in the identify reply.
constexpr FeatureFlag<Page> arrays[] = {
    {names::ATTR_NAME_OVERPROVISIONING_OPTIMIZATION_SUPPORTED, bit<&Page::bFlags2, 2>,
     bit<&Identify::dwExtraControllerFlags, 2>},
    {names::ATTR_NAME_ROAMING_SPARES_SUPPORTED, bit<&Page::bFlagsForSpares, 0>,
     bit<&Identify::dwEvenMoreControllerFlags, 18>},
    {names::ATTR_NAME_FIRMWARE_SUPPORTS_REORDER_COMMAND, bit<&Page::bFlags, 4>,
     bit<&Identify::dwYetMoreControllerFlags, 2>},
    {names::ATTR_NAME_MPG_SUPPORTED, bit<&Page::bFlags, 0>, bit<&Identify::dwYetMoreControllerFlags, 4>},
    {names::ATTR_NAME_PARITY_RAID_SUPPORTED, bit<&Page::bFlags2, 4>,
     bit<&Identify::dwYetMoreControllerFlags, 0, false>},
    {names::ATTR_NAME_DEGRADED_PERFORMANCE_OPTIMIZATION_SUPPORTED, bit<&Page::bFlags2, 4>,
     bit<&Identify::dwYetMoreControllerFlags, 0, false>},
    {names::ATTR_NAME_NWAY_MIRRORING_SUPPORTED, bit<&Page::dwRAIDLevelSupportBitmap, 10>,
     bit<&Identify::pbFeaturesSupported, 40>},
    {names::ATTR_NAME_NWAY_MIRRORING_ENABLED, bit<&Page::dwRAIDLevelSupportBitmap, 10>,
     bit<&Identify::pbFeaturesSupported, 41>},
    {names::ATTR_NAME_SPLIT_MIRROR_SUPPORTED, bit<&Page::bFlags, 6>, splits_mirrors<6>},
    {names::ATTR_NAME_ONLINE_SPLIT_MIRROR_SUPPORTED, bit<&Page::bFlags, 7>, splits_mirrors<38>},
    {names::ATTR_NAME_IS_QRV_SUPPORTED, keeps_double_parity, has_double_parity_code},
    {names::ATTR_NAME_INCONSISTENCY_REPAIR_POLICY_SUPPORTED, keeps_double_parity, has_double_parity_code},
    {names::ATTR_NAME_RAID_50_SUPPORTED, bit<&Page::dwRAIDLevelSupportBitmap, 7>,
     bit<&Identify::pbFeaturesSupported, 10>},
    {names::ATTR_NAME_RAID_60_SUPPORTED, bit<&Page::dwRAIDLevelSupportBitmap, 8>,
     bit<&Identify::pbFeaturesSupported, 12>},
    {names::ATTR_NAME_4K_RAID_SUPPORTED, bit<&Page::bFlags2, 5>, never},
    {names::ATTR_NAME_MIN_STRIP_SIZE_SUPPORTED, bit<&Page::bFlags2, 6>, bit<&Identify::dwExtraControllerFlags, 24>},
};
// Kept apart from the arrays because it is published in whatever mode the controller is, and so
// isn't cleared with them.
constexpr FeatureFlag<Page> always[] = {{names::ATTR_NAME_CLEAR_CONTROLLER_CONFIG_SUPPORTED, bit<&Page::bFlags, 1>,
                                         bit<&Identify::dwExtraControllerFlags, 3>}};

// The last member names the attribute that must hold for the size to be published.
// getRaidCapability reads these sizes as the least stripe of its ranges.
constexpr Core::Rule<Identify> strip_sizes[] = {
    {names::ATTR_NAME_MIN_RAID_0_1_STRIP_SIZE, Core::as_number<&Identify::wMinRAID01StripSize>,
     names::ATTR_NAME_MIN_STRIP_SIZE_SUPPORTED},
    {names::ATTR_NAME_MIN_PARITY_STRIP_SIZE, Core::as_number<&Identify::wMinParityStripSize>,
     names::ATTR_NAME_MIN_STRIP_SIZE_SUPPORTED},
};

}  // namespace

// Clears, then publishes, so that a controller that has left array mode keeps none of the array
// attributes.
void publishRAIDSupport(const ControllerReplies& replies) {
  Schema::ArrayController& controller = replies.controller;
  for (const FeatureFlag<Page>& flag : arrays) controller.Clear(flag.attribute);  // its mode can have changed
  if (controller.support.isKestroArrayMode) publish(replies, arrays);
  publish(replies, always);
  // Has to come after the arrays, since the rules depend on the flag for minimum strip sizes that
  // is cleared and published there.
  Core::publish(controller, replies.identify, strip_sizes);
}

}  // namespace Operations
