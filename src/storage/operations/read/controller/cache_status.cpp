// Whether the cache of a RAID controller works, why not, and how many of its batteries are charged or have failed. How
// warm they are belongs to subsystem.cpp.
#include <algorithm>
#include <bit>

#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

namespace {

using Core::as_flag;
using Core::as_number;
using Core::bit;
using Cache = payload::CACHE_CONFIG_STATUS;
using Subsystem = payload::SUBSYSTEM_PARAMETERS;

/// Why a controller doesn't use its cache: its own reason, and the state that the cache is in then.
struct DisableReason {
  // Compared with `wCacheDisableCode`. `code` is published as the reason itself, and `state` goes
  // behind "DISABLED_" to form the state of the cache.
  std::uint16_t number;
  std::string_view code, state;
};
// Names for the codes that are also tested outside the table, in `publish_state` and
// `are_batteries_charged`.
enum : std::uint16_t { wrong_board = 0, low_batteries = 1, low_charge = 12, unreadable = 17, unwritable = 18 };
// The numbers have gaps at 11, 15 and 16, so the table must be searched and can't be indexed.
constexpr DisableReason disable_reasons[] = {
    {wrong_board, "WRONG_BOARD", "WRONG_BOARD"},
    {low_batteries, "LOW_BATTERIES", "LOW_BATTERIES"},
    {2, "BY_COMMAND_0XC2", "REQUIRES_REBOOT"},
    {3, "LOW_RESOURCES", "LOW_RESOURCES"},
    {4, "ACCEL_BOARD_NOT_ATTACHED", "ACCEL_BOARD_NOT_ATTACHED"},
    {5, "EXPAND_IN_PROGRESS", "EXPAND_IN_PROGRESS"},
    {6, "GB_FW_VERSION_MISMATCH", "SNAPSHOT_IN_PROGRESS"},
    {7, "NO_RESPONSE_REQUIRES_REBOOT", "LOW_BATTERIES_ON_REDUNDANT_CONTROLLER"},
    {8, "CACHE_SIZE_MISMATCH_REDUNDANT_ENV", "CACHE_SIZE_MISMATCH"},
    {9, "CACHE_FAILURE_OTHER_CONTROLLER_ERROR", "RUN_PLQ"},
    {10, "QRV_ENABLER_MISSING", "QRV_ENABLER_MISSING"},
    {low_charge, "VESTRIMO_CAPACITOR_CHARGE_IS_LOW", "VESTRIMO_CAPACITOR_CHARGE_IS_LOW"},
    {13, "VESTRIMO_FLASH_MEMORY_ERASING", "VESTRIMO_FLASH_MEMORY_ERASING"},
    {14, "FAILURE_CLEARED_REQUIRES_REBOOT", "RUN_PLQ"},
    {unreadable, "UNRECOVERABLE_ECC_READ_ERRORS", "READ_ERROR"},
    {unwritable, "DATA_NOT_WRITTEN_TO_CACHE", "WRITE_ERROR"},
    {19, "SET_CONFIG_ISSUED", "RUN_PLQ"},
    {20, "EXCESSIVE_ECC_ERRORS", "EXCESSIVE_ECC_ERRORS"},
    {21, "EXCESSIVE_ECC_ERRORS_AT_POST", "EXCESSIVE_ECC_ERRORS_AT_POST"},
    {22, "BATTERY_HOT_REMOVED", "BATTERY_WAS_HOT_REMOVED"},
    {23, "NOT_ENOUGH_BATTERIES", "NOT_ENOUGH_BATTERIES"},
    {24, "INCOMPATIBLE_CACHE_MODULE_FW", "MODULE_NOT_SUPPORTED_BY_FIRMWARE"},
    {25, "WRONG_BACKUP_SOURCE", "UNSUPPORTED_BATTERIES"},
    {26, "VESTRIMO_CAPACITOR_NOT_ATTACHED", "VESTRIMO_CAPACITOR_NOT_ATTACHED"},
    {27, "VESTRIMO_BACKUP_OPERATION_FAILED", "VESTRIMO_BACKUP_OPERATION_FAILED"},
    {28, "VESTRIMO_RESTORE_OPERATION_FAILED", "VESTRIMO_RESTORE_OPERATION_FAILED"},
    {29, "VESTRIMO_HARDWARE_FAILURE", "VESTRIMO_HARDWARE_FAILURE"},
    {30, "VESTRIMO_CAPACITOR_CHARGE_FAILED", "VESTRIMO_CAPACITOR_CHARGE_FAILED"},
    {31, "INCOMPATIBLE_CACHE_MODULE", "INCOMPATIBLE_CACHE_MODULE"},
    {32, "CHARGER_FAILED", "CHARGER_FAILED"},
    {33, "CABLE_TO_BACKUP_SOURCE_ERROR", "CABLE_ERROR"},
};
// Stands in for each number that the table lacks. Its own number isn't read by anyone who gets it.
constexpr DisableReason unknown_reason = {0xFFFF, "UNKNOWN_OR_DEPRECATED", "RUN_PLQ"};

// The reference points to a constant with static lifetime, so callers may keep it.
const DisableReason& disable_reason(std::uint16_t number) {
  const auto known = std::ranges::find(disable_reasons, number, &DisableReason::number);
  return known != std::end(disable_reasons) ? *known : unknown_reason;
}

constexpr auto can_wait = bit<&Cache::bCacheSupportFlags, 2>;
constexpr auto is_overridden = bit<&Cache::dwStatus, 31>;
constexpr std::uint32_t kib_per_mib = 1024;

// The mask 6 covers bits 1 and 2. `publish_state` looks at bit 2 again to tell the kinds apart: a
// status of 2 is disabled for a time, 4 or 6 for good.
bool is_disabled(const Cache& cache) { return (cache.dwStatus & 6) != 0; }

// The flag for detached flash memory has its own bit as the condition, so it is published as true
// or not at all. The others are published with either value.
constexpr Core::Rule<Cache> rules[] = {
    {names::ATTR_NAME_FLASH_MEMORY_DETACHED, as_flag<&Cache::dwStatus, 17>, bit<&Cache::dwStatus, 17>},
    {names::ATTR_NAME_FIRMWARE_CAN_WAIT_FOR_CACHE_ROOM, as_flag<&Cache::bCacheSupportFlags, 2>},
    {names::ATTR_NAME_FIRMWARE_ALLOWS_RECOVER_CACHE_MODULE, as_flag<&Cache::bCacheSupportFlags, 5>},
    {names::ATTR_NAME_CACHE_READ_WRITE_OVERRIDDEN, as_flag<&Cache::dwStatus, 31>},
};
// Applied by `publish_state` to a usable cache only, since these attributes say how it is set.
constexpr Core::Rule<Cache> usable_rules[] = {
    {names::ATTR_NAME_CACHE_DISABLED, [](const Cache& c) { return is_disabled(c); }},
    {names::ATTR_NAME_NO_BATTERY_WRITE_CACHE, Core::as_switch<&Cache::bCacheConfigurationFlags, 1>},
};
// These depend on conditions that can change between reads, so `publishAcceleratorInfo` clears
// them before it publishes. An override of 512 MiB becomes 524288 KiB; even the largest 16-bit
// value times 1024 fits into 32 bits.
constexpr Core::Rule<Cache> setting_rules[] = {
    {names::ATTR_NAME_WAIT_FOR_CACHE_ROOM, as_flag<&Cache::bCacheConfigurationFlags, 2>, can_wait},
    {names::ATTR_NAME_CACHE_READ_OVERRIDDEN_KIB,
     [](const Cache& c) { return c.wOverriddenPostedReadMemoryMiB * kib_per_mib; }, is_overridden},
    {names::ATTR_NAME_CACHE_WRITE_OVERRIDDEN_KIB,
     [](const Cache& c) { return c.wOverriddenPostedWriteMemoryMiB * kib_per_mib; }, is_overridden},
};
// The structure tells its own length, and a controller may send a shorter one. A field that starts
// at or beyond the end is left out rather than published as 0.
constexpr Core::Rule<Subsystem> module_rules[] = {
    {names::ATTR_NAME_CACHE_MODULE_MEMORY_DATA_WIDTH, as_number<&Subsystem::wCacheModuleDataWidth>,
     [](const Subsystem& s) { return s.dwTotalStructureLength > offsetof(Subsystem, wCacheModuleDataWidth); }},
    {names::ATTR_NAME_CACHE_MODULE_MEMORY_TRANSFER_RATE, as_number<&Subsystem::wCacheModuleXferRate>,
     [](const Subsystem& s) { return s.dwTotalStructureLength > offsetof(Subsystem, wCacheModuleXferRate); }},
};

bool areCacheOperationsSupported(const ControllerReplies& replies, const Cache& cache) {
  using Page = payload::SENSE_FEATURE_PAGE_1_CACHE_SUB_PAGE_1;
  // The best source that is there decides: the feature page, then Identify if it is long enough,
  // then the mere presence of a board. The Identify bit is negated because it is set when
  // operations are not supported.
  if (replies.senseFeatureSupported) return bit<&Page::bFlags, 2>(replies.page<Page>());
  if (replies.knows(offsetof(Identify, dwExtraControllerFlags)))
    return !bit<&Identify::dwExtraControllerFlags, 7>(replies.identify);
  return cache.bBoardPresent != 0;
}

/// The last condition that holds decides on the state.
void publish_state(const ControllerReplies& replies, const Cache& cache, bool usable) {
  Schema::ArrayController& controller = replies.controller;
  const bool configured = bit<&Cache::dwStatus, 0>(cache), disabled = is_disabled(cache);
  const bool incompatible = bit<&Cache::dwStatus, 19>(cache);
  // Dirty data matters only where there are arrays with logical drives that it could belong to.
  const bool dirty = bit<&Cache::bDetailedVestrimoHardwareStatus, 16>(cache) && controller.support.isKestroArrayMode &&
                     replies.logicalDriveCount() != 0;
  const std::uint16_t code = cache.wCacheDisableCode;
  const DisableReason& reason = disable_reason(code);

  controller.Clear(names::ATTR_NAME_CACHE_STATUS);
  controller.Clear(names::ATTR_NAME_CACHE_STATE);
  if (usable) {
    Core::publish(controller, cache, usable_rules);
    // Cleared first, so that a cache that works again doesn't keep the reason for which it was
    // off.
    controller.Clear(names::ATTR_NAME_CACHE_STATE_DISABLE_CODE);
    if (disabled) controller.PublishChoice(names::ATTR_NAME_CACHE_STATE_DISABLE_CODE, reason.code);
    // The first match wins. A configured cache is OK even with a disable bit set, and bit 2 has to
    // be asked before `disabled`, which includes it.
    controller.PublishChoice(names::ATTR_NAME_CACHE_STATUS, configured                        ? "OK"
                                                            : bit<&Cache::dwStatus, 2>(cache) ? "PERMANENTLY_DISABLED"
                                                            : disabled                        ? "TEMPORARILY_DISABLED"
                                                                                              : "NOT_CONFIGURED");
  }

  std::string state;
  // Code 1 gives "DISABLED_LOW_BATTERIES" here. The findings below may replace this text, but not
  // the change to the controller's status.
  if (usable && disabled && !configured) {
    state = "DISABLED_" + std::string(reason.state);
    // A wrong board counts as a cache problem only without dirty data. The other two codes count
    // in either case.
    if ((code == wrong_board && !dirty) || code == unreadable || code == unwritable)
      controller.SetControllerStatusNotOk(names::ATTR_VALUE_CONTROLLER_STATE_CACHE_PROBLEM);
  }
  // Leaves out the bits of `dwStatus` that have a meaning of their own in this file: 0 to 4, 16,
  // 17, 19 and 31. None of these may raise the general error by itself.
  constexpr std::uint32_t errors = 0x7FF4EFE0;
  const std::pair<bool, std::string_view> findings[] = {
      {bit<&Cache::dwStatus, 3>(cache), "VALID_DATA_FOUND_IN_CACHE"},
      {bit<&Cache::dwStatus, 4>(cache), "ERROR_POSSIBLE_DATA_LOSS_FROM_LOW_BATT"},
      {(cache.dwStatus & errors) != 0, "ERROR_DETECTED_RUN_PLQ"},
      {incompatible, "DISABLED_INCOMPATIBLE_CACHE_MODULE"},
      {dirty, "DISABLED_DIRTY_QUORTEL_CACHE"},
      {bit<&Identify::dwEvenMoreControllerFlags, 27>(replies.known), "DEGRADED_MODULE_RUNNING_AT_FAILSAFE_SPEED"},
  };
  // There is no break, so later entries replace earlier ones and the table is in order of rising
  // weight. With bits 4 and 19 both set, the possible data loss gives way to
  // DISABLED_INCOMPATIBLE_CACHE_MODULE.
  for (const auto& [found, meaning] : findings)
    if (found) state = meaning;
  controller.PublishChoice(names::ATTR_NAME_CACHE_STATE, state);
  // Tests the flag and not the text, so the controller's status changes even if a later finding
  // has replaced the state.
  if (incompatible)
    controller.SetControllerStatusNotOk(names::ATTR_VALUE_CONTROLLER_STATE_INCOMPATIBLE_CACHE_MODULE_ATTACHED);
}

/// The words have a bit for each battery.
bool are_batteries_charged(const Cache& cache) {
  // For a disabled cache the bits of the batteries aren't looked at. They count as charged unless
  // a low charge is the reason it is disabled.
  if (is_disabled(cache)) return cache.wCacheDisableCode != low_batteries && cache.wCacheDisableCode != low_charge;
  // A structure too short for the word of installed batteries still has their number, which serves
  // instead.
  const int installed = cache.dwFixedStructureLength > offsetof(Cache, wInstalledBatteries)
                            ? std::popcount(cache.wInstalledBatteries.value())
                            : cache.wBatteryCount.value();
  // Compares how many bits are set, not which. Installed 0x3 and charged 0x1 make 1 against 2, so
  // the batteries aren't fully charged.
  return std::popcount(cache.wBatteryStatus.value()) >= installed;
}

void publish_batteries(const ControllerReplies& replies, const Cache& cache) {
  Schema::ArrayController& controller = replies.controller;
  // All four are cleared because the returns below leave some or all of them unpublished.
  for (const std::string_view name : {names::ATTR_NAME_BATTERY_PACK_COUNT, names::ATTR_NAME_BATTERY_GOOD_COUNT,
                                      names::ATTR_NAME_BATTERY_STATUS, names::ATTR_NAME_BATTERY_FAILED_LIST})
    controller.Clear(name);
  if (cache.wBatteryCount == 0) return;
  controller.Publish(names::ATTR_NAME_BATTERY_PACK_COUNT, cache.wBatteryCount);
  if (replies.isOfFamily(newFamilies))
    controller.Publish(names::ATTR_NAME_BATTERY_GOOD_COUNT, cache.wBatteryStatus);  // the bits, not their count
  std::vector<std::uint8_t> failed;
  // The shift binds more tightly than the `&`, so this tests one bit per battery, counted from 0:
  // 0x0005 puts 0 and 2 on the list.
  for (std::uint8_t battery = 0; battery < 16; ++battery)
    if (cache.wFailedBatteries >> battery & 1) failed.push_back(battery);
  if (!failed.empty()) controller.Receive(names::ATTR_NAME_BATTERY_FAILED_LIST, failed);
  // Without a board there is no battery status, and so `transformation_memory` later finds 0 for a
  // controller that has batteries.
  if (cache.bBoardPresent == 0) return;
  // One failed battery outweighs the charge of the others.
  controller.PublishChoice(names::ATTR_NAME_BATTERY_STATUS, !failed.empty()                ? "FAILED"
                                                            : are_batteries_charged(cache) ? "OK"
                                                                                           : "NOT_FULLY_CHARGED");
}

}  // namespace

