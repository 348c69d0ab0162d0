// Reads what a RAID controller is, what it can do and how it is.
#include "storage/operations/operation.hpp"
#include "storage/operations/read/controller/publishers.hpp"
#include "storage/operations/settings/bus_rescan.hpp"

namespace Operations {

namespace {

/// How the controller is set up: its next mode stands there, which is wanted before the rest.
struct Settings {
  SenseControllerCommand<SenseControllerParametersTrait> command;
  bool told = false;
};

/// A controller that leaves one of these questions open isn't well. It isn't asked the next one then.
void publish_state(const ControllerReplies& replies, Settings& settings, OperationReturn& result) {
  Schema::ArrayController& controller = replies.controller;
  SenseControllerCommand<SenseSubsystemInformationTrait> subsystem;
  if (executeCommand(subsystem, controller, result)) publishSubsystemSystemInfo(replies, *subsystem.result());

  SenseControllerCommand<SenseControllerCacheConfigStatusTrait> cache;
  if (executeCommand(cache, controller, result)) {
    publishBackupPowerType(replies, *cache.result(), *subsystem.result());
    publishAcceleratorInfo(replies, *cache.result(), *subsystem.result());
    publishGreenBackupInfo(replies, *cache.result());
  }

  if (result && (settings.told || executeCommand(settings.command, controller, result)))
    publishParameterInfo(replies, *settings.command.result(), *subsystem.result());

  if (!controller.support.isKestroArrayMode) return;
  SenseControllerCommand<SenseSurfaceStatusTrait> surface;
  if (executeCommand(surface, controller, result)) publishSurfaceStatusInfo(replies, *surface.result());
  if (replies.isOfFamily({names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_MKA_GORVEL})) return;
  SenseControllerCommand<SenseMNPStatusTrait> status;
  if (executeCommand(status, controller, result)) publishMNPStatusInfo(replies, *status.result());
}

Schema::SenseFeature features_of(const ControllerReplies& replies) {
  std::optional<Schema::SenseFeature>& told = replies.controller.told.features;
  if (told) return *told;
  SenseControllerCommand<SenseFeaturePagesTrait> features;
  OperationReturn answer;
  if (executeCommand(features, replies.controller, answer)) told = features.result();
  replies.require("Sense Feature Pages", answer);
  return features.result();
}

/// In the order in which one can build on another.
void publish_all(ControllerReplies& replies, OperationReturn& result) {
  Schema::ArrayController& controller = replies.controller;
  if (replies.senseFeatureSupported) replies.senseFeature = features_of(replies);
  if (isDiscoveryBusScanAllowed()) controller.rescanScsiBus();

  const bool recognized = !replies.isOfFamily({names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_UNKNOWN});
  Settings settings;
  if (recognized) {
    publishExpansionAbility(replies);
    publishControllerAndHBAModeInfo(replies);
    settings.told = hasNextMode(controller) && settings.command(controller);
    if (settings.told) publishNextModeInfo(replies, *settings.command.result());
  }
  if (publishHealth(replies)) {
    publishIdentifyInfo(replies);
    publishControllerFeatureInfo(replies);
    publish_state(replies, settings, result);
  }
  if (recognized) publishOOBInfo(controller);
  publishProductInfo(replies);
}

OperationReturn read_controller(Schema::ArrayController& controller, const DeviceOperation& operation) {
  const Core::OperationContext& context = operation.getOperationContext();
  const bool first = !context.isBottomUp;
  OperationReturn result;
  if (context.run == 0 || context.run != controller.told.run) {
    SenseControllerCommand<IdentifyControllerTrait> identify;
    controller.told = {};
    if (executeCommand(identify, controller, result)) controller.told = {context.run, identify.result()};
  }
  if (first) publishModelInfo(controller);
  if (result) {
    ControllerReplies replies(controller, controller.told.identity);
    publishFirmwareVersion(replies);
    if (first)
      publish_all(replies, result);
    else
      publishRebootStatus(replies);  // some reasons are found below the controller
    if (result) result = replies.fitness;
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
