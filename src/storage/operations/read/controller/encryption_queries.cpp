// What a RAID controller that encrypts tells of its passwords and keys when it is asked.
#include "storage/operations/operation.hpp"
#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

namespace {

using Core::as_choice;
using Core::as_flag;
using Core::as_number;
using Core::bit;

using KeyCache = payload::ENCRYPTION_LOCAL_KEK_CACHE_ATTRIBUTES;
// Bit 0 stands for the cache itself, and the conditions below build on it.
constexpr auto has_key_cache = bit<&KeyCache::dwSupportedBits, 0>;
// A retry setting needs bit 0 as well as its own bit. With dwSupportedBits 3 the attempts are
// published but not the interval; with 4 neither is, because the cache itself is missing.
constexpr Core::Rule<KeyCache> key_cache_rules[] = {
    {names::ATTR_NAME_ENCRYPTION_LOCAL_KEY_CACHE_SUPPORTED, as_flag<&KeyCache::dwSupportedBits, 0>},
    {names::ATTR_NAME_ENCRYPTION_LOCAL_KEK_CACHE_RETRY_ATTEMPTS, as_number<&KeyCache::wCurrentRetryAttempts>,
     [](const KeyCache& c) { return has_key_cache(c) && bit<&KeyCache::dwSupportedBits, 1>(c); }},
    {names::ATTR_NAME_ENCRYPTION_LOCAL_KEK_CACHE_RETRY_INTERVAL, as_number<&KeyCache::wCurrentRetryInterval>,
     [](const KeyCache& c) { return has_key_cache(c) && bit<&KeyCache::dwSupportedBits, 2>(c); }},
};

using BootPassword = payload::ENCRYPTION_BOOT_PASSWORD_STATUS;
// One word carries flags in its low bits and the number of attempts from bit 12 up. 0x3001 means
// that a password is set, the controller isn't locked and the attempts are 3.
constexpr Core::Rule<BootPassword> boot_password_rules[] = {
    {names::ATTR_NAME_ENCRYPTION_BOOT_PASSWORD_SET, as_flag<&BootPassword::wStatus, 0>},
    {names::ATTR_NAME_ENCRYPTION_CONTROLLER_LOCKED, as_flag<&BootPassword::wStatus, 1>},
    {names::ATTR_NAME_ENCRYPTION_HAS_SUSPENDED_BOOT_PASSWORD, as_flag<&BootPassword::wStatus, 2>},
    {names::ATTR_NAME_ENCRYPTION_BOOT_PASSWORD_UNLOCK_ATTEMPTS, [](const BootPassword& b) { return b.wStatus >> 12; }},
};

using Passwords = payload::ENCRYPTION_PASSWORD_STATUS;
// A reply without roles publishes none of the four numbers, so a 0 that is published comes from a
// controller that has roles.
constexpr auto has_roles = [](const Passwords& p) { return p.dwNumberOfRoles != 0; };
constexpr Core::Rule<Passwords> password_rules[] = {
    {names::ATTR_NAME_ENCRYPTION_PASSWORD_UNLOCK_ATTEMPTS_REMAINING_CRYPTO,
     as_number<&Passwords::dwCryptoAttemptsRemaining>, has_roles},
    {names::ATTR_NAME_ENCRYPTION_PASSWORD_UNLOCK_ATTEMPTS_REMAINING_USER,
     as_number<&Passwords::dwUserAttemptsRemaining>, has_roles},
    {names::ATTR_NAME_ENCRYPTION_LOCKOUT_SECONDS_REMAINING_CRYPTO,
     as_number<&Passwords::dwCryptoLockoutSecondsRemaining>, has_roles},
    {names::ATTR_NAME_ENCRYPTION_LOCKOUT_SECONDS_REMAINING_USER, as_number<&Passwords::dwUserLockoutSecondsRemaining>,
     has_roles},
};

using KeyManager = payload::ENCRYPTION_KEY_MANAGER_STATUS;
// The table of retrievals and the condition on the connection status share this value, so the two
// can't drift apart.
constexpr std::uint8_t valid_key = 3;
constexpr Core::Code retrievals[] = {{0, "NOT_NEEDED"}, {1, "NEEDED"}, {2, "REQUESTED"}, {valid_key, "VALID"}};
constexpr Core::Code connections[] = {{0, "NOT_CONFIGURED"},           {1, "REDUNDANT_OK"},
                                      {2, "REDUNDANT_ONE_CONNECTION"}, {3, "REDUNDANT_NO_CONNECTION"},
                                      {4, "NOT_REDUNDANT_OK"},         {5, "NOT_REDUNDANT_NO_CONNECTION"}};
// The connection status is held back until the key is valid. With a retrieval status of 2 just
// REQUESTED is published, whatever bConnectionStatus contains.
constexpr Core::Rule<KeyManager> key_manager_rules[] = {
    {names::ATTR_NAME_ENCRYPTION_KEY_MANAGER_RETRIEVAL_STATUS, as_choice<&KeyManager::bRetreivalStatus, retrievals>},
    {names::ATTR_NAME_ENCRYPTION_KEY_MANAGER_CONNECTION_STATUS, as_choice<&KeyManager::bConnectionStatus, connections>,
     [](const KeyManager& k) { return k.bRetreivalStatus == valid_key; }},
};

using Boot = payload::ENCRYPTION_BOOT_STATUS;
// Only a complete status of exactly 1 lets the causes below through; with any other value
// dwBootStatus isn't published.
constexpr auto has_booted = [](const Boot& b) { return b.dwCompleteStatus == 1; };
// Each cause has its own bit, so several can be true at once: 0x05 reports both the connectivity
// error and the key that won't decrypt.
constexpr Core::Rule<Boot> boot_rules[] = {
    {names::ATTR_NAME_ENCRYPTION_LDRIVES_DISABLED_KEY_RETREIVAL_CONNECTIVITY_ERROR, as_flag<&Boot::dwBootStatus, 0>,
     has_booted},
    {names::ATTR_NAME_ENCRYPTION_LDRIVES_DISABLED_KEY_MISSING_FROM_QELM, as_flag<&Boot::dwBootStatus, 1>, has_booted},
    {names::ATTR_NAME_ENCRYPTION_LDRIVES_DISABLED_DEK_WONT_DECRYPT, as_flag<&Boot::dwBootStatus, 2>, has_booted},
    {names::ATTR_NAME_ENCRYPTION_LDRIVES_DISABLED_BAD_BOOT_PASSWORD, as_flag<&Boot::dwBootStatus, 3>, has_booted},
    {names::ATTR_NAME_ENCRYPTION_LDRIVES_DISABLED_IKEK_MISMATCH, as_flag<&Boot::dwBootStatus, 4>, has_booted},
};

using InitialKeys = payload::ENCRYPTION_IKEK_STATUS;
// The codes run from 0 to 13 without a gap. Anything above has no row and is left to the fallback
// in as_initial_key.
constexpr Core::Code key_states[] = {
    {0, names::ATTR_VALUE_ENCRYPTION_INITIAL_STATUS_NOT_APPLICABLE},
    {1, names::ATTR_VALUE_ENCRYPTION_INITIAL_STATUS_NEEDED_BUT_NOT_REQUESTED},
    {2, names::ATTR_VALUE_ENCRYPTION_INITIAL_STATUS_REQUESTED},
    {3, names::ATTR_VALUE_ENCRYPTION_INITIAL_STATUS_OBTAINED},
    {4, names::ATTR_VALUE_ENCRYPTION_INITIAL_STATUS_NOT_FOUND},
    {5, names::ATTR_VALUE_ENCRYPTION_INITIAL_STATUS_CONNECTION_ERROR},
    {6, names::ATTR_VALUE_ENCRYPTION_INITIAL_STATUS_KEY_MISMATCH},
    {7, names::ATTR_VALUE_ENCRYPTION_INITIAL_STATUS_KEY_NEEDS_VERIFY},
    {8, names::ATTR_VALUE_ENCRYPTION_INITIAL_STATUS_KEY_VERIFY_IN_PROGRESS},
    {9, names::ATTR_VALUE_ENCRYPTION_INITIAL_STATUS_KEY_VERIFY_FAILED},
    {10, names::ATTR_VALUE_ENCRYPTION_INITIAL_STATUS_KEY_NEEDS_CHECK_REPLICATION},
    {11, names::ATTR_VALUE_ENCRYPTION_INITIAL_STATUS_CHECK_REPLICATION},
    {12, names::ATTR_VALUE_ENCRYPTION_INITIAL_STATUS_KEY_FAILED_REPLICATION},
    {13, names::ATTR_VALUE_ENCRYPTION_INITIAL_STATUS_KEY_BEING_IMPORTED},
};
// This fixes the table and the fallback for all three key bytes, so that a rule names just its
// member. A byte of 14 is published as unknown.
template <auto Member>
constexpr auto as_initial_key = Core::as_code<Member, key_states, names::ATTR_VALUE_ENCRYPTION_INITIAL_STATUS_UNKNOWN>;
// The same table serves to publish and to clear, so a new row is covered in both cases.
constexpr Core::Rule<InitialKeys> initial_key_rules[] = {
    {names::ATTR_NAME_ENCRYPTION_INITIAL_STATUS_IKEK, as_initial_key<&InitialKeys::bIkek>},
    {names::ATTR_NAME_ENCRYPTION_INITIAL_STATUS_IKEK_RESET, as_initial_key<&InitialKeys::bIkekReset>},
    {names::ATTR_NAME_ENCRYPTION_INITIAL_STATUS_IKEK_CONTROLLER_KEY, as_initial_key<&InitialKeys::bControllerKey>},
};

using Features = payload::ENCRYPTION_AVAILABLE_FEATURES;
// The table is also run over a record with all bits set, for controllers that can't list their
// features. A row added here therefore turns true on those as well.
constexpr Core::Rule<Features> feature_rules[] = {
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_CONFIGURABLE_USER_ROLES, as_flag<&Features::dwFeatures, 0>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_PASSWORD_RECOVERY_USER_ROLE, as_flag<&Features::dwFeatures, 1>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_USERS, as_flag<&Features::dwFeatures, 2>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_FIRMWARE_LOCK, as_flag<&Features::dwFeatures, 3>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_ENCRYPTION_DISABLE, as_flag<&Features::dwFeatures, 4>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_ALLOW_PLAINTEXT_VOLUMES, as_flag<&Features::dwFeatures, 5>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_REMOTE_MODE, as_flag<&Features::dwFeatures, 6>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_LOCAL_MODE, as_flag<&Features::dwFeatures, 7>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_LOCAL_EXPRESS, as_flag<&Features::dwFeatures, 8>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_DESTRUCTIVE_ENCODE, as_flag<&Features::dwFeatures, 9>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_ENCODE, as_flag<&Features::dwFeatures, 10>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_DATA_REKEY, as_flag<&Features::dwFeatures, 11>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_DRIVE_REKEY, as_flag<&Features::dwFeatures, 12>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_MASTER_KEY_REKEY, as_flag<&Features::dwFeatures, 13>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_VOLATILE_KEYS, as_flag<&Features::dwFeatures, 14>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_LOCAL_KEY_CACHE, as_flag<&Features::dwFeatures, 15>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_BOOT_PASSWORD, as_flag<&Features::dwFeatures, 16>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_BOOT_TIME_REMOTE_AUTH, as_flag<&Features::dwFeatures, 17>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_CRYPTO_ERASE, as_flag<&Features::dwFeatures, 18>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_IMPORT_FOREIGN_KEYS, as_flag<&Features::dwFeatures, 19>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_PAUSE_RESUME_BOOT_PASSWORD, as_flag<&Features::dwFeatures, 20>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_KEY_MANAGER_CONVERSION, as_flag<&Features::dwFeatures, 21>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_RETURN_TO_FACTORY, as_flag<&Features::dwFeatures, 22>},
    {names::ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_DISABLE_ENCRYPTION_ON_UNIT, as_flag<&Features::dwFeatures, 23>},
};

