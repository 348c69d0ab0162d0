#include <bitset>

#include "storage/core/publisher.hpp"
#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

namespace {

using Core::as_code;
using Core::as_flag;
using Core::as_number;
using Core::as_text;

constexpr Core::Rule<Identify> raid_rules[] = {
    {names::ATTR_NAME_CONTROLLER_ZMR_MODE,
     [](const Identify& i) {
       return (i.dwYetMoreControllerFlags >> 5 & i.bActiveROMStatus >> 5 & 1) != 0 && i.bDaughterboardType == 0;
     }},
    {names::ATTR_NAME_MAX_SAFE_FULL_STRIPE_SIZE,
     [](const Identify& i) { return std::uint64_t{i.dwMaximumSafeFullStripeSizeMB} * 2048; },
     [](const Identify& i) { return i.dwMaximumSafeFullStripeSizeMB != 0; }},
    {names::ATTR_NAME_MAX_SAFE_FULL_STRIPE_SIZE_KB,
     [](const Identify& i) { return std::uint64_t{i.dwMaximumSafeFullStripeSizeMB} * 1024; },
     [](const Identify& i) { return i.dwMaximumSafeFullStripeSizeMB != 0; }},
    {names::ATTR_NAME_RAID_01_STRIPE_SIZE, as_number<&Identify::wMaximumRAID01StripeSize>},
    {names::ATTR_NAME_RAID_45_STRIPE_SIZE, as_number<&Identify::wMaximumRAID45StripeSize>},
    {names::ATTR_NAME_RAID_6_STRIPE_SIZE, as_number<&Identify::wMaximumRAID6StripeSize>},
    {names::ATTR_NAME_HAS_SWAPPED_CABLE_FLAGS,
     [](const Identify& i) { return (i.bSwappedCableFlags | i.bMoreSwappedCableFlags) != 0; }},
    {names::ATTR_NAME_CONTROLLER_MEMORY_SIZE, [](const Identify& i) { return i.wTotalAvailableMemorySize * 2048u; }},
    {names::ATTR_NAME_CONTROLLER_MEMORY_SIZE_KB, [](const Identify& i) { return i.wTotalAvailableMemorySize * 1024u; }},
    {names::ATTR_NAME_REDUNDANT_PATHS_TO_SOME_DRIVES, as_flag<&Identify::dwYetMoreControllerFlags, 6>},
    {names::ATTR_NAME_REDUNDANT_PATHS_TO_ALL_DRIVES, as_flag<&Identify::dwYetMoreControllerFlags, 8>},
    {names::ATTR_NAME_MINIMUM_MEMORY_RAID, as_flag<&Identify::dwYetMoreControllerFlags, 5>},
    {names::ATTR_NAME_NCQ_SUPPORTED, as_flag<&Identify::dwYetMoreControllerFlags, 9>},
    {names::ATTR_NAME_ALTERNATE_MKA_CACHE_ALGORITHM, as_flag<&Identify::dwYetMoreControllerFlags, 10>},
    {names::ATTR_NAME_ALTERNATE_MKA_SURFACE_DELAY_ALGORITHM, as_flag<&Identify::dwYetMoreControllerFlags, 11>},
    {names::ATTR_NAME_ALTERNATE_MKA_PREFERRED_PATH_ALGORITHM, as_flag<&Identify::dwYetMoreControllerFlags, 12>},
    {names::ATTR_NAME_MULTI_PATH_SUPPORTED, as_flag<&Identify::dwYetMoreControllerFlags, 17>},
    {names::ATTR_NAME_RECOVERY_ROM_SUPPORTED, as_flag<&Identify::bActiveROMStatus, 4, false>},
    {names::ATTR_NAME_RECOVERY_ROM_ACTIVE_IMAGE,
     [](const Identify& i) {
       return i.bActiveROMStatus & 1 ? names::ATTR_VALUE_RECOVERY_ROM_ACTIVE_IMAGE_B
                                     : names::ATTR_VALUE_RECOVERY_ROM_ACTIVE_IMAGE_A;
     },
     [](const Identify& i) { return (i.bActiveROMStatus & 0x10) == 0; }},
    {names::ATTR_NAME_DRIVES_PER_PORT, [](const Identify& i) { return i.bDrivesPerBus == 0 ? 256 : i.bDrivesPerBus; }},
};

constexpr Core::Code checksum_states[] = {{0, names::ATTR_VALUE_NVRAM_CHECKSUM_STATUS_OK},
                                          {1, names::ATTR_VALUE_NVRAM_CHECKSUM_STATUS_NO_BOARD_ID},
                                          {2, names::ATTR_VALUE_NVRAM_CHECKSUM_STATUS_USING_BACKUP},
                                          {3, names::ATTR_VALUE_NVRAM_CHECKSUM_STATUS_FAILED}};
constexpr Core::Rule<Identify> rules[] = {
    {names::ATTR_NAME_BOOT_VOLUME_SUPPORTED, as_flag<&Identify::dwYetMoreControllerFlags, 28>},
    {names::ATTR_NAME_HARDWARE_REVISION,
     [](const Identify& i) {
       const bool letter = i.cMarketingRevision >= 'A' && i.cMarketingRevision <= 'Z';
       return letter ? std::string(1, i.cMarketingRevision) : std::string(names::ATTR_VALUE_HARDWARE_REVISION_UNKNOWN);
     }},
    {names::ATTR_NAME_INACTIVE_FIRMWARE_REVISION, as_text<&Identify::sROMInactiveRev>},
    {names::ATTR_NAME_FIRMWARE_PART_NUMBER, Core::as_trimmed_text<&Identify::sPartNumber>,
     [](const Identify& i) { return i.dwFixedStructureLength > offsetof(Identify, sPartNumber); }},
    {names::ATTR_NAME_NVRAM_CHECKSUM_STATUS,
     [](const Identify& i) { return Core::meaning_of(i.dwEvenMoreControllerFlags & 3, checksum_states); }},
    {names::ATTR_NAME_IS_KIRN_SUPPORTED, as_flag<&Identify::dwEvenMoreControllerFlags, 7>},
    {names::ATTR_NAME_CPLD_REVISION, as_number<&Identify::bCPLDRevision>},
    {names::ATTR_NAME_CPU_REVISION, as_number<&Identify::bCPURev>},
};

}  // namespace

void publishIdentifyInfo(const ControllerReplies& replies) {
  publishEncryptionInfo(replies);
  replies.controller.InitializeSupport(replies.identify, replies.senseFeature, replies.senseFeatureSupported);
  if (replies.controller.support.isKestroArrayMode) Core::publish(replies.controller, replies.identify, raid_rules);
  Core::publish(replies.controller, replies.known, rules);
}

}  // namespace Operations
