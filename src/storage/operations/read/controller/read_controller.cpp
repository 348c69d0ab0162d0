// Reads what a RAID controller is, what it can do and how it is.
#include "storage/operations/operation.hpp"
#include "storage/operations/read/controller/publishers.hpp"
#include "storage/operations/settings/bus_rescan.hpp"

namespace Operations {

namespace {

/// A controller that leaves one of these questions open isn't well. It isn't asked the next one then.
void publish_state(const ControllerReplies& replies, OperationReturn& result) {
  Schema::ArrayController& controller = replies.controller;
  const auto subsystem = ask<SenseSubsystemInformationTrait>(controller, result);
  if (subsystem) publishSubsystemSystemInfo(replies, *subsystem);
  if (const auto cache = ask<SenseControllerCacheConfigStatusTrait>(controller, result)) {
    publishBackupPowerType(replies, *cache, *subsystem);
    publishAcceleratorInfo(replies, *cache, *subsystem);
    publishGreenBackupInfo(replies, *cache);
  }
  if (const auto parameters = ask<SenseControllerParametersTrait>(controller, result)) {
    publishNextModeInfo(replies, *parameters);
    publishParameterInfo(replies, *parameters, *subsystem);
  }

  if (!controller.support.isKestroArrayMode) return;
  if (const auto surface = ask<SenseSurfaceStatusTrait>(controller, result))
    publishSurfaceStatusInfo(replies, *surface);
  if (replies.isOfFamily({names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_MKA_GORVEL})) return;
  if (const auto status = ask<SenseMNPStatusTrait>(controller, result)) publishMNPStatusInfo(replies, *status);
}

/// In the order in which one can build on another.
void publish_all(ControllerReplies& replies, OperationReturn& result) {
  Schema::ArrayController& controller = replies.controller;
  if (replies.senseFeatureSupported) replies.senseFeature = ask<SenseFeaturePagesTrait>(controller);
  if (isDiscoveryBusScanAllowed()) controller.rescanScsiBus();

  publishExpansionAbility(replies);
  publishControllerAndHBAModeInfo(replies);
  if (publishHealth(replies)) {
    publishIdentifyInfo(replies);
    publishControllerFeatureInfo(replies);
    publish_state(replies, result);
    publishOOBInfo(controller);
  }
  publishProductInfo(replies);
}

OperationReturn read_controller(Schema::ArrayController& controller, const DeviceOperation& operation) {
  const bool first = !operation.getOperationContext().isBottomUp;
  OperationReturn result;
  const auto identify = ask<IdentifyControllerTrait>(controller, result);
  if (first) publishModelInfo(controller);
  if (identify) {
    ControllerReplies replies(controller, identify);
    publishFirmwareVersion(replies);
    if (first)
      publish_all(replies, result);
    else
      publishRebootStatus(replies);  // some reasons are found below the controller
  }
  if (!result) controller.SetControllerStatusNotOk(names::ATTR_VALUE_CONTROLLER_STATE_CONTROLLER_COMMUNICATION_ERROR);
  return result;
}

const Core::OperationRows rows = {{.name = names::OPERATION_READ_ARRAY_CONTROLLER_INFO,
                                   .kind = Kind::read,
                                   .perform = on<read_controller>,
                                   .modifier = EnTypeModifier::twice}};

}  // namespace

}  // namespace Operations
