// Reads what a RAID controller is, what it can do and how it is.
#include "storage/operations/operation.hpp"
#include "storage/operations/read/controller/publishers.hpp"
#include "storage/operations/settings/bus_rescan.hpp"

namespace Operations {

namespace {

/// A controller that leaves one of these questions open isn't well. It isn't asked the next one then.
void publish_state(const ControllerReplies& replies, OperationReturn& result) {
  Schema::ArrayController& controller = replies.controller;
  SenseControllerCommand<SenseSubsystemInformationTrait> subsystem;
  if (executeCommand(subsystem, controller, result)) publishSubsystemSystemInfo(replies, *subsystem.result());

  SenseControllerCommand<SenseControllerCacheConfigStatusTrait> cache;
  if (executeCommand(cache, controller, result)) {
    publishBackupPowerType(replies, *cache.result(), *subsystem.result());
    publishAcceleratorInfo(replies, *cache.result(), *subsystem.result());
    publishGreenBackupInfo(replies, *cache.result());
  }

  SenseControllerCommand<SenseControllerParametersTrait> parameters;
  if (executeCommand(parameters, controller, result)) {
    publishNextModeInfo(replies, *parameters.result());
    publishParameterInfo(replies, *parameters.result(), *subsystem.result());
  }

  if (!controller.support.isKestroArrayMode) return;
  SenseControllerCommand<SenseSurfaceStatusTrait> surface;
  if (executeCommand(surface, controller, result)) publishSurfaceStatusInfo(replies, *surface.result());
  if (replies.isOfFamily({names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_MKA_GORVEL})) return;
  SenseControllerCommand<SenseMNPStatusTrait> status;
  if (executeCommand(status, controller, result)) publishMNPStatusInfo(replies, *status.result());
}

/// In the order in which one can build on another.
void publish_all(ControllerReplies& replies, OperationReturn& result) {
  Schema::ArrayController& controller = replies.controller;
  SenseControllerCommand<SenseFeaturePagesTrait> features;
  if (replies.senseFeatureSupported && features(controller)) replies.senseFeature = features.result();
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
  SenseControllerCommand<IdentifyControllerTrait> identify;
  const bool identified = executeCommand(identify, controller, result);
  if (first) publishModelInfo(controller);
  if (identified) {
    ControllerReplies replies(controller, identify.result());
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
