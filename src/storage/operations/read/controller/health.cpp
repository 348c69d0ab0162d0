// Whether a RAID controller is fit for use, and what is wrong with the drives that it was set up with.
#include "storage/operations/logical_drives.hpp"
#include "storage/operations/read/controller/publishers.hpp"
#include "storage/schema/controller_quirks.hpp"

namespace Operations {

namespace {

using Core::bit;
using Schema::ControllerQuirk;

struct Finding {
  bool holds;
  std::string_view meaning;
};

/// The last one that holds counts.
template <std::size_t Count>
std::string_view last(const Finding (&findings)[Count]) {
  std::string_view meaning;
  for (const Finding& finding : findings)
    if (finding.holds) meaning = finding.meaning;
  return meaning;
}

void publishDisabledConfigInfo(const ControllerReplies& replies) {
  const Identify& identify = replies.identify;
  replies.controller.PublishChoice(
      names::ATTR_NAME_CONTROLLER_DISABLED_CONFIG_STATUS,
      last({{true, "OK"},
            {bit<&Identify::bSwappedCableFlags, 2>(identify), "HAS_UNSUPPORTED_CONFIG"},
            {bit<&Identify::bSwappedCableFlags, 7>(identify), "NOT_BACKWARDS_COMPATIBLE"},
            {bit<&Identify::bSwappedCableFlags, 6>(identify), "MAX_PDRIVES_REACHED"},
            {bit<&Identify::bSwappedCableFlags, 5>(identify), "MAX_VOLUMES_REACHED"},
            {(identify.bMoreSwappedCableFlags & 0b11000) != 0, "HAS_UNSUPPORTED_PARITY_RAID"},
            {bit<&Identify::bMoreSwappedCableFlags, 6>(identify), "REDUNDANT_PATHS_NOT_SUPPORTED"},
            {bit<&Identify::wYetMoreSwappedCableFlags, 12>(identify), "HAS_UNFLUSHABLE_CACHE_FROM_LOCKED_SED"}}));
}

/// Whether no later version of the configuration tool made one of them.
bool knows(const LogicalDrives& logical) {
  constexpr std::uint8_t first_unknown_version = 21;
  return std::ranges::all_of(logical.drives, [](const LogicalDrives::Drive& drive) {
    return drive.configuration->bKVTScratchPadConfigModMajorVer < first_unknown_version;
  });
}

void checkForAbnormalLogicalDriveStatus(const ControllerReplies& replies, const LogicalDrives& logical) {
  constexpr std::uint8_t wrong_drive_replaced = 6, drive_not_connected = 7;
  bool abnormal = bit<&Identify::wYetMoreSwappedCableFlags, 11>(replies.identify) ||
                  bit<&Identify::wYetMoreSwappedCableFlags, 12>(replies.identify);
  for (const LogicalDrives::Drive& drive : logical.drives) {
    if (abnormal) break;
    const auto& status = replies.controller.asked<SenseLogicalDriveStatusTrait>(drive.number);
    if (!status.isAnswered()) break;
    abnormal =
        status.result()->bUnitStatus == wrong_drive_replaced || status.result()->bUnitStatus == drive_not_connected;
  }
  replies.controller.Clear(names::ATTR_NAME_HAS_LOGICAL_DRIVE_WITH_ABNORMAL_STATE);
  if (abnormal) replies.controller.PublishFlag(names::ATTR_NAME_HAS_LOGICAL_DRIVE_WITH_ABNORMAL_STATE, true);
}

void publishEncryptionConfigLockout(const ControllerReplies& replies) {
  if (!Schema::hasQuirk(replies.controller, ControllerQuirk::settings_locked_unencrypted)) return;
  replies.controller.Clear(names::ATTR_NAME_ENCRYPTION_CONFIG_LOCKOUT);
  if (!bit<&Identify::dwEncryptionStatus, 0>(replies.identify))
    replies.controller.PublishFlag(names::ATTR_NAME_ENCRYPTION_CONFIG_LOCKOUT, true);
}

}  // namespace

bool publishHealth(const ControllerReplies& replies) {
  Schema::ArrayController& controller = replies.controller;
  const bool recognized = !replies.isOfFamily({names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_UNKNOWN});
  const bool unknown_mode =
      controller.hasAttributeAndIs(names::ATTR_NAME_CONTROLLER_MODE, names::ATTR_VALUE_CONTROLLER_MODE_UNKNOWN);
  const bool outdated = Schema::hasQuirk(controller, ControllerQuirk::firmware_204_unfit) &&
                        controller.hasAttributeAndIs(names::ATTR_NAME_FIRMWARE_VERSION, "2.04");
  bool readable = recognized && !unknown_mode;
  if (recognized) {
    publishEncryptionConfigLockout(replies);
    controller.PublishFlag(names::ATTR_NAME_PMS_RUNNING, bit<&Identify::wTaskFlags, 10>(replies.identify));
  }
  if (recognized && controller.support.isKestroArrayMode) publishDisabledConfigInfo(replies);
  if (readable) {
    const LogicalDrives logical = find_logical_drives(controller);
    replies.require("Sense Logical Drive Configuration", logical.answer);
    checkForAbnormalLogicalDriveStatus(replies, logical);
    readable = knows(logical);
  }

  const std::string_view state = last(
      {{outdated, names::ATTR_VALUE_CONTROLLER_STATE_BALMORVEN_204_FIRMWARE_NEEDS_UPGRADE},
       {!recognized, names::ATTR_VALUE_CONTROLLER_STATE_CONTROLLER_NOT_RECOGNIZED},
       {bit<&Identify::dwExtraControllerFlags, 28>(replies.identify),
        names::ATTR_VALUE_CONTROLLER_STATE_DIRTY_CACHE_NEEDS_FIRMWARE_DOWNGRADE},
       {recognized && bit<&Identify::dwEvenMoreControllerFlags, 8>(replies.known),
        names::ATTR_VALUE_CONTROLLER_STATE_UNSUPPORTED_ZMR_MODE},
       {recognized && !readable, unknown_mode ? names::ATTR_VALUE_CONTROLLER_STATE_UNSUPPORTED_CONTROLLER_MODE
                                              : names::ATTR_VALUE_CONTROLLER_STATE_NEED_UPDATED_STORAGEMOD_VERSION}});
  controller.Publish(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK);
  controller.Clear(names::ATTR_NAME_CONTROLLER_STATE);
  if (!state.empty()) controller.SetControllerStatusNotOk(state);
  return readable;
}

}  // namespace Operations
