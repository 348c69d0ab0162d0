// What a RAID controller can tell of its drives and do with them. The read of a drive builds on it.
#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

using Core::bit;

namespace {

using Drives = payload::SENSE_FEATURE_PAGE_6_DRIVE_SUB_PAGE_1;

// Rows that end after the page bit have no counterpart in the identify reply, so without feature
// pages their attributes are left as they were.
constexpr FeatureFlag<Drives> drives[] = {
    {names::ATTR_NAME_NCQ_SUPPORTED, bit<&Drives::bFlags1, 0>, bit<&Identify::dwYetMoreControllerFlags, 9>},
    {names::ATTR_NAME_GASGAUGE_SUPPORTED, bit<&Drives::bFlags1, 1>, bit<&Identify::dwEvenMoreControllerFlags, 12>},
    {names::ATTR_NAME_HBA_MODE_LED_SUPPORT, bit<&Drives::bFlags2, 0>, bit<&Identify::dwExtraControllerFlags, 19>},
    {names::ATTR_NAME_SED_INFO_SUPPORTED, bit<&Drives::bFlags2, 4>},
    {names::ATTR_NAME_SED_REFRESH_SECURITY_STATUS_SUPPORTED, bit<&Drives::bFlags2, 5>},
    {names::ATTR_NAME_GREATER_THAN_2TIB_PHYSICAL_DRIVES_SUPPORTED, bit<&Drives::bFlags1, 3>,
     bit<&Identify::dwEvenMoreControllerFlags, 9>},
    {names::ATTR_NAME_EXTENDED_DRIVE_DATA_SUPPORTED, bit<&Drives::bFlags2, 7>},
    {names::ATTR_NAME_DWC_UNCHANGED_SUPPORTED, bit<&Drives::bFlags3, 1>},
};
// Here never makes a controller without feature pages answer false outright.
// publishDriveWriteCache depends on the second row to choose between policies by kind of drive and
// a single setting.
constexpr FeatureFlag<Drives> newer[] = {
    {names::ATTR_NAME_BIT14_MISCFLAGS_ID_PHYS_DRIVE_SUPPORT, bit<&Drives::bFlags2, 2>, never},
    {names::ATTR_NAME_DRIVE_WRITE_CACHE_POLICY_SUPPORT, bit<&Drives::bFlags2, 3>, never},
    {names::ATTR_NAME_DRIVE_LONG_PRODUCT_ID_SUPPORT, bit<&Drives::bFlags2, 6>, never},
};

}  // namespace

void publishPhysicalDriveInfo(const ControllerReplies& replies) {
  // These go out before the check of the page, so they get a value even when the controller has
  // feature pages but not this one.
  publish(replies, newer);
  // A page code of 0 marks a page that wasn't given, and its zero bits would read as a lack of
  // support. Controllers without feature pages pass, since the identify reply answers for them.
  const bool is_told = !replies.senseFeatureSupported || replies.page<Drives>().PageHeader.bPageCode != 0;
  if (!is_told) return;
  publish(replies, drives);
  // Only the maker's own controllers know the maker's own drives.
  replies.controller.PublishFlag(
      names::ATTR_NAME_DRIVE_AND_CARRIER_AUTHENTICATION_SUPPORT,
      replies.supports(bit<&Drives::bFlags3, 0>, bit<&Identify::dwEvenMoreControllerFlags, 14>) &&
          replies.controller.hasAttributeAndIs(names::ATTR_NAME_CONTROLLER_OEM_ID,
                                               names::ATTR_VALUE_CONTROLLER_OEM_ID_QNV));
}

}  // namespace Operations
