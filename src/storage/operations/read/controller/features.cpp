// What a RAID controller can do: mostly flags of its feature pages.
#include <cstdlib>

#include "storage/core/capability_mask.hpp"
#include "storage/operations/operation.hpp"
#include "storage/operations/read/controller/publishers.hpp"
#include "storage/schema/controller_quirks.hpp"

namespace Operations {

using Core::bit;

namespace {

void publishCacheInfo(const ControllerReplies& replies) {
  using Page = payload::SENSE_FEATURE_PAGE_1_CACHE_SUB_PAGE_1;
  using OverridePage = payload::SENSE_FEATURE_PAGE_1_CACHE_SUB_PAGE_3;
  Schema::ArrayController& controller = replies.controller;
  const bool split = replies.supports(bit<&Page::bFlags, 1>, bit<&Identify::dwEvenMoreControllerFlags, 13>);
  const bool error = replies.supports(bit<&Page::bFlags, 0>, bit<&Identify::dwEvenMoreControllerFlags, 26>);
  if (split && error) controller.PublishFlag(names::ATTR_NAME_SPLITCACHE_READ_ALLOCATION_ERROR, true);
  if (controller.support.isKestroArrayMode) controller.PublishFlag(names::ATTR_NAME_HAS_SPLITCACHE, split);
  controller.PublishFlag(names::ATTR_NAME_BACKUP_POWER_AND_GREEN_BACKUP_STATUS_SUPPORTED,
                         replies.supports(bit<&Page::bFlags, 4>, never));
  controller.PublishFlag(names::ATTR_NAME_CACHE_READ_WRITE_OVERRIDE_SUPPORTED,
                         replies.supports(bit<&OverridePage::bFlags, 0>, never));
}

void publishSoftwareRAIDInfo(const ControllerReplies& replies) {
  using Page = payload::SENSE_FEATURE_PAGE_A_SOFTWARE_RAID_SUB_PAGE_1;
  replies.controller.PublishFlag(
      names::ATTR_NAME_IS_SOFTWARE_RAID,
      replies.supports(bit<&Page::bFlags1, 0>, bit<&Identify::dwYetMoreControllerFlags, 26>));
}

void publishControllerBackupInfo(const ControllerReplies& replies) {
  using Page = payload::SENSE_FEATURE_PAGE_3_BACKUP_SUB_PAGE_1;
  replies.controller.PublishFlag(names::ATTR_NAME_FIRMWARE_SUPPORTS_NOBATTERY_WRITE_CACHE,
                                 replies.supports(bit<&Page::bFlags, 0>, bit<&Identify::dwYetMoreControllerFlags, 27>));
}

void publishOrthwickInfo(const ControllerReplies& replies) {
  using Page = payload::SENSE_FEATURE_PAGE_B_ORTHWICK_SUB_PAGE_1;
  replies.controller.PublishFlag(names::ATTR_NAME_SMR_VIRTUALIZATION_SUPPORTED,
                                 replies.supports(bit<&Page::bFlags1, 0>, never));
}

void publishControllerIOInfo(const ControllerReplies& replies) {
  using Mask = Interface::StorageMod::GlobalCapabilityMaskClass;
  using Page = payload::SENSE_FEATURE_PAGE_8_IO_SUB_PAGE_1;
  constexpr FeatureFlag<Page> flags[] = {
      {names::ATTR_NAME_FLEXIBLE_LATENCY_SCHEDULER_SUPPORTED, bit<&Page::bFlags, 0>,
       bit<&Identify::dwEvenMoreControllerFlags, 30>},
      {names::ATTR_NAME_IO_BYPASS_SUPPORTED, bit<&Page::bFlags, 1>,
       [](const Identify& i) { return Mask::m_KestroPathSupport && bit<&Identify::dwEvenMoreControllerFlags, 17>(i); }},
      {names::ATTR_NAME_IO_ACCEL_ADVANCED_WRITES_SUPPORTED, bit<&Page::bFlags, 3>, never},
  };
  if (replies.controller.support.isKestroArrayMode) publish(replies, flags);
}

void publishControllerMiscInfo(const ControllerReplies& replies) {
  using Page = payload::SENSE_FEATURE_PAGE_C_MISC_SUB_PAGE_1;
  constexpr FeatureFlag<Page> flags[] = {
      {names::ATTR_NAME_SIGNED_FIRMWARE_REQUIRED, bit<&Page::bFlags2, 5>},
      {names::ATTR_NAME_DIAGNOSTIC_MODE_ENABLED, bit<&Page::bFlags1, 0>, bit<&Identify::bControllerFlags, 1>},
      {names::ATTR_NAME_DCACHE_ERROR_HANDLING_SUPPORTED, bit<&Page::bFlags2, 6>,
       bit<&Identify::dwExtraControllerFlags, 20>},
      {names::ATTR_NAME_ICACHE_ERROR_HANDLING_SUPPORTED, bit<&Page::bFlags2, 7>,
       bit<&Identify::dwExtraControllerFlags, 21>},
      {names::ATTR_NAME_CLEAR_NVRAM_SUPPORTED, bit<&Page::bFlags3, 0>, never},
      {names::ATTR_NAME_FAMILY_ID_SUPPORTED, bit<&Page::bFlags3, 1>, never},
      {names::ATTR_NAME_MISSING_DRIVE_COUNT_SUPPORTED, bit<&Page::bFlags3, 2>, never},
      {names::ATTR_NAME_DEBUG_TOKEN_SUPPORTED, bit<&Page::bFlags3, 7>, never},
      {names::ATTR_NAME_FLASH_CONTROLLER_ONCE, bit<&Page::bFlags3, 6>, never},
      {names::ATTR_NAME_PERSISTENT_EVENT_LOG_SUPPORTED, bit<&Page::bFlags4, 0>, never},
  };
  constexpr FeatureFlag<Page> raid_flags[] = {
      {names::ATTR_NAME_VOD_SUPPORTED, bit<&Page::bFlags2, 0>, bit<&Identify::pbFeaturesSupported, 2>},
      {names::ATTR_NAME_VOD_ENABLED, bit<&Page::bFlags2, 0>, bit<&Identify::pbFeaturesSupported, 3>},
      {names::ATTR_NAME_ACE_SUPPORTED, bit<&Page::bFlags2, 1>, bit<&Identify::pbFeaturesSupported, 4>},
      {names::ATTR_NAME_ACE_ENABLED, bit<&Page::bFlags2, 1>, bit<&Identify::pbFeaturesSupported, 5>},
      {names::ATTR_NAME_MOVE_LUN_SUPPORTED, bit<&Page::bFlags2, 3>, bit<&Identify::pbFeaturesSupported, 34>},
      {names::ATTR_NAME_LUN_PROFILING_SUPPORTED, bit<&Page::bFlags2, 4>, bit<&Identify::pbFeaturesSupported, 36>},
      {names::ATTR_NAME_FIRMWARE_SUPPORTS_INCONSISTENCY_EVENT_NOTIFICATION_CONTROL, bit<&Page::bFlags1, 4>,
       bit<&Identify::dwEvenMoreControllerFlags, 4>},
  };
  publish(replies, flags);
  if (!replies.controller.support.isKestroArrayMode) return;
  publish(replies, raid_flags);
  if (replies.senseFeatureSupported || !hasQuirk(replies.controller, Schema::ControllerQuirk::untold_vod)) return;
  replies.controller.PublishFlag(names::ATTR_NAME_VOD_SUPPORTED, true);
  replies.controller.PublishFlag(names::ATTR_NAME_VOD_ENABLED, true);
}

void publishControllerParamsInfo(const ControllerReplies& replies) {
  using Page = payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_5_CONTROLLER_PARAMETERS;
  constexpr FeatureFlag<Page> flags[] = {
      {names::ATTR_NAME_CONNECTOR_MODE_RUNTIME_CHANGE_SUPPORTED, bit<&Page::bFlags1, 0>, never},
      {names::ATTR_NAME_NOTIFY_DRIVER_ON_EVENT_SUPPORTED, bit<&Page::bFlags1, 1>, never},
      {names::ATTR_NAME_PCIE_RELAXED_ORDERING_SUPPORTED, bit<&Page::bFlags1, 2>, never},
      {names::ATTR_NAME_EXPANDER_MINIMUM_SPINUP_TIME_SUPPORTED, bit<&Page::bFlags1, 3>, never},
  };
  publish(replies, flags);
}

void publishNVMEInfo(const ControllerReplies& replies) {
  const auto page = replies.page<payload::SENSE_FEATURE_PAGE_D_NVME_SUB_PAGE_1>();
  const bool supported = page.bNVMeFlags & 1, configurable = page.bNVMeFlags & 2;
  replies.controller.PublishFlag(names::ATTR_NAME_CONTROLLER_SUPPORTS_NVME, supported);
  if (!supported) return;
  replies.controller.PublishFlag(names::ATTR_NAME_CONTROLLER_SUPPORTS_NVME_CONFIGURATION, configurable);
  if (configurable) replies.controller.Publish(names::ATTR_NAME_NVME_MAX_STRIPSIZE_KB, page.wMaxNVMeStripSize);
}

void publishBackplaneDiscoveryProtocolInfo(const ControllerReplies& replies) {
  using Page = payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_7_BP_DISCOVERY_PROTOCOL;
  constexpr Core::Rule<Page> rules[] = {
      {names::ATTR_NAME_REBOOT_REQUIRED_FOR_BACKPLANE_DISCOVERY_PROTOCOL, [](const Page&) { return false; }},
      {names::ATTR_NAME_CONTROLLER_SUPPORTS_BP_DISCOVERY_PROTOCOL_CMD_GET_CURRENT,
       Core::as_flag<&Page::bSupportedSubCommands, 0>},
      {names::ATTR_NAME_CONTROLLER_SUPPORTS_BP_DISCOVERY_PROTOCOL_CMD_GET_NEXT_REBOOT,
       Core::as_flag<&Page::bSupportedSubCommands, 1>},
      {names::ATTR_NAME_CONTROLLER_SUPPORTS_BP_DISCOVERY_PROTOCOL_CMD_SET_NEXT_REBOOT,
       Core::as_flag<&Page::bSupportedSubCommands, 2>},
      {names::ATTR_NAME_CONTROLLER_SUPPORTS_BP_DISCOVERY_PROTOCOL_CMD_GET_DEFAULTS,
       Core::as_flag<&Page::bSupportedSubCommands, 3>},
  };
  const auto page = replies.page<Page>();
  const bool supported = page.PageHeader.bPageCode != 0;
  replies.controller.PublishFlag(names::ATTR_NAME_CONTROLLER_SUPPORTS_BP_DISCOVERY_PROTOCOL_CONFIG, supported);
  if (supported) Core::publish(replies.controller, page, rules);
}

void publishCommandInfo(const ControllerReplies& replies) {
  using Page = payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_2_PERFORM_DEVICE_MGMT;
  const auto page = replies.page<Page>();
  bool supported = bit<&Page::dwDetailBitsSupported, 0>(page);
  if (!replies.senseFeatureSupported) {
    const std::string& family = replies.controller.getValueFor(names::ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY);
    const std::string& version = replies.controller.getValueFor(names::ATTR_NAME_FIRMWARE_VERSION);
    supported = replies.controller.isKelmarController() ||
                (family.find(names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_OKRALUN) != family.npos &&
                 std::strtof(version.c_str(), nullptr) >= 4.5f);
  }
  replies.controller.PublishFlag(names::ATTR_NAME_REQUERY_COMMAND_SUPPORTED, supported);
}

void publishIdentifyControllerSupportInfo(const ControllerReplies& replies) {
  using Page = payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_4_ID_CONTROLLER;
  const auto page = replies.page<Page>();
  constexpr Core::Rule<Page> rules[] = {
      {names::ATTR_NAME_CONTROLLER_SUPPORTS_REBOOT_REASONS, Core::as_flag<&Page::bFlags1, 1>},
      {names::ATTR_NAME_CONTROLLER_SUPPORTS_MARKETING_REV_MINOR_FIELD, Core::as_flag<&Page::bFlags1, 2>},
  };
  Core::publish(replies.controller, page, rules);
}

void publishManufacturingDataInfo(const ControllerReplies& replies) {
  using Page = payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_8_MANUFACTURING_DATA;
  const auto page = replies.page<Page>();
  replies.controller.Publish(names::ATTR_NAME_CONTROLLER_MANUFACTURING_DATA_FORMAT,
                             page.bOEMID == 1 ? names::ATTR_VALUE_CONTROLLER_MANUFACTURING_DATA_FORMAT_OEM1
                                              : names::ATTR_VALUE_CONTROLLER_MANUFACTURING_DATA_FORMAT_DEFAULT);
}

}  // namespace

/// What it can do to logical drives that hold data.
void publishExpansionAbility(const ControllerReplies& replies) {
  using Ability = payload::SENSE_EXPANSION_ABILITY;
  using Page = payload::SENSE_FEATURE_PAGE_4_BACKGROUND_SUB_PAGE_1;
  constexpr Core::Rule<Ability> rules[] = {
      {names::ATTR_NAME_SENSE_SUPPORT_VOLUME_EXPANSION, Core::as_flag<&Ability::dwSupportFlags, 0>},
      {names::ATTR_NAME_SENSE_SUPPORT_STRIPE_MIGRATION, Core::as_flag<&Ability::dwSupportFlags, 1>},
      {names::ATTR_NAME_SENSE_SUPPORT_RAID_MIGRATION, Core::as_flag<&Ability::dwSupportFlags, 2>},
      {names::ATTR_NAME_SENSE_SUPPORT_VOLUME_EXTENSION, Core::as_flag<&Ability::dwSupportFlags, 3>},
  };
  if (!replies.supports(bit<&Page::bFlags1, 0>, bit<&Identify::dwYetMoreControllerFlags, 22>)) return;
  const auto reply = ask<SenseExpansionAbilityTrait>(replies.controller);
  if (!reply) return;
  const Ability& ability = *reply;
  replies.controller.support.powerlessTransform = bit<&Ability::dwSupportFlags, 5>(ability);
  replies.controller.support.transformationMemorySize = ability.dwExpansionMemorySize;
  Core::publish(replies.controller, ability, rules);
}

/// In the order in which one can build on another.
void publishControllerFeatureInfo(const ControllerReplies& replies) {
  publishCacheInfo(replies);
  publishLUCacheSupport(replies);
  publishSoftwareRAIDInfo(replies);
  publishRAIDSupport(replies);
  publishControllerBackupInfo(replies);
  publishControllerIOInfo(replies);
  publishPhysicalDriveInfo(replies);
  publishPowerMode(replies);
  publishOrthwickInfo(replies);
  publishBackgroundInfo(replies);
  publishControllerMiscInfo(replies);
  publishConnectivityInfo(replies);
  publishCommandInfo(replies);
  publishOOBSupport(replies);
  publishIdentifyControllerSupportInfo(replies);
  publishControllerParamsInfo(replies);
  publishOFAStatusInfo(replies);
  publishNVMEInfo(replies);
  publishBackplaneDiscoveryProtocolInfo(replies);
  publishManufacturingDataInfo(replies);
  publishManagedSEDInfo(replies);
}

}  // namespace Operations