/// The question that helps someone who lost a password; empty when there is none, or no answer.
std::string recovery_question(Schema::ArrayController& controller, OperationReturn& result) {
  // The reply ends with this function, so the text is copied into a string of its own. Whether the
  // question was answered shows in result, not in the text.
  const auto reply = ask<SetEncryptionRecoveryParamsTrait>(controller, result);
  return std::string(field_text(reply.part<payload::ENCRYPTION_PASSWORD_RECOVERY>(0).bQuestion));
}

}  // namespace

// Only the boot password question is handed to require and can make the controller unfit for
// changes. The outcome of the others stays in the local result, so their failure doesn't reach the
// caller. What has been published so far steers the later questions, which is why the order
// matters.
void publishEncryptionQueries(const ControllerReplies& replies) {
  Schema::ArrayController& controller = replies.controller;
  const auto is = [&](std::string_view name) { return controller.hasAttributeAndIsTrue(name); };
  // This comes from the identify reply and isn't changed by any answer below, so reading it once
  // is enough.
  const bool standalone = is(names::ATTR_NAME_ENCRYPTION_STANDALONE_MODE_ENABLED);
  OperationReturn result;

  // Which question marks a controller that was set up with one button isn't known, so none counts as such.
  controller.PublishFlag(names::ATTR_NAME_ENCRYPTION_ONE_BUTTON_MODE, false);
  // The error is published only when it is found, so one from an earlier read has to go first.
  controller.Clear(names::ATTR_NAME_ENCRYPTION_ONE_BUTTON_MODE_SETUP_ERROR);
  if (is(names::ATTR_NAME_ENCRYPTION_RECOVERY_PARAMS_SET)) {
    // The text isn't needed here, just whether the question was answered. As nothing was asked
    // before, result speaks of this question alone.
    recovery_question(controller, result);
    const bool complete =
        is(names::ATTR_NAME_ENCRYPTION_ENABLED) && standalone && is(names::ATTR_NAME_ENCRYPTION_LOCAL_KEK_SET) &&
        !is(names::ATTR_NAME_ENCRYPTION_BOOT_PASSWORD_SET) && !is(names::ATTR_NAME_ENCRYPTION_FW_LOCKED);
    // An unanswered question proves nothing about the setup, so the error needs an answer as well
    // as an incomplete state.
    if (result && !complete) controller.PublishFlag(names::ATTR_NAME_ENCRYPTION_ONE_BUTTON_MODE_SETUP_ERROR, true);
  }

  // Persistence is published only under two conditions, so the attribute starts out cleared and
  // stays so when the question fails.
  controller.Clear(names::ATTR_NAME_ENCRYPTION_LOCAL_KEY_CACHE_PERSISTENT);
  // The reply is opened only if there is an answer.
  if (const auto key_cache = ask<SenseEncryptionLocalKEKCacheAttributesTrait>(controller, result)) {
    Core::publish(controller, *key_cache, key_cache_rules);
    // Whether keys persist is told just for a cache that exists on a controller that isn't
    // standalone.
    if (has_key_cache(*key_cache) && !standalone)
      controller.PublishFlag(names::ATTR_NAME_ENCRYPTION_LOCAL_KEY_CACHE_PERSISTENT,
                             bit<&KeyCache::dwFlags, 1>(*key_cache));
  }

  // The text names the question in the stored failure. Only the first failure is kept, and the
  // read goes on either way.
  replies.require("Encryption Boot Password Status",
                  ask<SenseEncryptionBootPasswordStatusTrait>(controller, boot_password_rules));
  ask<SenseEncryptionPasswordStatusTrait>(controller, password_rules, result);
  ask<SenseEncryptionKeyManagerStatusTrait>(controller, key_manager_rules, result);
  ask<SenseEncryptionBootStatusTrait>(controller, boot_rules, result);
  // Initial keys matter only with encryption on and outside standalone mode. Otherwise the
  // question is skipped, and the states are cleared so that none remains from a time when the
  // controller was set up differently.
  if (is(names::ATTR_NAME_ENCRYPTION_ENABLED) && !standalone)
    ask<SenseEncryptionIKEKStatusTrait>(controller, initial_key_rules, result);
  else
    Core::clear(controller, initial_key_rules);

  // This attribute says whether the controller can list its features one by one, and just such a
  // controller is asked.
  if (is(names::ATTR_NAME_ENCRYPTION_FEATURE_BREAKOUT_SUPPORTED)) {
    ask<SenseEncryptionFeaturesAttributesTrait>(controller, feature_rules, result);
  } else {  // it has all of them
    // A made-up reply goes through the same rules as a real one, so both ways publish the same
    // attributes; here all 24 come out true.
    Features all{};
    all.dwFeatures = 0xFFFFFFFF;
    Core::publish(controller, all, feature_rules);
  }

  controller.Clear(names::ATTR_NAME_ENCRYPTION_RECOVERY_QUESTION);
  // Unlike the first time, the question is asked even if no recovery parameters are set, and now
  // its text is what counts.
  controller.Publish(names::ATTR_NAME_ENCRYPTION_RECOVERY_QUESTION, recovery_question(controller, result));
}

}  // namespace Operations
