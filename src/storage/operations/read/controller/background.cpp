// What a RAID controller can do beside its work for the host: erase drives, rebuild logical drives, set up their
// parity, measure temperatures.
#include "storage/core/capability_mask.hpp"
#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

using Core::as_flag;
using Core::bit;

namespace {

using Mask = Interface::StorageMod::GlobalCapabilityMaskClass;
using Page = payload::SENSE_FEATURE_PAGE_4_BACKGROUND_SUB_PAGE_1;
using Erasure = payload::SENSE_FEATURE_PAGE_4_BACKGROUND_SUB_PAGE_2_ERASE;

// The first bit is looked up in the feature page, the second in the Identify data. A change to one
// source has to be matched in the other, or the same attribute will mean different things on
// different controllers.
constexpr FeatureFlag<Page> sensors[] = {{names::ATTR_NAME_BMIC_SENSOR_SUPPORTED, bit<&Page::bMonitoringFlags, 1>,
                                          bit<&Identify::dwExtraControllerFlags, 17>}};

// Sanitize depends on the global mask as well as on the controller's bit, from either source. The
// lambdas read the mask when they are called, so its value at that moment counts. Plain erase
// doesn't depend on it.
constexpr FeatureFlag<Page> erasure[] = {
    {names::ATTR_NAME_CONTROLLER_SANITIZE_SUPPORTED,
     [](const Page& page) { return Mask::m_SanitizeSupport && bit<&Page::bFlags1, 2>(page); },
     [](const Identify& i) { return Mask::m_SanitizeSupport && bit<&Identify::dwExtraControllerFlags, 11>(i); }},
    {names::ATTR_NAME_DRIVE_ERASE_SUPPORTED, bit<&Page::bFlags1, 7>, bit<&Identify::pbFeaturesSupported, 0>},
};

/// Whether the page goes as far as this member.
template <std::size_t Offset, class Page>
bool reaches(const Page& page) {
  // `wPageLength` leaves out the header, so both are added to get the end of the data. The
  // comparison is strict because offsets start at 0: with a header of 4 bytes and a length of 2,
  // the data ends at 6, so offset 5 is reached and offset 6 isn't. It covers the first byte of a
  // member, which is enough for one-byte flags.
  return sizeof page.PageHeader + page.PageHeader.wPageLength > Offset;
}
// Conditions for the rules below. A page that ends before one of these bytes leaves its attributes
// unpublished, which differs from publishing them as false.
constexpr auto tells_write = reaches<offsetof(Erasure, bWriteEraseSupport), Erasure>,
               tells_sanitize = reaches<offsetof(Erasure, bSanitizeEraseSupport), Erasure>;

/// By what becomes of the drives of a port.
constexpr Core::Rule<Erasure> erasure_by_mode[] = {
    {names::ATTR_NAME_DRIVE_ERASE_ON_RAID, as_flag<&Erasure::bWriteEraseSupport, 0>, tells_write},
    {names::ATTR_NAME_DRIVE_ERASE_ON_HBA, as_flag<&Erasure::bWriteEraseSupport, 1>, tells_write},
    {names::ATTR_NAME_DRIVE_ERASE_ON_MIXED, as_flag<&Erasure::bWriteEraseSupport, 2>, tells_write},
    {names::ATTR_NAME_SANITIZE_ON_RAID, as_flag<&Erasure::bSanitizeEraseSupport, 0>, tells_sanitize},
    {names::ATTR_NAME_SANITIZE_ON_HBA, as_flag<&Erasure::bSanitizeEraseSupport, 1>, tells_sanitize},
    {names::ATTR_NAME_SANITIZE_ON_MIXED, as_flag<&Erasure::bSanitizeEraseSupport, 2>, tells_sanitize},
    {names::ATTR_NAME_SANITIZE_LOCK_FREEZE_SUPPORTED, as_flag<&Erasure::bSanitizeLockSupport, 0>},
    {names::ATTR_NAME_SANITIZE_LOCK_ANTIFREEZE_SUPPORTED, as_flag<&Erasure::bSanitizeLockSupport, 0>},
};

/// Controllers without feature pages erase only drives that they make arrays of.
void publish_erasure_of_old(Schema::ArrayController& controller) {
  controller.PublishFlag(names::ATTR_NAME_DRIVE_ERASE_ON_RAID, true);
  controller.PublishFlag(names::ATTR_NAME_DRIVE_ERASE_ON_HBA, false);
  controller.PublishFlag(names::ATTR_NAME_DRIVE_ERASE_ON_MIXED, false);
}

/// RPI, rapid parity initialization, is the setup of a new logical drive's parity at once.
constexpr auto has_rpi = bit<&Page::bFlags1, 1>;
// The page has one bit for both kinds of rapid parity initialization, so by that source the plain
// and the enhanced attribute agree. Identify has separate bits, 16 and 23, and there they can
// differ.
constexpr FeatureFlag<Page> logical_drives[] = {
    {names::ATTR_NAME_MODIFY_REBUILD_MODE_SUPPORTED, bit<&Page::bFlags1, 3>,
     bit<&Identify::dwExtraControllerFlags, 10>},
    {names::ATTR_NAME_IS_ROLLBACK_SUPPORTED, bit<&Page::bFlags1, 6>, bit<&Identify::dwEvenMoreControllerFlags, 22>},
    {names::ATTR_NAME_RAPID_PARITY_INITIALIZATION_SUPPORTED, has_rpi, bit<&Identify::dwEvenMoreControllerFlags, 16>},
    {names::ATTR_NAME_ENHANCED_RPI_SUPPORTED, has_rpi, bit<&Identify::dwEvenMoreControllerFlags, 23>},
    {names::ATTR_NAME_RAPID_REBUILD_SUPPORTED, bit<&Page::bFlags1, 5>, bit<&Identify::dwEvenMoreControllerFlags, 29>},
};

// A page too short for `bFlags2` doesn't say anything about levels, so the general bit for rapid
// parity initialization answers instead.
bool has_rpi_for_all_levels(const Page& page) {
  return reaches<offsetof(Page, bFlags2)>(page) ? bit<&Page::bFlags2, 0>(page) : has_rpi(page);
}

}  // namespace

