// Why the host has to be rebooted for a RAID controller.
#include <string>
#include <vector>

#include "storage/operations/operation.hpp"
#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

namespace {

/// Whether a management processor reaches the controller in another way after the next reboot.
bool interface_changes(Schema::ArrayController& controller) {
  // Without this support the question isn't sent, and nothing counts as changed.
  if (!controller.hasAttributeAndIsTrue(names::ATTR_NAME_OOB_MESSAGING_INTERFACE_SUPPORTED)) return false;
  const auto told = ask<SenseOOBMessageInterfaceTrait>(controller);  // without an answer all of it is zero
  // One difference between active and pending is enough. A missing answer compares zero with zero
  // and so means no change.
  return told->bActiveInterface != told->bPendingInterface || told->bActiveI2CConfig != told->bPendingI2CConfig ||
         told->bActiveI2CSlaveAddr != told->bPendingI2CSlaveAddr;
}

}  // namespace

void publishRebootStatus(const ControllerReplies& replies) {
  Schema::ArrayController& controller = replies.controller;
  const auto is_true = [&](std::string_view name) { return controller.hasAttributeAndIsTrue(name); };
  const bool tells_reasons = is_true(names::ATTR_NAME_CONTROLLER_SUPPORTS_REBOOT_REASONS);
  // A controller that doesn't support reasons gets 0, which makes every test of a bit below false.
  const std::uint32_t told = tells_reasons ? replies.identify.dwRebootReasons.value() : 0;
  // Counts bits from the lowest: 0x12 has bits 1 and 4 set and gives CPLD_UPDATE and
  // OOB_MESSAGING_CHANGE.
  const auto tells = [&](unsigned number) { return (told >> number & 1) != 0; };

  const std::string& power = controller.getValueFor(names::ATTR_NAME_POWER_MODE_WARNING_REBOOT);
  // Looks for a word anywhere in the value, so one warning can name a cold reboot and a power mode
  // together.
  const auto warns_of = [&](std::string_view word) { return power.find(word) != power.npos; };
  const bool performance = warns_of("PERFORMANCE"), savings = warns_of("POWER_SAVINGS");
  // Tells what kind of reboot is needed, not why, so it has no row among the reasons.
  const bool cold = tells(31) || warns_of("COLD_");

  // Several reasons can hold at once and are listed in this order. The general POWER_MODE gives
  // way to the two that name a mode: bit 2 with a warning of POWER_SAVINGS gives
  // POWER_MODE_SAVINGS alone.
  const std::pair<bool, std::string_view> reasons[] = {
      {tells(0), "FW_UPDATE"},
      {tells(1), "CPLD_UPDATE"},
      {!performance && !savings && (tells(2) || warns_of("NO_REASON")), "POWER_MODE"},
      {tells(3) || is_true(names::ATTR_NAME_REBOOT_REQUIRED_FOR_BACKPLANE_DISCOVERY_PROTOCOL),
       "BACKPLANE_DISCOVERY_PROTOCOL"},
      {tells(4) || interface_changes(controller), "OOB_MESSAGING_CHANGE"},
      {tells(5), "UNLOCKED_SED_WITH_RIS"},
      {savings, "POWER_MODE_SAVINGS"},
      {performance, "POWER_MODE_PERFORMANCE"},
      {tells(6), "PCIE_RELAXED_ORDERING"},
      {is_true(names::ATTR_NAME_SANITIZE_LOCK_CHANGED), "SANITIZE_LOCK_CHANGED"},
      {tells(7), "PCIE_MRSS_OVERRIDE_SET"},
      {tells(8), "UEFI_KMS_ENCRYPTION_ENABLEMENT"},
      {tells(9), "UEFS_KMS_MASTER_KEY_REKEY_RESET"},
  };
  std::vector<std::string> status;
  for (const auto& [holds, reason] : reasons)
    if (holds) status.push_back("ATTR_VALUE_CONTROLLER_REBOOT_STATUS_REQUIRED_" + std::string(reason));
  // The list is never left empty. If bit 31 is the only one set and nothing else holds, the reboot
  // is required for an unknown reason. Without a cold reboot it isn't required.
  if (status.empty())
    status.emplace_back(cold ? names::ATTR_VALUE_CONTROLLER_REBOOT_STATUS_REQUIRED_UNKNOWN
                             : names::ATTR_VALUE_CONTROLLER_REBOOT_STATUS_NOT_REQUIRED);
  // The list is moved away here, so it mustn't be read after this.
  controller.Receive(names::ATTR_NAME_CONTROLLER_REBOOT_STATUS, std::move(status));
  controller.PublishFlag(names::ATTR_NAME_CONTROLLER_COLD_REBOOT_REQUIRED, cold);
}

}  // namespace Operations
