// How a RAID controller saves its cache when the power fails: whether there is power for that, and what became of the
// backups.
#include <bit>

#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

namespace {

using Core::as_flag;
using Core::as_number;
using Cache = payload::CACHE_CONFIG_STATUS;

// Codes from 8 up have no entry, and the rule below gives no fallback name for them.
constexpr Core::Code power_states[] = {{0, "UNINITIALIZED"},  {1, "DISCONNECTED"}, {2, "CHARGING"},
                                       {3, "CHARGED"},        {4, "NOT_CHARGED"},  {5, "HOT_REMOVED"},
                                       {6, "CHARGE_TIMEOUT"}, {7, "FAILURE"}};

/// By the bits that stand for them. The lowest that is set counts.
constexpr Core::Code errors[] = {{0, "NOT_RESPONDING"},           {1, "REGION_ERROR"},
                                 {2, "ENABLE_PROTECTION_ERROR"},  {3, "NAND_FLASH_CLEANUP_ERROR"},
                                 {4, "SET_PRESERVATION_ERROR"},   {5, "CHARGE_START_ERROR"},
                                 {6, "CHECK_PRESERVATION_ERROR"}, {7, "NAND_ERASE_ERROR"}};

Core::Choice hardware_error(const Cache& cache) {
  // Zero has to be sorted out first: `countr_zero` would return the width of the type for it,
  // which has no entry in `errors`, and a healthy controller would show UNKNOWN_ERROR.
  if (cache.wBackupHardwareError == 0) return {"NO_ERROR"};
  // The number of trailing zeros is the position of the lowest set bit. For 0x0014 bits 2 and 4
  // are set, the result is 2 and the name ENABLE_PROTECTION_ERROR; bit 4 goes unmentioned. For
  // 0x0100 it is 8, which the table doesn't have, so UNKNOWN_ERROR is shown.
  const auto lowest = static_cast<std::uint32_t>(std::countr_zero(cache.wBackupHardwareError.value()));
  return {Core::meaning_of(lowest, errors, "UNKNOWN_ERROR")};
}

// None of these rules has a condition of its own. The check in `publishGreenBackupInfo` decides on
// them all together.
constexpr Core::Rule<Cache> rules[] = {
    {names::ATTR_NAME_BACKUP_POWER_STATUS, Core::as_choice<&Cache::bBackupPowerStatus, power_states>},
    {names::ATTR_NAME_TOTAL_NUMBER_OF_BACKUPS, as_number<&Cache::wTotalNumberOfBackups>},
    {names::ATTR_NAME_LAST_BACKUP_TIME, as_number<&Cache::dwLastBackupTime>},
    {names::ATTR_NAME_LAST_RESTORE_TIME, as_number<&Cache::dwLastRestoreTime>},
    {names::ATTR_NAME_GREEN_BACKUP_VERSION_MAJOR, as_number<&Cache::bGreenBackupProcessorVersionMajor>},
    {names::ATTR_NAME_GREEN_BACKUP_VERSION_MINOR, as_number<&Cache::bGreenBackupProcessorVersionMinor>},
    {names::ATTR_NAME_BACKUP_HARDWARE_ERROR, [](const Cache& c) { return hardware_error(c); }},
    {names::ATTR_NAME_GREEN_BACKUP_PRESERVATION_ENABLE, as_flag<&Cache::bGreenBackupFlags, 0>},
    {names::ATTR_NAME_GREEN_BACKUP_PRESERVATION_SET, as_flag<&Cache::bGreenBackupFlags, 1>},
};

}  // namespace

// The attribute for support has to be on the controller before this is called. Clearing happens
// either way, so a controller that has lost the support keeps no old values.
void publishGreenBackupInfo(const ControllerReplies& replies, const Cache& cache) {
  Core::clear(replies.controller, rules);
  if (replies.controller.hasAttributeAndIsTrue(names::ATTR_NAME_BACKUP_POWER_AND_GREEN_BACKUP_STATUS_SUPPORTED))
    Core::publish(replies.controller, cache, rules);
}

}  // namespace Operations
