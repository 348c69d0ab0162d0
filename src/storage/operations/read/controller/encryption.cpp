// How a RAID controller encrypts, as far as it tells without being asked for more.
#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

namespace {

using Core::as_flag;
using Core::bit;
using Page = payload::SENSE_FEATURE_PAGE_7_ENCRYPTION_SUB_PAGE_1;

// These stand apart from the capabilities because the first row decides whether anything more is
// read. The second has no bit in the identify reply, so without feature pages its attribute is
// left alone.
constexpr FeatureFlag<Page> support[] = {
    {names::ATTR_NAME_ENCRYPTION_SUPPORTED, bit<&Page::bFlags1, 0>, bit<&Identify::pbFeaturesSupported, 64>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_UEFI_KMS_SUPPORTED, bit<&Page::bFlags1, 7>},
};
// The last row can be set from the feature page alone. publishEncryptionQueries goes by it when it
// decides whether to ask for the single features.
constexpr FeatureFlag<Page> capabilities[] = {
    {names::ATTR_NAME_ENCRYPTION_KEYMANAGER_MODE_CONVERSION_SUPPORTED, bit<&Page::bFlags1, 1>,
     bit<&Identify::pbFeaturesSupported, 66>},
    {names::ATTR_NAME_ENCRYPTION_PRENDAL_MIXING_SUPPORTED, bit<&Page::bFlags1, 2>,
     bit<&Identify::pbFeaturesSupported, 67>},
    {names::ATTR_NAME_ENCRYPTION_ACOUSTICS_MIXING_SUPPORTED, bit<&Page::bFlags1, 3>,
     bit<&Identify::pbFeaturesSupported, 68>},
    {names::ATTR_NAME_ENCRYPTION_DYNAMIC_ROLES_SUPPORTED, bit<&Page::bFlags1, 4>,
     bit<&Identify::pbFeaturesSupported, 69>},
    {names::ATTR_NAME_ENCRYPTION_SKIP_CONTROLLER_PASSWORD_SUPPORTED, bit<&Page::bFlags1, 5>,
     bit<&Identify::pbFeaturesSupported, 70>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_BREAKOUT_SUPPORTED, bit<&Page::bFlags1, 6>},
};

// A set bit means failure, the reverse of a plain flag. With dwEncryptionStatus 0x08 the self-test
// is FAILED, while the NVRAM and SRAM checks in bits 4 and 5 are PASSED.
template <unsigned Bit>
void as_test(Core::AttributeSource& target, std::string_view attribute, const Identify& identify) {
  target.PublishChoice(attribute, bit<&Identify::dwEncryptionStatus, Bit>(identify) ? "FAILED" : "PASSED");
}

// The mode is read from two bits, which can also hold 3; that value has no name here.
constexpr Core::Code modes[] = {{0, "BYPASS"}, {1, "ALTERNATING_BYPASS"}, {2, "NO_BYPASS"}};
constexpr Core::Code reset_reasons[] = {
    {0, "NOT_ME"}, {1, "CORRUPT_CSP_NVRAM"}, {2, "SRAM_POWER_LOST"}, {3, "CACHE_MODULE_CHANGED"}, {4, "ZMR_MODE"}};

// All of this comes from the identify reply at hand, without a further question. Several rows,
// such as enabled, standalone mode and recovery parameters, are read back as attributes by
// publishEncryptionQueries.
constexpr Core::Rule<Identify> state[] = {
    {names::ATTR_NAME_HBA_ENCRYPTION_SUPPORTED, [](const Identify&) { return false; }},
    {names::ATTR_NAME_ENCRYPTION_MODE,
     [](const Identify& i) { return Core::Choice{Core::meaning_of(i.dwExtraControllerFlags & 3, modes)}; }},
    {names::ATTR_NAME_ENCRYPTION_ENABLED, as_flag<&Identify::dwEncryptionStatus, 0>},
    {names::ATTR_NAME_ENCRYPTION_STANDALONE_MODE_ENABLED, as_flag<&Identify::dwEncryptionStatus, 2>},
    {names::ATTR_NAME_ENCRYPTION_SELFTEST_STATUS, as_test<3>},
    {names::ATTR_NAME_ENCRYPTION_CSP_NVRAM_STATUS, as_test<4>},
    {names::ATTR_NAME_ENCRYPTION_RTC_SRAM_STATUS, as_test<5>},
    {names::ATTR_NAME_ENCRYPTION_IKEY_REKEY_IN_PROGRESS, as_flag<&Identify::dwEncryptionStatus, 8>},
    {names::ATTR_NAME_ENCRYPTION_LOCAL_KEY_CACHE_ENABLED, as_flag<&Identify::dwEncryptionStatus, 10>},
    {names::ATTR_NAME_ENCRYPTION_CRYPTO_OFFICER_PASSWORD_SET, as_flag<&Identify::dwEncryptionStatus, 11>},
    {names::ATTR_NAME_ENCRYPTION_USER_PASSWORD_SET, as_flag<&Identify::dwEncryptionStatus, 12>},
    {names::ATTR_NAME_ENCRYPTION_FW_LOCKED, as_flag<&Identify::dwEncryptionStatus, 14>},
    {names::ATTR_NAME_ENCRYPTION_RECOVERY_PARAMS_SET, as_flag<&Identify::dwEncryptionStatus, 16>},
    {names::ATTR_NAME_ENCRYPTION_LOCAL_KEK_SET, as_flag<&Identify::dwEncryptionStatus, 17>},
    {names::ATTR_NAME_ENCRYPTION_HAS_LOCKED_VOLUMES_MISSING_BOOT_PASSWORD, as_flag<&Identify::dwEncryptionStatus, 18>},
    {names::ATTR_NAME_ENCRYPTION_MIXED_VOLUMES_ENABLED, as_flag<&Identify::dwEncryptionStatus, 19>},
    {names::ATTR_NAME_ENCRYPTION_REASON_RTF,
     [](const Identify& i) {
       // The shift binds before the mask, so this takes bits 20 to 23. A status of 0x00300000
       // gives 3, CACHE_MODULE_CHANGED; the values 5 to 15 have no row and become UNKNOWN.
       return Core::Choice{Core::meaning_of(i.dwEncryptionStatus >> 20 & 0xF, reset_reasons, "UNKNOWN")};
     }},
    {names::ATTR_NAME_ENCRYPTION_VOLUME_CREATION_ENABLED, as_flag<&Identify::dwEncryptionStatus, 24, false>},
    {names::ATTR_NAME_ENCRYPTION_CONTROLLER_PASSWORD_ENABLED, as_flag<&Identify::dwEncryptionStatus, 25>},
    {names::ATTR_NAME_ENCRYPTION_REMOTE_MODE_KEY_MISMATCH, as_flag<&Identify::dwEncryptionStatus, 26>},
    {names::ATTR_NAME_ENCRYPTION_REMOTE_KEK_SET, as_flag<&Identify::dwEncryptionStatus, 27>},
    {names::ATTR_NAME_ENCRYPTION_SKIP_CONTROLLER_PASSWORD_ENABLED, as_flag<&Identify::dwEncryptionStatus, 28>},
};

}  // namespace

void publishEncryptionInfo(const ControllerReplies& replies) {
  // A controller with feature pages but without this one ends here, and none of its encryption
  // attributes is touched.
  if (replies.senseFeatureSupported && replies.page<Page>().PageHeader.bPageCode == 0) return;
  publish(replies, support);
  // The flag just published is read back, so one test serves both sources, the page and the
  // identify reply.
  if (!replies.controller.hasAttributeAndIsTrue(names::ATTR_NAME_ENCRYPTION_SUPPORTED)) return;
  publish(replies, capabilities);
  // The mode is cleared on its own because not every value of its bits has a name, and a mode from
  // an earlier read must not outlast such a reply.
  replies.controller.Clear(names::ATTR_NAME_ENCRYPTION_MODE);
  Core::publish(replies.controller, replies.identify, state);
  // This has to stay behind the state, whose attributes decide what is asked and what is cleared.
  publishEncryptionQueries(replies);
}

}  // namespace Operations
