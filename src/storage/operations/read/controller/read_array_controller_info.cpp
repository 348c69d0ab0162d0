/*
 * Asks a RAID controller for its identity, feature pages, cache state and parameters, and turns
 * the replies into attributes and a status. A ControllerReplies made from the identify reply
 * carries the answers and the controller through the publishing steps. The firmware version comes
 * first, and a bottom-up pass ends there. Otherwise the status starts as OK, and the steps after
 * that replace it when they find a reason, so the reset has to come before them. An unknown mode
 * or logical drives from a later configuration tool keep the features and state from being
 * published.
 */
#include "storage/operations/read/controller/read_array_controller_info.hpp"

#include <cstdlib>

#include "storage/command/controller_command.hpp"
#include "storage/command/device_command_return.hpp"
#include "storage/operations/read/controller/publishers.hpp"
#include "storage/schema/controller_model.hpp"

namespace Operations {

namespace {

using Core::bit;

void publishFirmwareVersion(const ControllerReplies& replies) {
  const Identify& identify = replies.identify;
  // Bit 29 says that the firmware goes by its tag. Without it the revision of the running firmware
  // is published, untrimmed.
  const bool tagged = bit<&Identify::dwExtraControllerFlags, 29>(identify);
  replies.controller.Publish(names::ATTR_NAME_FIRMWARE_VERSION,
                             tagged ? trimmed(field_text(identify.sFWTag)) : field_text(identify.sRAMFirmwareRev));
  replies.controller.Clear(names::ATTR_NAME_FIRMWARE_VERSION_PENDING);
  // The length tells how far the reply is filled. If it ends at or before this field, the field
  // holds no answer, and the ROM revision is taken as the pending version instead.
  const bool long_pending = identify.dwFixedStructureLength > offsetof(Identify, sPendingFirmwareVersion);
  replies.controller.Publish(
      names::ATTR_NAME_FIRMWARE_VERSION_PENDING,
      trimmed(long_pending ? field_text(identify.sPendingFirmwareVersion) : field_text(identify.sROMFirmwareRev)));
}

// Looks the model up by the controller's name, so that attribute has to be there before. A name
// without a model gets the unknown family, a fallback OEM ID and the generic adapter type.
void classify(const ControllerReplies& replies) {
  const Schema::ControllerModel* const model =
      Schema::controllerModel(replies.controller.getValueFor(names::ATTR_NAME_CONTROLLER_NAME));
  replies.controller.Receive(names::ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY,
                             model ? model->family : names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_UNKNOWN);
  replies.controller.Receive(names::ATTR_NAME_CONTROLLER_OEM_ID,
                             model ? model->oemId : names::ATTR_VALUE_CONTROLLER_OEM_ID_PMC);
  replies.controller.Receive(
      names::ATTR_NAME_ADAPTER_TYPE,
      model ? names::ATTR_VALUE_ADAPTER_TYPE_KESTRO_ARRAY : names::ATTR_VALUE_ADAPTER_TYPE_GENERIC_ARRAY_CONTROLLER);
  // Can lower the status, which is why visit sets it to OK before it calls this. The two tests
  // don't exclude each other.
  if (bit<&Identify::dwExtraControllerFlags, 28>(replies.known))
    replies.controller.SetControllerStatusNotOk(
        names::ATTR_VALUE_CONTROLLER_STATE_DIRTY_CACHE_NEEDS_FIRMWARE_DOWNGRADE);
  if (bit<&Identify::dwEvenMoreControllerFlags, 8>(replies.known))
    replies.controller.SetControllerStatusNotOk(names::ATTR_VALUE_CONTROLLER_STATE_UNSUPPORTED_ZMR_MODE);
}

/// The last condition that holds counts.
void publishDisabledConfigInfo(const ControllerReplies& replies) {
  const Identify& identify = replies.identify;
  struct Condition {
    bool holds;
    std::string_view status;
  };
  // The order of the rows is their rank, lowest first. The first row holds in any case, so a
  // controller without a problem ends as OK and an older problem doesn't stay. With bits 7 and 5
  // of bSwappedCableFlags set, the maximum of volumes is what remains, as its row comes later.
  const Condition conditions[] = {
      {true, names::ATTR_VALUE_CONTROLLER_DISABLED_CONFIG_STATUS_OK},
      {bit<&Identify::bSwappedCableFlags, 2>(identify),
       names::ATTR_VALUE_CONTROLLER_DISABLED_CONFIG_STATUS_HAS_UNSUPPORTED_CONFIG},
      {bit<&Identify::bSwappedCableFlags, 7>(identify),
       names::ATTR_VALUE_CONTROLLER_DISABLED_CONFIG_STATUS_NOT_BACKWARDS_COMPATIBLE},
      {bit<&Identify::bSwappedCableFlags, 6>(identify),
       names::ATTR_VALUE_CONTROLLER_DISABLED_CONFIG_STATUS_MAX_PDRIVES_REACHED},
      {bit<&Identify::bSwappedCableFlags, 5>(identify),
       names::ATTR_VALUE_CONTROLLER_DISABLED_CONFIG_STATUS_MAX_VOLUMES_REACHED},
      {bit<&Identify::bMoreSwappedCableFlags, 3>(identify) || bit<&Identify::bMoreSwappedCableFlags, 4>(identify),
       names::ATTR_VALUE_CONTROLLER_DISABLED_CONFIG_STATUS_HAS_UNSUPPORTED_PARITY_RAID},
      {bit<&Identify::bMoreSwappedCableFlags, 6>(identify),
       names::ATTR_VALUE_CONTROLLER_DISABLED_CONFIG_STATUS_REDUNDANT_PATHS_NOT_SUPPORTED},
      {bit<&Identify::wYetMoreSwappedCableFlags, 12>(identify),
       names::ATTR_VALUE_CONTROLLER_DISABLED_CONFIG_STATUS_HAS_UNFLUSHABLE_CACHE_FROM_LOCKED_SED},
  };
  for (const auto& [holds, status] : conditions)
    if (holds) replies.controller.Publish(names::ATTR_NAME_CONTROLLER_DISABLED_CONFIG_STATUS, status);
}

void checkForAbnormalLogicalDriveStatus(const ControllerReplies& replies, unsigned count) {
  constexpr std::uint8_t wrong_drive_replaced = 6, drive_not_connected = 7;
  // Either of these bits settles the matter, and then no drive is asked.
  bool abnormal = bit<&Identify::wYetMoreSwappedCableFlags, 11>(replies.identify) ||
                  bit<&Identify::wYetMoreSwappedCableFlags, 12>(replies.identify);
  // Goes by drive number up to the controller's maximum and not by count, which just tells whether
  // there is something to ask. It stops at the first abnormal drive. A drive that doesn't answer
  // isn't taken as abnormal, and the search goes on.
  for (std::uint16_t drive = 0; count != 0 && !abnormal && drive < replies.controller.maxLogicalUnits(); ++drive) {
    SenseLogicalDriveCommand<SenseLogicalDriveStatusTrait> status(drive);
    abnormal = status(replies.controller) && (status.result()->bUnitStatus == wrong_drive_replaced ||
                                              status.result()->bUnitStatus == drive_not_connected);
  }
  // The flag is either true or absent, never false, so the old one has to be cleared first.
  replies.controller.Clear(names::ATTR_NAME_HAS_LOGICAL_DRIVE_WITH_ABNORMAL_STATE);
  if (abnormal) replies.controller.PublishFlag(names::ATTR_NAME_HAS_LOGICAL_DRIVE_WITH_ABNORMAL_STATE, true);
}

/// False when a later version of the configuration tool made one of them.
bool hasKnownLogicalDrives(const ControllerReplies& replies, unsigned count) {
  // Version 20 still passes, 21 doesn't.
  constexpr std::uint8_t first_unknown_version = 21;
  unsigned found = 0;
  // Drive numbers can have gaps, so found counts the configured drives and ends the search early:
  // with two drives numbered 0 and 5, the numbers 0 to 5 are asked and no more.
  for (std::uint16_t drive = 0; found < count && drive < replies.controller.maxLogicalUnits(); ++drive) {
    SenseLogicalDriveCommand<SenseLogicalDriveConfigurationTrait> configuration(drive);
    // A number without an answer or without assigned drives isn't counted. If fewer than count are
    // found, the search runs to the maximum and the result is still true.
    if (!configuration(replies.controller) || configuration.result()->wAssignedDrives == 0) continue;
    if (configuration.result()->bKVTScratchPadConfigModMajorVer >= first_unknown_version) return false;
    ++found;
  }
  return true;
}

/// A controller that leaves one of these questions open isn't well. It isn't asked the next one then.
void publish_state(const ControllerReplies& replies, Core::OperationReturn& result) {
  using DeviceCommandReturn::executeCommand;
  Schema::ArrayController& controller = replies.controller;
  SenseControllerCommand<SenseSubsystemInformationTrait> subsystem;
  // Its outcome isn't tested here because result keeps a failure, and the commands after it aren't
  // sent then. That is also why the subsystem reply can be used in the branches below: they are
  // reached after it was answered.
  executeCommand(subsystem, controller, result);
  SenseControllerCommand<SenseControllerCacheConfigStatusTrait> cache;
  if (executeCommand(cache, controller, result)) {
    publishAcceleratorInfo(replies, *cache.result(), *subsystem.result());
    publishGreenBackupInfo(replies, *cache.result());
  }
  SenseControllerCommand<SenseControllerParametersTrait> parameters;
  // Depends on both earlier questions through result, although it uses just the subsystem reply.
  if (executeCommand(parameters, controller, result))
    publishParameterInfo(replies, *parameters.result(), *subsystem.result());
}

}  // namespace

ReadArrayControllerInfo::ReadArrayControllerInfo()
    : OperationFor({.name = names::OPERATION_READ_ARRAY_CONTROLLER_INFO,
                    .kind = Kind::read,
                    .modifier = EnTypeModifier::twice,
                    .filter = Schema::notDuringActivation}) {}

Core::OperationReturn ReadArrayControllerInfo::visit(Schema::ArrayController& controller) {
  Core::OperationReturn result;
  SenseControllerCommand<IdentifyControllerTrait> identify;
  // A failure doesn't end the visit. It stays in result and becomes a communication error at the
  // end, unless the pass is bottom-up.
  const bool identified = DeviceCommandReturn::executeCommand(identify, controller, result);
  ControllerReplies replies(controller, identify.result());
  if (replies.senseFeatureSupported) {
    SenseControllerCommand<SenseFeaturePagesTrait> features;
    // Sent without result, so a controller that doesn't answer this one isn't reported as failing.
    // Its feature pages are just not set.
    if (features(controller)) replies.senseFeature = features.result();
  }

  if (identified) publishFirmwareVersion(replies);
  // The later pass refreshes the firmware version and leaves the status and the state as the first
  // pass set them.
  if (getOperationContext().isBottomUp) return result;

  // Status and state start afresh here, before the first step that can set them to something
  // worse. Moved further down, this would wipe out what classify found.
  controller.Publish(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK);
  controller.Clear(names::ATTR_NAME_CONTROLLER_STATE);
  classify(replies);
  publishControllerAndHBAModeInfo(replies);
  if (controller.support.isKestroArrayMode) publishDisabledConfigInfo(replies);
  // Read after the mode information has been published, so that it isn't judged by the mode of an
  // earlier read.
  if (controller.hasAttributeAndIs(names::ATTR_NAME_CONTROLLER_MODE, names::ATTR_VALUE_CONTROLLER_MODE_UNKNOWN)) {
    controller.SetControllerStatusNotOk(names::ATTR_VALUE_CONTROLLER_STATE_UNSUPPORTED_CONTROLLER_MODE);
  } else {
    const unsigned count = replies.logicalDriveCount();
    checkForAbnormalLogicalDriveStatus(replies, count);
    // The drives are looked at before anything is published about features or state. If a later
    // tool made one of them, the controller gets a state that asks for a newer version instead.
    if (hasKnownLogicalDrives(replies, count)) {
      publishIdentifyInfo(replies);
      publishControllerFeatureInfo(replies);
      publish_state(replies, result);
    } else {
      controller.SetControllerStatusNotOk(names::ATTR_VALUE_CONTROLLER_STATE_NEED_UPDATED_STORAGEMOD_VERSION);
    }
  }
  publishOOBInfo(controller);
  // Comes last so that it also catches a question that failed in publish_state.
  if (!result) controller.SetControllerStatusNotOk(names::ATTR_VALUE_CONTROLLER_STATE_CONTROLLER_COMMUNICATION_ERROR);
  return result;
}

}  // namespace Operations
