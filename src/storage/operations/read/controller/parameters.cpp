// How a RAID controller is set up.
#include "storage/common/conversion.hpp"
#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

namespace {

using Core::as_choice;
using Core::as_flag;
using Core::as_number;
using Core::as_switch;
using Core::bit;
using Parameters = payload::CONTROLLER_PARAMETERS;

// For a two-bit field: 0 and 3 both read as NONE.
constexpr Core::Code locks[] = {{0, "NONE"}, {1, "FREEZE"}, {2, "ANTIFREEZE"}, {3, "NONE"}};
// The lock in force is in bits 0 and 1, the pending one in bits 4 and 5. A bSanitizePolicy of 0x21
// is FREEZE now and ANTIFREEZE pending, so the lock counts as changed.
unsigned current_lock(const Parameters& p) { return p.bSanitizePolicy & 3; }
// The shift binds tighter than the mask, so this moves bits 4 and 5 down and then drops what is
// above them.
unsigned pending_lock(const Parameters& p) { return p.bSanitizePolicy >> 4 & 3; }

/// A port mode that the controller changed by itself, or that it can't settle by itself.
unsigned port_mode_change(const Parameters& p) { return p.bConnectorModeFlags & 3; }

// These go out in every mode of the controller. The third member, where there is one, names the
// support attribute that the rule hangs on. Of the port mode values, 1 means changed and 2 means
// conflict; 0 and 3 make both flags false.
constexpr Core::Rule<Parameters> rules[] = {
    {names::ATTR_NAME_POST_PROMPT_TIMEOUT, as_number<&Parameters::bPOSTPromptTimeout>},
    {names::ATTR_NAME_BOOT_VOLUME_PRIMARY,
     [](const Parameters& p) { return Conversion::arrayToString(p.sPrimaryBootLUN); },
     names::ATTR_NAME_BOOT_VOLUME_SUPPORTED},
    {names::ATTR_NAME_BOOT_VOLUME_SECONDARY,
     [](const Parameters& p) { return Conversion::arrayToString(p.sSecondaryBootLUN); },
     names::ATTR_NAME_BOOT_VOLUME_SUPPORTED},
    {names::ATTR_NAME_PORT_MODE_CHANGED_WITHOUT_USER_INPUT,
     [](const Parameters& p) { return port_mode_change(p) == 1; },
     names::ATTR_NAME_CONNECTOR_MODE_RUNTIME_CHANGE_SUPPORTED},
    {names::ATTR_NAME_PORT_MODE_CONFLICT_USER_INPUT_REQUIRED,
     [](const Parameters& p) { return port_mode_change(p) == 2; },
     names::ATTR_NAME_CONNECTOR_MODE_RUNTIME_CHANGE_SUPPORTED},
    {names::ATTR_NAME_EXPANDER_MINIMUM_SCAN_DURATION_SECONDS, as_number<&Parameters::wExpanderSpinupMinDuration>,
     names::ATTR_NAME_EXPANDER_MINIMUM_SPINUP_TIME_SUPPORTED},
    {names::ATTR_NAME_EXPANDER_SCAN_TIMEOUT_SECONDS, as_number<&Parameters::wScanDevicesTimeOutPeriod>,
     names::ATTR_NAME_EXPANDER_MINIMUM_SPINUP_TIME_SUPPORTED},
    {names::ATTR_NAME_SANITIZE_LOCK,
     [](const Parameters& p) { return Core::Choice{Core::meaning_of(current_lock(p), locks)}; },
     names::ATTR_NAME_SANITIZE_LOCK_FREEZE_SUPPORTED},
    {names::ATTR_NAME_PENDING_SANITIZE_LOCK,
     [](const Parameters& p) { return Core::Choice{Core::meaning_of(pending_lock(p), locks)}; },
     names::ATTR_NAME_SANITIZE_LOCK_FREEZE_SUPPORTED},
    {names::ATTR_NAME_SANITIZE_LOCK_CHANGED, [](const Parameters& p) { return current_lock(p) != pending_lock(p); },
     names::ATTR_NAME_SANITIZE_LOCK_FREEZE_SUPPORTED},
    {names::ATTR_NAME_PCIE_RELAXED_ORDERING_CURRENT,
     [](const Parameters& p) { return Core::Choice{p.bPCIeRelaxedOrderingCurrent != 0 ? "ENABLED" : "DISABLED"}; },
     names::ATTR_NAME_PCIE_RELAXED_ORDERING_SUPPORTED},
    {names::ATTR_NAME_PCIE_RELAXED_ORDERING_PENDING,
     [](const Parameters& p) { return Core::Choice{p.bPCIeRelaxedOrderingPending != 0 ? "ENABLED" : "DISABLED"}; },
     names::ATTR_NAME_PCIE_RELAXED_ORDERING_SUPPORTED},
};

// A setting outside 1 to 5, such as 0, is shown as the default below.
constexpr Core::Code latencies[] = {
    {1, "LOW_250"}, {2, "MIDDLE_100"}, {3, "MIDDLE_50"}, {4, "AGGRESSIVE_30"}, {5, "AGGRESSIVE_10"}};
// A named constant because it is passed as a template argument, which a string literal can't be.
constexpr std::string_view default_latency = "DEFAULT";

// Published only in Kestro array mode, and from what the controller reports even when it has no
// logical drive. The configuration byte is shared with policy_rules, which takes bits 2 and 3 of
// it.
constexpr Core::Rule<Parameters> raid_rules[] = {
    {names::ATTR_NAME_RAID1_WRITE_BUFFERING, as_flag<&Parameters::bControllerConfigurationFlags, 6>,
     names::ATTR_NAME_FIRMWARE_SUPPORTS_RAID1_WRITE_BUFFERING},
    {names::ATTR_NAME_SURFACE_ANALYSIS_INCONSISTENCY_EVENT_NOTIFICATION,
     as_flag<&Parameters::bControllerConfigurationFlags, 4>,
     names::ATTR_NAME_FIRMWARE_SUPPORTS_INCONSISTENCY_EVENT_NOTIFICATION_CONTROL},
    {names::ATTR_NAME_FIRMWARE_REQUEST_COALESCING, as_flag<&Parameters::bControllerConfigurationFlags, 7, false>},
    {names::ATTR_NAME_FAIL_DRIVES_WITH_SMART_ERRORS, as_switch<&Parameters::bDriveConfigurationFlags, 6>},
    {names::ATTR_NAME_PREDICTIVE_SPARE_REBUILD, as_switch<&Parameters::bDriveConfigurationFlags, 7>,
     names::ATTR_NAME_PREDICTIVE_SPARE_REBUILD_SUPPORTED},
    {names::ATTR_NAME_RIGHT_PHYS_ENABLED, as_flag<&Parameters::dwMoreNVRAMFlags, 5>,
     names::ATTR_NAME_ENABLE_DISABLE_RIGHT_PHYS_SUPPORTED},
    {names::ATTR_NAME_NOTIFY_DRIVER_ON_EVENT, as_flag<&Parameters::dwMoreNVRAMFlags, 14>,
     names::ATTR_NAME_NOTIFY_DRIVER_ON_EVENT_SUPPORTED},
    {names::ATTR_NAME_FLEXIBLE_LATENCY_SCHEDULER_SETTING,
     as_choice<&Parameters::wElevatorLatencySetting, latencies, default_latency>,
     names::ATTR_NAME_FLEXIBLE_LATENCY_SCHEDULER_SUPPORTED},
    {names::ATTR_NAME_DCACHE_ERROR_HANDLING_VALUE, as_number<&Parameters::bDcacheErrorHandling>,
     names::ATTR_NAME_DCACHE_ERROR_HANDLING_SUPPORTED},
    {names::ATTR_NAME_ICACHE_ERROR_HANDLING_VALUE, as_number<&Parameters::bIcacheErrorHandling>,
     names::ATTR_NAME_ICACHE_ERROR_HANDLING_SUPPORTED},
};

// 0 is LOW, 1 to 117 are MEDIUM and 118 upwards is HIGH.
std::string_view priority(std::uint8_t setting) { return setting == 0 ? "LOW" : setting < 118 ? "MEDIUM" : "HIGH"; }
// The letters stand for their character codes: 68 and 72 give RAPID_MEDIUM, 76 gives
// RAPID_MEDIUM_HIGH. Up to 64 it is RAPID_LOW, and anything else above that, such as 100, is
// RAPID_HIGH.
std::string_view rapid_priority(std::uint8_t setting) {
  constexpr Core::Code priorities[] = {{'D', "RAPID_MEDIUM"}, {'H', "RAPID_MEDIUM"}, {'L', "RAPID_MEDIUM_HIGH"}};
  return setting <= 64 ? "RAPID_LOW" : Core::meaning_of(setting, priorities, "RAPID_HIGH");
}

// The highest value of the 16-bit field. It is shared with idle_settings, so that the depth set
// there finds its text in the table.
constexpr std::uint16_t automatic_depth = 0xFFFF;
constexpr Core::Code queue_depths[] = {{2, "2"},   {4, "4"},   {8, "8"},
                                       {16, "16"}, {32, "32"}, {automatic_depth, "AUTOMATIC"}};

/// What is set for the work on logical drives.
constexpr Core::Rule<Parameters> work_rules[] = {
    {names::ATTR_NAME_REBUILD_PRIORITY, [](const Parameters& p) { return Core::Choice{priority(p.bRebuildPriority)}; }},
    {names::ATTR_NAME_REBUILD_PRIORITY,
     [](const Parameters& p) { return Core::Choice{rapid_priority(p.bRebuildPriority)}; },
     names::ATTR_NAME_RAPID_REBUILD_SUPPORTED},
    {names::ATTR_NAME_ELEVATOR_SORT,
     [](const Parameters& p) { return Core::Choice{p.bElevatorState == 0 ? "ENABLED" : "DISABLED"}; }},
    {names::ATTR_NAME_QUEUE_DEPTH, as_choice<&Parameters::wQueueDepth, queue_depths>, names::ATTR_NAME_VOD_SUPPORTED},
};
// These hang on two conditions: their own support attribute, and support for VOD, which
// publish_raid_parameters tests before it uses the table.
constexpr Core::Rule<Parameters> policy_rules[] = {
    {names::ATTR_NAME_DEGRADED_PERFORMANCE_OPTIMIZATION, as_switch<&Parameters::bControllerConfigurationFlags, 3>,
     names::ATTR_NAME_DEGRADED_PERFORMANCE_OPTIMIZATION_SUPPORTED},
    {names::ATTR_NAME_INCONSISTENCY_REPAIR_POLICY, as_switch<&Parameters::bControllerConfigurationFlags, 2>,
     names::ATTR_NAME_INCONSISTENCY_REPAIR_POLICY_SUPPORTED},
};

/// What holds until there is a logical drive, whatever is set.
Parameters idle_settings() {
  // Shown as MEDIUM by priority and as RAPID_HIGH by rapid_priority.
  constexpr std::uint8_t usual_priority = 100;
  // Zeroes the rest, which has a meaning too: an elevator state of 0 is published as ENABLED, and
  // the policy bits in the configuration flags are off.
  Parameters settings{};
  settings.wQueueDepth = automatic_depth;
  settings.bRebuildPriority = settings.bExpandPriority = usual_priority;
  return settings;
}

// Works with two sets of values: the reported parameters, and settings, which gives way to
// idle_settings while there is no logical drive. Take care which of them a new attribute is read
// from.
void publish_raid_parameters(const ControllerReplies& replies, const Parameters& parameters) {
  using Page = payload::SENSE_FEATURE_PAGE_2_RAID_SUB_PAGE_1;
  Schema::ArrayController& controller = replies.controller;
  // Each flag has two sources, a bit of the feature page and a bit of the identify data.
  constexpr FeatureFlag<Page> support[] = {
      {names::ATTR_NAME_FIRMWARE_SUPPORTS_RAID1_WRITE_BUFFERING, bit<&Page::bFlags, 3>,
       bit<&Identify::dwEvenMoreControllerFlags, 5>},
      {names::ATTR_NAME_PREDICTIVE_SPARE_REBUILD_SUPPORTED, bit<&Page::bFlagsForSpares, 2>,
       bit<&Identify::dwEvenMoreControllerFlags, 15>},
  };
  // Has to come before raid_rules are published, as they name both of these attributes as
  // conditions.
  publish(replies, support);
  controller.PublishFlag(names::ATTR_NAME_FIRMWARE_SUPPORTS_CONFIGURING_RAID1_WRITE_BUFFERING,
                         bit<&Identify::dwEvenMoreControllerFlags, 6>(replies.known));
  Core::publish(controller, parameters, raid_rules);

  const Parameters settings = replies.logicalDriveCount() != 0 ? parameters : idle_settings();
  // The table names the rebuild priority twice. The rapid wording has to stay behind the plain
  // one, so that it has the last word on a controller that supports rapid rebuild.
  Core::publish(controller, settings, work_rules);
  if (controller.hasAttributeAndIsTrue(names::ATTR_NAME_VOD_SUPPORTED))
    Core::publish(controller, settings, policy_rules);
  // The expand priority and the rebuild mode are told only for a transformer; the rest is
  // published by now.
  if (!controller.isATransformer()) return;
  controller.PublishChoice(names::ATTR_NAME_EXPAND_PRIORITY, priority(settings.bExpandPriority));
  // The length is tested first, because a shorter structure ends before this field: a length equal
  // to the offset has no byte of it, and the mode is then AUTOMATIC. Both tests use the reported
  // parameters, since the idle settings have a length of 0 and could never say MANUAL.
  const bool manual = parameters.dwTotalStructureLength > offsetof(Parameters, dwMoreConfigFlags) &&
                      bit<&Parameters::dwMoreConfigFlags, 2>(parameters);
  controller.PublishChoice(names::ATTR_NAME_CURRENT_REBUILD_MODE, manual ? "MANUAL" : "AUTOMATIC");
}

}  // namespace

// The general settings are published for any controller, those for arrays only in Kestro array
// mode.
void publishParameterInfo(const ControllerReplies& replies, const Parameters& parameters,
                          const payload::SUBSYSTEM_PARAMETERS& subsystem) {
  Schema::ArrayController& controller = replies.controller;
  publishPortModeInfo(controller, subsystem);
  Core::publish(controller, parameters, rules);
  publishDriveWriteCache(replies, parameters);
  // Cleared before the array settings are published, never after. Outside Kestro array mode
  // nothing sets them again, and values from an earlier read would otherwise remain.
  for (const std::string_view name :
       {names::ATTR_NAME_SURFACE_ANALYSIS_INCONSISTENCY_EVENT_NOTIFICATION, names::ATTR_NAME_RAID1_WRITE_BUFFERING,
        names::ATTR_NAME_FIRMWARE_REQUEST_COALESCING})
    controller.Clear(name);
  if (controller.support.isKestroArrayMode) publish_raid_parameters(replies, parameters);
}

}  // namespace Operations
