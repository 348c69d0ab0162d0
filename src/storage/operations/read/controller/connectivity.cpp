// How a RAID controller is wired to its drives.
#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

using Core::bit;

namespace {

using Page = payload::SENSE_FEATURE_PAGE_5_CONNECTIVITY_SUB_PAGE_1;

// Each row pairs an attribute with its bit in the feature page and its bit in the identify reply;
// which one is read depends on whether the controller has feature pages. The last two rows give
// never for the reply, so an older controller gets a plain false instead of keeping what the
// attribute held.
constexpr FeatureFlag<Page> flags[] = {
    {names::ATTR_NAME_DUAL_DOMAIN_SUPPORTED, bit<&Page::bFlags, 0>, bit<&Identify::pbFeaturesSupported, 14>},
    {names::ATTR_NAME_DUAL_DOMAIN_ENABLED, bit<&Page::bFlags, 0>, bit<&Identify::pbFeaturesSupported, 15>},
    {names::ATTR_NAME_MULTI_PATH_SUPPORTED, bit<&Page::bFlags, 0>, bit<&Identify::dwYetMoreControllerFlags, 17>},
    {names::ATTR_NAME_ZONING_ENABLED, bit<&Page::bFlags, 1>, bit<&Identify::dwYetMoreControllerFlags, 19>},
    {names::ATTR_NAME_LONG_CONNECTOR_NAMES_SUPPORTED, bit<&Page::bFlags, 3>,
     bit<&Identify::dwExtraControllerFlags, 15>},
    {names::ATTR_NAME_ENABLE_DISABLE_RIGHT_PHYS_SUPPORTED, bit<&Page::bFlags, 4>,
     bit<&Identify::dwExtraControllerFlags, 4>},
    {names::ATTR_NAME_LONG_BOX_CONNECTOR_NAME_SUPPORTED, bit<&Page::bFlags2, 0>,
     bit<&Identify::dwExtraControllerFlags, 25>},
    {names::ATTR_NAME_CONTROLLER_PORT_RATE_LIMIT_SUPPORTED, bit<&Page::bFlags2, 1>, never},
    {names::ATTR_NAME_BOOT_CONNECTOR_SUPPORTED, bit<&Page::bFlags2, 4>, never},
};
// The page holds a code, not the rate itself: 10 is 6G. Codes 1 to 7 have no name.
constexpr Core::Code rates[] = {{0, "NOT_SET"}, {8, "1G"}, {9, "3G"}, {10, "6G"}, {11, "12G"}, {12, "24G"}};
// Both rows hang on an attribute that the flags above set, so the flags must be published first.
constexpr Core::Rule<Page> rate_limits[] = {
    {names::ATTR_NAME_CONTROLLER_PORT_RATE_LIMIT_DEFAULT, Core::as_choice<&Page::bHighRateLimitDefault, rates>,
     names::ATTR_NAME_CONTROLLER_PORT_RATE_LIMIT_SUPPORTED},
    {names::ATTR_NAME_CONTROLLER_PORT_RATE_LIMIT_BITMAP, Core::as_number<&Page::bSupportedHighRateBitmap>,
     names::ATTR_NAME_CONTROLLER_PORT_RATE_LIMIT_SUPPORTED},
};

}  // namespace

void publishConnectivityInfo(const ControllerReplies& replies) {
  publish(replies, flags);
  // Without support for rate limits no new values come, so those of an earlier read have to go
  // first.
  Core::clear(replies.controller, rate_limits);
  Core::publish(replies.controller, replies.page<Page>(), rate_limits);
}

}  // namespace Operations
