// Reads what a RAID controller is, what it can do and how it is.
#include "storage/operations/operation.hpp"
#include "storage/operations/read/controller/publishers.hpp"
#include "storage/operations/settings/bus_rescan.hpp"

namespace Operations {

namespace {

using Settings = Reply<payload::CONTROLLER_PARAMETERS>;

/// A controller that leaves one of these questions open isn't well. It isn't asked the next one then.
void publish_state(const ControllerReplies& replies, Settings settings, OperationReturn& result) {
  Schema::ArrayController& controller = replies.controller;
  const auto subsystem = ask<SenseSubsystemInformationTrait>(controller, result);
  if (subsystem) publishSubsystemSystemInfo(replies, *subsystem);
  if (const auto cache = ask<SenseControllerCacheConfigStatusTrait>(controller, result)) {
    // Using the subsystem reply without a test is right here: the cache question isn't sent after
    // a failed one, so an answer to it means that the subsystem answered too.
    publishBackupPowerType(replies, *cache, *subsystem);
    publishAcceleratorInfo(replies, *cache, *subsystem);
    publishGreenBackupInfo(replies, *cache);
  }
  // The parameters may have been read already for the next mode, and then they aren't asked for
  // again.
  if (!settings) settings = ask<SenseControllerParametersTrait>(controller, result);
  // Testing settings alone isn't enough. They can come from that earlier read while the subsystem
  // question failed, and then there is no subsystem reply to pass on. A good result rules that
  // out.
  if (result && settings) publishParameterInfo(replies, *settings, *subsystem);

  // What follows concerns arrays, so it is skipped in other modes, without a failure.
  if (!controller.support.isKestroArrayMode) return;
  if (const auto surface = ask<SenseSurfaceStatusTrait>(controller, result))
    publishSurfaceStatusInfo(replies, *surface);
  if (replies.isOfFamily({names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_MKA_GORVEL})) return;
  if (const auto status = ask<SenseMNPStatusTrait>(controller, result)) publishMNPStatusInfo(replies, *status);
}

Schema::SenseFeature features_of(const ControllerReplies& replies) {
  // The answer has its own result, so a failure here goes into what replies requires and doesn't
  // stop the questions that share the caller's result.
  OperationReturn answer;
  const auto features = ask<SenseFeaturePagesTrait>(replies.controller, answer);
  replies.require("Sense Feature Pages", answer);
  return features;
}

/// In the order in which one can build on another.
void publish_all(ControllerReplies& replies, OperationReturn& result) {
  Schema::ArrayController& controller = replies.controller;
  // Comes first because publishers further down choose between the feature pages and the identify
  // reply.
  if (replies.senseFeatureSupported) replies.senseFeature = features_of(replies);
  if (isDiscoveryBusScanAllowed()) controller.rescanScsiBus();

  // An unknown family goes without the steps for expansion, modes and out-of-band information, but
  // its health is still published and decides about the rest.
  const bool recognized = !replies.isOfFamily({names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_UNKNOWN});
  Settings settings;
  if (recognized) {
    publishExpansionAbility(replies);
    publishControllerAndHBAModeInfo(replies);
    // Asked without result, so a failure doesn't count yet. settings is then empty, and
    // publish_state asks again, this time with result.
    if (hasNextMode(controller)) settings = ask<SenseControllerParametersTrait>(controller);
    if (settings) publishNextModeInfo(replies, *settings);
  }
  if (publishHealth(replies)) {
    publishIdentifyInfo(replies);
    publishControllerFeatureInfo(replies);
    publish_state(replies, settings, result);
  }
  if (Schema::isActivatingFirmware(controller))
    search_gaps::add(Core::SysMod::place_in_words(controller.handle()), unseen::drives | unseen::processors,
                     "it is activating firmware, or doesn't say how that stands");
  if (recognized) publishOOBInfo(controller);
  publishProductInfo(replies);
}

OperationReturn read_controller(Schema::ArrayController& controller, const DeviceOperation& operation) {
  // The operation comes by twice: at first for nearly everything, then bottom-up for what depends
  // on the devices below the controller.
  const bool first = !operation.getOperationContext().isBottomUp;
  OperationReturn result;
  const auto identity = ask<IdentifyControllerTrait>(controller, result);
  controller.Clear(names::ATTR_NAME_FIRMWARE_VERSION_PENDING);  // a flash is judged by it, so it must be fresh
  // Doesn't need the identify reply, so the model is published even when the controller doesn't
  // answer.
  if (first) publishModelInfo(controller);
  if (identity) {
    ControllerReplies replies(controller, identity);
    publishFirmwareVersion(replies);
    if (first) {
      publish_all(replies, result);
    } else {
      if (controller.support.isKestroArrayMode) publishDriveTypeCounts(controller);
      publishRebootStatus(replies);  // some reasons are found below the controller
    }
    // The fitness is taken over only when nothing has failed so far, so it can't hide an earlier
    // failure. If it isn't good itself, the next line reports it in the same way.
    if (result) result = replies.fitness;
  }
  if (!result) controller.SetControllerStatusNotOk(names::ATTR_VALUE_CONTROLLER_STATE_CONTROLLER_COMMUNICATION_ERROR);
  return result;
}

const Core::OperationRows rows = {{.name = names::OPERATION_READ_ARRAY_CONTROLLER_INFO,
                                   .kind = Kind::read,
                                   .perform = on<read_controller>,
                                   .capability = getRaidCapability,
                                   .modifier = EnTypeModifier::twice}};

}  // namespace

}  // namespace Operations