// The order of the calls matters. The flag for cache operations and the battery status are written
// to the controller here and read back by `publishCacheSizeInfo`, so that has to stay at the end.
void publishAcceleratorInfo(const ControllerReplies& replies, const Cache& cache, const Subsystem& subsystem) {
  Schema::ArrayController& controller = replies.controller;
  const bool board = cache.bBoardPresent != 0, supported = areCacheOperationsSupported(replies, cache);
  controller.PublishFlag(names::ATTR_NAME_CACHE_OPERATIONS_SUPPORTED, supported);
  controller.PublishFlag(names::ATTR_NAME_CACHE_BOARD_PRESENT, board);
  // Even without a board the cache is usable if the controller is known not to be software RAID;
  // the attribute has to be there and false.
  const bool usable = supported && (board || controller.hasAttributeAndIsFalse(names::ATTR_NAME_IS_SOFTWARE_RAID));
  if (bit<&Identify::pbFeaturesSupported, 25>(replies.identify) &&
      bit<&Identify::pbFeaturesSupported, 26>(replies.identify))
    controller.Publish(names::ATTR_NAME_CACHE_AUTO_REVISION, cache.bCacheAutoRev);
  const bool takes_module = bit<&Identify::dwYetMoreControllerFlags, 31>(replies.identify);
  controller.PublishFlag(names::ATTR_NAME_VESTRIMO_SUPPORTED, takes_module);
  // Whether a module is installed is published only for controllers that can take one, so a
  // missing attribute isn't the same as false.
  if (takes_module) controller.PublishFlag(names::ATTR_NAME_VESTRIMO_INSTALLED, bit<&Cache::dwStatus, 16>(cache));

  publish_state(replies, cache, usable);
  Core::publish(controller, cache, rules);
  Core::clear(controller, setting_rules);
  Core::publish(controller, cache, setting_rules);
  publish_batteries(replies, cache);
  Core::publish(controller, subsystem, module_rules);
  publishCacheSizeInfo(replies, cache, usable);
}

}  // namespace Operations
