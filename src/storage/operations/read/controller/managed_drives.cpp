// Self-encrypting drives whose keys the controller holds.
#include "storage/operations/operation.hpp"
#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

namespace {

using Core::as_flag;
using Core::as_number;
using Core::bit;

// These come from the identify data already at hand, so they cost no request. Bits 0 and 3 are
// tested again in publishManagedSEDInfo, where they decide what else the controller is asked.
constexpr Core::Rule<Identify> mode_rules[] = {
    {names::ATTR_NAME_CONTROLLER_MANAGED_SED_ENABLED, as_flag<&Identify::dwManagedSEDModeStatus, 0>},
    {names::ATTR_NAME_CONTROLLER_MANAGED_SED_ENABLED_LOCAL_MODE, as_flag<&Identify::dwManagedSEDModeStatus, 1>},
    {names::ATTR_NAME_CONTROLLER_MANAGED_SED_ENABLED_REMOTE_MODE, as_flag<&Identify::dwManagedSEDModeStatus, 2>},
    {names::ATTR_NAME_CONTROLLER_MANAGED_SED_CONTROLLER_PASSWORD_ENABLED,
     as_flag<&Identify::dwManagedSEDModeStatus, 3>},
    {names::ATTR_NAME_CONTROLLER_MANAGED_SED_KMS_SUPPORTED, as_flag<&Identify::dwManagedSEDModeStatus, 4, false>},
};

using Password = payload::SED_CONTROLLER_PASSWORD_STATUS;
// Filled from the reply to the password query, which is sent only while bit 3 of the mode status
// is set.
constexpr Core::Rule<Password> password_rules[] = {
    {names::ATTR_NAME_CONTROLLER_MANAGED_SED_CONTROLLER_PASSWORD_SET, as_flag<&Password::bStatus, 0>},
    {names::ATTR_NAME_CONTROLLER_MANAGED_SED_CONTROLLER_PASSWORD_SUSPENDED, as_flag<&Password::bStatus, 1>},
    {names::ATTR_NAME_CONTROLLER_MANAGED_SED_CONTROLLER_PASSWORD_UNLOCK_ATTEMPTS_LEFT,
     as_number<&Password::bAttemptsLeft>},
    {names::ATTR_NAME_CONTROLLER_MANAGED_SED_CONTROLLER_PASSWORD_LOCKOUT_TIMER, as_number<&Password::dwTimer>},
};

using Status = payload::SED_MANAGEMENT_STATUS;
// Each bit has its own attribute, so several can hold at once: a dwStatus of 0x05 has bits 0 and 2
// set, which is waiting on the controller password and rekeying together.
constexpr Core::Rule<Status> status_rules[] = {
    {names::ATTR_NAME_CONTROLLER_MANAGED_SED_WAITING_ON_CONTROLLER_PASSWORD, as_flag<&Status::dwStatus, 0>},
    {names::ATTR_NAME_CONTROLLER_MANAGED_SED_UNLOCKING_OR_IMPORTING, as_flag<&Status::dwStatus, 1>},
    {names::ATTR_NAME_CONTROLLER_MANAGED_SED_REKEYING, as_flag<&Status::dwStatus, 2>},
    {names::ATTR_NAME_CONTROLLER_MANAGED_SED_FOREIGN_SEDS_PRESENT, as_flag<&Status::dwStatus, 3>},
    {names::ATTR_NAME_CONTROLLER_MANAGED_SED_SECURING_VOLUME, as_flag<&Status::dwStatus, 4>},
    {names::ATTR_NAME_CONTROLLER_MANAGED_SED_TAKING_OWNERSHIP, as_flag<&Status::dwStatus, 5>},
    {names::ATTR_NAME_CONTROLLER_MANAGED_SED_WAITING_ON_MASTER_KEY, as_flag<&Status::dwStatus, 6>},
    {names::ATTR_NAME_CONTROLLER_MANAGED_SED_WAITING_ON_REKEY, as_flag<&Status::dwStatus, 7>},
    {names::ATTR_NAME_CONTROLLER_MANAGED_SED_WAITING_ON_CREATE_KEY, as_flag<&Status::dwStatus, 8>},
    {names::ATTR_NAME_CONTROLLER_MANAGED_SED_REVERTING_OR_DISABLING, as_flag<&Status::dwStatus, 9>},
};

using MasterKey = payload::SED_MASTER_KEY_IDENTIFIER;
constexpr Core::Rule<MasterKey> master_key_rules[] = {
    {names::ATTR_NAME_CONTROLLER_MANAGED_SED_MASTER_KEY_IDENTIFIER, Core::as_text<&MasterKey::sMasterKey>},
};

}  // namespace

// Goes from the general to the particular: the page tells whether the feature exists, the identify
// data which parts of it are on, and only those parts are asked for.
void publishManagedSEDInfo(const ControllerReplies& replies) {
  using Page = payload::SENSE_FEATURE_PAGE_11_COMMAND_SUB_PAGE_1_MANAGED_SED;
  Schema::ArrayController& controller = replies.controller;
  const Page page = replies.page<Page>();
  const bool supported = bit<&Page::bFeatureFlags, 0>(page);
  controller.PublishFlag(names::ATTR_NAME_CONTROLLER_MANAGED_SED_SUPPORTED, supported);
  // Cleared ahead of the early returns, so that values of a former read don't outlive a feature
  // that is gone or a query that isn't sent this time.
  Core::clear(controller, password_rules);
  Core::clear(controller, status_rules);
  Core::clear(controller, master_key_rules);
  if (!supported) return;
  controller.PublishFlag(names::ATTR_NAME_CONTROLLER_MANAGED_SED_LOCAL_MODE_SUPPORT,
                         bit<&Page::bFeatureFlags, 1>(page));
  controller.PublishFlag(names::ATTR_NAME_CONTROLLER_MANAGED_SED_REMOTE_MODE_SUPPORT,
                         bit<&Page::bFeatureFlags, 2>(page));
  Core::publish(controller, replies.identify, mode_rules);

  // Bit 3 is looked at apart from bit 0. A mode status of 8 asks for the password state and then
  // returns below; a status of 1 skips the password and asks for the management status and the
  // master key.
  if (bit<&Identify::dwManagedSEDModeStatus, 3>(replies.identify))
    ask<SenseManagedSEDControllerPasswordTrait>(controller, password_rules);
  if (!bit<&Identify::dwManagedSEDModeStatus, 0>(replies.identify)) return;
  OperationReturn status;
  ask<SenseManagedSEDManagedmentStatusTrait>(controller, status_rules, status);
  // Has to stand between the two queries: the next one is handed the same variable, and the
  // outcome of the status query would be lost.
  replies.require("Managed SED Status", status);
  ask<SenseManagedSEDMasterKeyIdentifierTrait>(controller, master_key_rules, status);
}

}  // namespace Operations