// Works from the general to the particular: sensors for each controller, then erasure, then what
// concerns logical drives and needs array mode. The flags come from the feature page or from
// Identify, depending on what the controller offers.
void publishBackgroundInfo(const ControllerReplies& replies) {
  Schema::ArrayController& controller = replies.controller;
  const auto page = replies.page<Erasure>();
  // A page code of 0 is taken to mean that there is no page about modes. Either this page or array
  // mode is enough for the general erase flags below, so a controller without arrays can still
  // have them.
  const bool tells_modes = page.PageHeader.bPageCode != 0, makes_arrays = controller.support.isKestroArrayMode;
  publish(replies, sensors);
  if (tells_modes || makes_arrays) publish(replies, erasure);
  if (tells_modes) Core::publish(controller, page, erasure_by_mode);
  if (!replies.senseFeatureSupported) publish_erasure_of_old(controller);
  // The rest is about logical drives, so a controller outside array mode gets none of these
  // attributes from here.
  if (!makes_arrays) return;

  publish(replies, logical_drives);
  // The Identify bit for logical drive erase is the other way round: support is when it is clear.
  // In a reply too short to hold the field it would look clear, so the field has to be known
  // before the bit may count. With feature pages the question doesn't arise.
  const bool is_known = replies.senseFeatureSupported || replies.knows(offsetof(Identify, dwExtraControllerFlags));
  controller.PublishFlag(
      names::ATTR_NAME_LOGICAL_DRIVE_ERASE_SUPPORTED,
      is_known && replies.supports(bit<&Page::bFlags1, 4>, bit<&Identify::dwExtraControllerFlags, 6, false>));
  // One maker's controllers only.
  controller.PublishFlag(names::ATTR_NAME_ALL_RAID_RPI_SUPPORTED,
                         replies.supports(has_rpi_for_all_levels, bit<&Identify::dwExtraControllerFlags, 18>) &&
                             controller.hasAttributeAndIs(names::ATTR_NAME_CONTROLLER_OEM_ID,
                                                          names::ATTR_VALUE_CONTROLLER_OEM_ID_BRESKOL));
}

}  // namespace Operations
