// Whether a drive is genuine, whether the controller encrypts what is on it, and whether it encrypts that itself and is
// locked. Keys aren't read, only what the controller says of them.
#include "storage/operations/read/drive/publishers.hpp"

namespace Operations {

using Core::as_choice;
using Core::as_flag;
using Core::as_mark;
using Core::as_number;
using Core::bit;

namespace {

/// The controller compares the drive only when it sits in a carrier that it can ask.
constexpr Core::Code carrier_results[] = {{0, "NOT_APPLICABLE_OK"}, {1, "OK"}, {2, "NO_COMMUNICATION"}};
constexpr Core::Code drive_results[] = {{0x00, "FAIL_RESULT0"}, {0x01, "FAIL_RESULT1"}, {0x80, "OK"}};
constexpr std::string_view fail = "FAIL";
constexpr Core::Rule<DriveStatus> authentication[] = {
    {names::ATTR_NAME_DRIVE_AUTHENTICATION_STATUS,
     [](const DriveStatus& s) {
       return Core::Choice{s.bKestroCarrierAuthentication == 0
                               ? carrier_results[0].meaning
                               : Core::meaning_of(s.bDriveAuthentication, drive_results, fail)};
     }},
    {names::ATTR_NAME_CARRIER_AUTHENTICATION_STATUS,
     as_choice<&DriveStatus::bKestroCarrierAuthentication, carrier_results, fail>},
    {names::ATTR_NAME_CARRIER_APPLICATION_VERSION, as_number<&DriveStatus::bKestroCarrierApplicationVersion>},
    {names::ATTR_NAME_CARRIER_BOOTLOADER_VERSION, as_number<&DriveStatus::bKestroCarrierBootloaderVersion>},
};

constexpr auto is_encrypted = bit<&DriveStatus::dwMiscDriveFlags, 1>;
constexpr Core::Rule<DriveStatus> key_problems[] = {
    {names::ATTR_NAME_ENCRYPTION_ENABLED_DRIVE_HAS_BAD_KEY, as_mark<&DriveStatus::bEncryptionFlags, 2>},
    {names::ATTR_NAME_ENCRYPTION_ENABLED_DRIVE_KEY_SAVE_PENDING, as_mark<&DriveStatus::bEncryptionFlags, 4>},
    {names::ATTR_NAME_ENCRYPTION_UNABLE_TO_DECRYPT_KEK, as_mark<&DriveStatus::bEncryptionFlags, 5>},
    {names::ATTR_NAME_ENCRYPTION_KEK_NOT_FOUND, as_mark<&DriveStatus::bEncryptionFlags, 6>},
    {names::ATTR_NAME_ENCRYPTION_KEK_NOT_RETRIEVED_FROM_QELM_CONNECTION_ISSUE,
     as_mark<&DriveStatus::bEncryptionFlags, 7>},
};
constexpr Core::Rule<DriveStatus> encryption[] = {
    {names::ATTR_NAME_ENCRYPTION_ENCRYPTED_DRIVE, as_flag<&DriveStatus::dwMiscDriveFlags, 1>},
    {names::ATTR_NAME_ENCRYPTION_DRIVE_KEY_NAME, Core::as_trimmed_text<&DriveStatus::sEncryptionKeyName>, is_encrypted},
    {names::ATTR_NAME_ENCRYPTION_DATA_KEYS_VOLATILE, as_flag<&DriveStatus::wDriveEncryptionFlags, 3>},
    {names::ATTR_NAME_ENCRYPTION_DATA_KEYS_VOLATILE_BACKUP, as_flag<&DriveStatus::wDriveEncryptionFlags, 4>},
};

constexpr auto encrypts_itself = bit<&DriveStatus::dwDriveFeatureFlags, 0>;
constexpr auto is_foreign = bit<&DriveStatus::dwDriveFeatureFlags, 12>;
bool needs_new_key(const DriveStatus& s) { return is_foreign(s) && bit<&DriveStatus::dwDriveFeatureFlags, 16>(s); }

constexpr Core::Rule<DriveStatus> self_encryption[] = {
    {names::ATTR_NAME_DRIVE_FEATURE_SED, as_mark<&DriveStatus::dwDriveFeatureFlags, 0>},
    {names::ATTR_NAME_DRIVE_SED_SECURITY_STATUS, [](const DriveStatus&) { return Core::Choice{"LOCKED"}; },
     bit<&DriveStatus::dwDriveFeatureFlags, 5>},
};
/// Who holds its keys, and by which standard.
constexpr Core::Rule<DriveStatus> key_management[] = {
    {names::ATTR_NAME_DRIVE_MANAGED_SED_IS_OFS, as_flag<&DriveStatus::dwDriveFeatureFlags, 9>},
    {names::ATTR_NAME_DRIVE_MANAGED_SED_IS_OTHERWISE_OWNED, as_flag<&DriveStatus::dwDriveFeatureFlags, 10>},
    {names::ATTR_NAME_DRIVE_MANAGED_SED_IS_VORO_OWNED, as_flag<&DriveStatus::dwDriveFeatureFlags, 11>},
    {names::ATTR_NAME_DRIVE_MANAGED_SED_IS_FOREIGN_OWNED, as_flag<&DriveStatus::dwDriveFeatureFlags, 12>},
    {names::ATTR_NAME_DRIVE_MANAGED_SED_IS_OPAL, as_flag<&DriveStatus::dwDriveFeatureFlags, 13>},
    {names::ATTR_NAME_DRIVE_MANAGED_SED_IS_ENTERPRISE, as_flag<&DriveStatus::dwDriveFeatureFlags, 14>},
    {names::ATTR_NAME_DRIVE_MANAGED_SED_IS_INCOMPATIBLE, as_flag<&DriveStatus::dwDriveFeatureFlags, 15>},
    {names::ATTR_NAME_DRIVE_MANAGED_SED_FOREIGN_DRIVE_NEEDS_RESET_KEY,
     [](const DriveStatus& s) { return needs_new_key(s); }},
    {names::ATTR_NAME_DRIVE_MANAGED_SED_IS_LOCKED_OUT, as_flag<&DriveStatus::dwDriveFeatureFlags, 17>},
    {names::ATTR_NAME_DRIVE_MANAGED_SED_USED_UNDER_REMOTE, as_flag<&DriveStatus::dwDriveFeatureFlags, 18>},
    {names::ATTR_NAME_DRIVE_MANAGED_SED_FOREIGN_MASTER_KEY_IDENTIFIER,
     [](const DriveStatus&) { return "Foreign Master Key Identifier"; }, is_foreign},
    {names::ATTR_NAME_DRIVE_MANAGED_SED_RESET_FOREIGN_MASTER_KEY_IDENTIFIER,
     [](const DriveStatus&) { return "Reset Foreign Master Key Identifier"; }, needs_new_key},
};

/// How the controller's test of a self-encrypting drive ended that it is to manage.
std::string_view qualification(const DriveStatus& s) {
  return bit<&DriveStatus::dwDriveFeatureFlags, 6>(s)   ? "FAILED_LOCKING_ENABLED"
         : bit<&DriveStatus::dwDriveFeatureFlags, 7>(s) ? "FAILED_RANGE_LENGTH_SET"
         : bit<&DriveStatus::dwDriveFeatureFlags, 8>(s) ? "IN_PROGRESS"
                                                        : "";
}

}  // namespace

void publishSecurity(const DriveReply& reply) {
  const auto& [drive, controller, status] = reply;
  if (reply.controllerHas(names::ATTR_NAME_DRIVE_AND_CARRIER_AUTHENTICATION_SUPPORT))
    Core::publish(drive, status, authentication);

  if (reply.controllerHas(names::ATTR_NAME_ENCRYPTION_ENABLED)) {
    if (is_encrypted(status))
      Core::publish(drive, status, key_problems);
    else
      Core::clear(drive, key_problems);
    Core::publish(drive, status, encryption);
  }

  Core::clear(drive, self_encryption);
  if (reply.controllerHas(names::ATTR_NAME_SED_INFO_SUPPORTED) && encrypts_itself(status)) {
    Core::publish(drive, status, self_encryption);
    Core::publish(drive, status, key_management);
  }
  drive.Clear(names::ATTR_NAME_DRIVE_SED_QUAL);
  drive.PublishChoice(names::ATTR_NAME_DRIVE_SED_QUAL, qualification(status));
}

}  // namespace Operations
