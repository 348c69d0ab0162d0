// What a RAID controller tells of its cache, modes, encryption and settings, and what becomes of it.
#include "storage/flash/flash_filters.hpp"
#include "storage/schema/controller_quirks.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;
using namespace told;
using simulator::Fault;

/// Why the controller, or a device below it, can't be flashed now.
std::string refusal(Core::Device& controller) {
  // Asks the general check of the controller's state first, and only if that has no objection
  // looks for a reason against the firmware operation. The order decides which reason is seen when
  // both apply.
  if (const auto reason = Operations::controllerStatus.refusal(controller))
    return reason->getValueFor(ATTR_NAME_UNAVAILABLE_REASON);
  const auto& reasons = controller.unavailableOperationReasons();
  const auto reason = reasons.find(OPERATION_WRITE_FLASH_ARRAY_CONTROLLER_FIRMWARE);
  return reason != reasons.end() ? reason->second.getValueFor(ATTR_NAME_UNAVAILABLE_REASON) : "";
}

// Makes the controller one that can encrypt. Without this, its encryption state bits and answers
// would not be looked at.
void encrypts(KestroArray& controller) { identity(controller).pbFeaturesSupported[8] = 1; }

// Takes both a page that tells of the ability and a mode that says it is in use. The two mode bits
// stand for a controller password and for master keys, which have separate questions.
void manages_drives(KestroArray& controller) {
  add<payload::SENSE_FEATURE_PAGE_11_COMMAND_SUB_PAGE_1_MANAGED_SED>(controller, {.bFeatureFlags = 3});
  identity(controller).dwManagedSEDModeStatus = 0b1001;
}

// Each case makes one thing stand out and checks two results: the attribute that tells of it, and
// the reason why flashing is refused. The first cases are the counterpart, with features that are
// present but in good order and so give no reason.
TEST(ControllerFeatures, DecideWhetherItCanBeFlashed) {
  // A cache that is disabled, with the code that says why. The code decides about flashing: 2 only
  // asks for a reboot, whereas 0, 17 and 18 make the controller unfit.
  const auto disabled = [](std::uint16_t code) {
    return [=](KestroArray& c) {
      cache_of(c).dwStatus = 2;
      cache_of(c).wCacheDisableCode = code;
    };
  };
  // The version is read from the configuration of a logical drive, so there has to be one, and it
  // needs an assigned drive. 20 is the last version that is accepted and 21 the first that isn't.
  const auto set_up_by = [](std::uint8_t version) {  // of the tool that made its logical drive
    return [=](KestroArray& c) {
      identity(c).bConfiguredLogicalDrives = 1;
      auto& drive = c.tells<payload::LOGICAL_DRIVE_CONFIG>(drive_configuration);
      drive.wAssignedDrives = 1;
      drive.bKVTScratchPadConfigModMajorVer = version;
    };
  };
  const struct {
    Told told;
    std::string_view attribute, value, reason;
  } cases[] = {
      {{}, ATTR_NAME_CONTROLLER_STATE, "", ""},
      {[](KestroArray& c) { encrypts(c); }, ATTR_NAME_ENCRYPTION_CONTROLLER_LOCKED, "FALSE", ""},
      {[](KestroArray& c) { manages_drives(c); }, ATTR_NAME_CONTROLLER_MANAGED_SED_WAITING_ON_CONTROLLER_PASSWORD,
       "FALSE", ""},
      {disabled(2), ATTR_NAME_CACHE_STATE, "DISABLED_REQUIRES_REBOOT", ""},

      {[](KestroArray& c) {
         // The lock bit belongs to encryption, so the ability is set along with it.
         encrypts(c);
         identity(c).dwEncryptionStatus = 1 << 14;
       },
       ATTR_NAME_ENCRYPTION_FW_LOCKED, "TRUE", ATTR_VALUE_UNAVAILABLE_REASON_ENCRYPTION_FW_LOCKED},
      {[](KestroArray& c) {
         // This lock isn't in the identity but in the answer to question 6, whose status 2 means
         // locked.
         encrypts(c);
         c.tells<payload::ENCRYPTION_BOOT_PASSWORD_STATUS>(encryption, 6).wStatus = 2;
       },
       ATTR_NAME_ENCRYPTION_CONTROLLER_LOCKED, "TRUE", ATTR_VALUE_UNAVAILABLE_REASON_ENCRYPTION_CONTROLLER_LOCKED},
      {[](KestroArray& c) {
         // The status under number 2 tells that the controller still waits for its password, which
         // has a reason of its own instead of the general one.
         manages_drives(c);
         c.tells<payload::SED_MANAGEMENT_STATUS>(managed_drives, 2).dwStatus = 1;
       },
       ATTR_NAME_CONTROLLER_MANAGED_SED_WAITING_ON_CONTROLLER_PASSWORD, "TRUE",
       ATTR_VALUE_UNAVAILABLE_REASON_MANAGED_SED_WAITING_ON_CONTROLLER_PASSWORD},
      {[](KestroArray& c) { identity(c).dwExtraControllerFlags = 1u << 28; }, ATTR_NAME_CONTROLLER_STATE,
       "DIRTY_CACHE_NEEDS_FIRMWARE_DOWNGRADE", ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK},
      {[](KestroArray& c) { identity(c).dwEvenMoreControllerFlags = 1 << 8; }, ATTR_NAME_CONTROLLER_STATE,
       "UNSUPPORTED_ZMR_MODE", ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK},
      {set_up_by(20), ATTR_NAME_CONTROLLER_STATE, "", ""},
      {set_up_by(21), ATTR_NAME_CONTROLLER_STATE, "NEED_UPDATED_STORAGEMOD_VERSION",
       ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK},
      {[](KestroArray& c) { identity(c).bCurrentControllerMode = 2; }, ATTR_NAME_CONTROLLER_STATE,
       "UNSUPPORTED_CONTROLLER_MODE", ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK},
      {disabled(0), ATTR_NAME_CONTROLLER_STATE, "CACHE_PROBLEM",
       ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK},
      {disabled(17), ATTR_NAME_CONTROLLER_STATE, "CACHE_PROBLEM",
       ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK},
      {disabled(18), ATTR_NAME_CONTROLLER_STATE, "CACHE_PROBLEM",
       ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK},
      {[](KestroArray& c) { cache_of(c).dwStatus = 1 << 19; }, ATTR_NAME_CONTROLLER_STATE,
       "INCOMPATIBLE_CACHE_MODULE_ATTACHED", ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK},
  };
  for (const auto& [told, attribute, value, reason] : cases) {
    // A fresh machine for every case, so that nothing told in one is left for the next.
    const Machine machine{"controller"};
    const auto root = read(machine, told);
    Core::Device& controller = *root->children().front();
    EXPECT_EQ(value_of(controller, attribute), value) << attribute;
    EXPECT_EQ(refusal(controller), reason) << attribute << " " << value;
  }
}

// Separates the questions whose failure makes the state of the controller unknown from those that
// merely leave a value out. A failure of the second kind must not keep the firmware from being
// flashed.
TEST(ControllerFeatures, ThatCannotBeReadCountOnlyWhereTheStateOfTheControllerDoes) {
  const auto state_after = [](std::uint8_t opcode) {
    const Machine machine{"controller"};
    // The count of 100 lets repeated attempts fail too, so that a retry can't hide the failure.
    machine->traffic.disturb(Fault::failed, simulator::bmic(opcode), 100);
    // Without a power mode the question about it might not be asked, and the check for it would
    // then prove nothing.
    const auto root =
        read(machine, [](KestroArray& c) { identity(c).pbFeaturesSupported[10] = 1; });  // it has a power mode
    return value_of(*root->children().front(), ATTR_NAME_CONTROLLER_STATE);
  };
  for (const std::uint8_t opcode : {subsystem, cache, parameters, surface_analysis, idle_checks})
    EXPECT_EQ(state_after(opcode), "CONTROLLER_COMMUNICATION_ERROR") << int{opcode};
  // Power is only informative, so the state has no objection to tell.
  for (const std::uint8_t opcode : {board_power, power_mode}) EXPECT_EQ(state_after(opcode), "") << int{opcode};
}

// A logical drive of version 21 makes the controller unfit. Reading must not stop there: the task
// that is running and the mode it will have after a restart are still told.
TEST(ControllerFeatures, AreToldAsFarAsTheyCountOfAControllerThatIsNotFitForUse) {
  const auto told = [](KestroArray& c) {
    identity(c).dwYetMoreControllerFlags = 1 << 20 | 1 << 25;  // can pass its drives on
    identity(c).dwFixedStructureLength = 1024;
    identity(c).dwExtraControllerFlags = 1 << 5;
    identity(c).wTaskFlags = 1 << 10;
    identity(c).bConfiguredLogicalDrives = 1;
    auto& drive = c.tells<payload::LOGICAL_DRIVE_CONFIG>(drive_configuration);
    drive.wAssignedDrives = 1;
    drive.bKVTScratchPadConfigModMajorVer = 21;
    // Bit 3 is the stored setting for passing drives on, and as it isn't in effect yet it shows up
    // as the pending mode HBA.
    c.tells<payload::CONTROLLER_PARAMETERS>(parameters).bNVRAMFlags = 1 << 3;
  };
  check({{told,
          {{ATTR_NAME_CONTROLLER_STATE, "NEED_UPDATED_STORAGEMOD_VERSION"},
           {ATTR_NAME_PMS_RUNNING, "TRUE"},
           {ATTR_NAME_PENDING_CONTROLLER_MODE, "HBA"}}}});
}

// A question on which the permission to flash depends must not be skipped silently. If it isn't
// answered, whatever the fault, the controller counts as not fit, since the obstacle it might have
// told of can't be ruled out.
TEST(ControllerFeatures, ShutTheGateThatTheyStandAtWhenTheyAreNotTold) {
  // Says by a page that firmware can be activated while running, which leads to the status being
  // asked under number 3.
  const auto activates = [](KestroArray& c) {
    add<payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_6_OFA>(c, {.bOFASupport = 3});
    c.tells<payload::OFA_INITIATE_STATUS_DATA>(activation, 3).bCurrentStatus = 0xFF;
  };
  const auto has_logical_drive = [](KestroArray& c) { identity(c).bConfiguredLogicalDrives = 1; };
  // Pairs the setup that makes a question necessary with the command code and number by which to
  // recognize it.
  const struct {
    Told told;
    std::uint8_t opcode;
    std::uint32_t index;
  } questions[] = {{activates, features, 0xFFFF0000},
                   {activates, activation, 3},
                   {encrypts, encryption, 6},
                   {manages_drives, managed_drives, 2},
                   {has_logical_drive, drive_configuration, 0}};
  for (const auto& [told, opcode, index] : questions)
    for (const Fault fault : {Fault::refused, Fault::timed_out, Fault::failed, Fault::not_ready}) {
      SCOPED_TRACE(testing::Message() << std::hex << int{opcode} << ", fault " << static_cast<int>(fault));
      const Machine machine{"controller"};
      // Compares the code and the big-endian number that starts at byte 2 of the command block.
      // The code alone would be too coarse: questions with the same code and another number have
      // to be answered, or the failure could come from one of them.
      const auto question = [&, code = opcode, number = index](const simulator::Passage& passage) {
        return simulator::bmic(code)(passage) && record_at<be32>(passage.block, 2) == number;
      };
      machine->traffic.disturb(fault, question, 1000);
      const auto root = read(machine, told);
      Core::Device& controller = *root->children().front();
      EXPECT_EQ(refusal(controller), ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK);
      EXPECT_EQ(value_of(controller, ATTR_NAME_CONTROLLER_STATE), "CONTROLLER_COMMUNICATION_ERROR");
      // The idle checks come late in the reading, so a single question about them shows that it
      // went on after the failure and wasn't started over.
      EXPECT_EQ(asked(machine, idle_checks).size(), 1) << "it is read to its end";
    }
}

// Three bits of the status word work together: bit 0 for configured, bit 1 for disabled, and bit 2
// for disabled permanently. 0b110 and 0b010 therefore differ in one word only, while 0b011 is OK
// in spite of being disabled.
TEST(ControllerFeatures, TellTheStateOfTheCache) {
  check({
      {{},
       {{ATTR_NAME_CACHE_STATUS, "NOT_CONFIGURED"},
        {ATTR_NAME_CACHE_STATE, ""},
        {ATTR_NAME_CACHE_DISABLED, "FALSE"},
        {ATTR_NAME_CACHE_STATE_DISABLE_CODE, ""},
        {ATTR_NAME_NO_BATTERY_WRITE_CACHE, "DISABLED"}}},
      {[](KestroArray& c) {
         // Code 33 is known in both places, to the state and to the list of codes.
         cache_of(c).dwStatus = 0b110;
         cache_of(c).wCacheDisableCode = 33;
       },
       {{ATTR_NAME_CACHE_STATUS, "PERMANENTLY_DISABLED"},
        {ATTR_NAME_CACHE_STATE, "DISABLED_CABLE_ERROR"},
        {ATTR_NAME_CACHE_STATE_DISABLE_CODE, "CABLE_TO_BACKUP_SOURCE_ERROR"}}},
      {[](KestroArray& c) {
         // Code 34 has a state of its own, but the list of codes doesn't name it and falls back to
         // unknown.
         cache_of(c).dwStatus = 0b010;
         cache_of(c).wCacheDisableCode = 34;
       },
       {{ATTR_NAME_CACHE_STATUS, "TEMPORARILY_DISABLED"},
        {ATTR_NAME_CACHE_STATE, "DISABLED_RUN_PLQ"},
        {ATTR_NAME_CACHE_STATE_DISABLE_CODE, "UNKNOWN_OR_DEPRECATED"}}},
      {[](KestroArray& c) { cache_of(c).dwStatus = 0b011; },  // configured, so that the reason doesn't count
       {{ATTR_NAME_CACHE_STATUS, "OK"},
        {ATTR_NAME_CACHE_STATE, ""},
        {ATTR_NAME_CACHE_DISABLED, "TRUE"},
        {ATTR_NAME_STATUS, "OK"}}},
      {[](KestroArray& c) {  // the wrong board, but with data for a logical drive
         // The logical drive is needed, since data left in the cache matters only if it belongs to
         // one. The controller's status stays OK all the same.
         identity(c).bConfiguredLogicalDrives = 1;
         cache_of(c).dwStatus = 0b010;
         cache_of(c).bDetailedVestrimoHardwareStatus[2] = 1;
       },
       {{ATTR_NAME_CACHE_STATE, "DISABLED_DIRTY_QUORTEL_CACHE"}, {ATTR_NAME_STATUS, "OK"}}},
      {[](KestroArray& c) {  // no operations on the cache
         // With this flag the general cache attributes lose their values, but a possible loss of
         // data still has to be reported as the state.
         identity(c).dwExtraControllerFlags = identity(c).dwExtraControllerFlags | 1 << 7;
         cache_of(c).dwStatus = 0b11010;
       },
       {{ATTR_NAME_CACHE_STATUS, ""},
        {ATTR_NAME_CACHE_DISABLED, ""},
        {ATTR_NAME_CACHE_STATE, "ERROR_POSSIBLE_DATA_LOSS_FROM_LOW_BATT"},
        {ATTR_NAME_TRANSFORMATION_CACHE_SIZE_KB, "0"}}},
  });
}

// The charged batteries are a mask: 3 means that both of two are charged, and 1 that one is
// missing. A failure outweighs this, so charged 3 with failed 0x8005 is FAILED. The list of
// failures gives bit numbers, which makes 0x8000 battery 15.
TEST(ControllerFeatures, TellTheStateOfTheBatteries) {
  const auto batteries = [](std::uint16_t charged, std::uint16_t failed = 0, std::uint32_t length = 228) {
    return [=](KestroArray& c) {
      auto& told = cache_of(c);
      // The battery attributes appear only with a board; the default controller, which has none,
      // tells neither count nor status.
      told.bBoardPresent = 1;
      told.wBatteryCount = 2;
      told.wBatteryStatus = charged;
      told.wFailedBatteries = failed;
      // A length of 228 ends before the installed batteries, so the count of 2 is compared with
      // the mask. One byte more brings them in: just battery 0 is installed, and mask 1 is then
      // complete.
      told.dwFixedStructureLength = length;
      told.wInstalledBatteries = 1;
    };
  };
  check({
      {{}, {{ATTR_NAME_BATTERY_PACK_COUNT, ""}, {ATTR_NAME_BATTERY_STATUS, ""}}},
      {batteries(3), {{ATTR_NAME_BATTERY_PACK_COUNT, "2"}, {ATTR_NAME_BATTERY_STATUS, "OK"}}},
      {batteries(1), {{ATTR_NAME_BATTERY_STATUS, "NOT_FULLY_CHARGED"}}},
      {batteries(1, 0, 229), {{ATTR_NAME_BATTERY_STATUS, "OK"}}},
      {batteries(3, 0x8005), {{ATTR_NAME_BATTERY_STATUS, "FAILED"}}},
      {batteries(0, 0x8000), {{ATTR_NAME_BATTERY_FAILED_LIST, "15"}}},
  });
}

// The share of writes may not exceed the part of the memory that a battery backs, and shares go in
// steps of 5 percent. The cases cover the split offered by default, the one that is in use, and
// one that was overridden.
TEST(ControllerFeatures, TellHowTheCacheIsShared) {
  // A shift of 35 acts as 3, so 1000 becomes 8000 KB, or 16000 blocks of 512 bytes. Backed are
  // (1000 - 333) * 8 = 5336 KB, which is 66.7 percent and gives 65 for writes. More unbacked
  // memory than there is in total yields 0 instead of a huge number.
  const auto sizes = [](std::uint16_t total, std::uint16_t not_backed, std::uint8_t shift = 0) {
    return [=](KestroArray& c) {
      cache_of(c).wTotalMemorySize = total;
      cache_of(c).wNonBatteryBackedMemorySize = not_backed;
      cache_of(c).bMemorySizeShiftFactor = shift;
    };
  };
  // The ratio comes from the percentages if there are any, so 33 and 67 are rounded to 35_65.
  // Otherwise it comes from the sizes: 1 of 3 is 33.3 percent and rounded the same way. A total of
  // 0 must not be divided by and leads to 100_0.
  const auto shares = [](std::uint16_t read, std::uint16_t write, std::uint16_t total, std::uint8_t percent_read = 0,
                         std::uint8_t percent_write = 0) {
    return [=](KestroArray& c) {
      // The sizes in use count once there is a logical drive; before that the default ratio is
      // told.
      identity(c).bConfiguredLogicalDrives = 1;
      cache_of(c).wReadCacheSize = read;
      cache_of(c).wWriteCacheSize = write;
      cache_of(c).wTotalMemorySize = total;
      cache_of(c).bPercentReadCache = percent_read;
      cache_of(c).bPercentWriteCache = percent_write;
    };
  };
  check({
      {sizes(1000, 333, 35),  // shifted by 3
       {{ATTR_NAME_CACHE_SIZE_TOTAL, "16000"},
        {ATTR_NAME_CACHE_SIZE_TOTAL_KB, "8000"},
        {ATTR_NAME_CACHE_SIZE_TOTAL_BBBWC_KB, "5336"},
        {ATTR_NAME_CACHE_SIZE_READ, ""},
        {ATTR_NAME_CACHE_MEMORY_NOT_FULLY_BATTERY_BACKED, "TRUE"},
        {ATTR_NAME_CACHE_RATIO_MAX_WRITE_PERCENT, "65.000000"},
        {ATTR_NAME_DEFAULT_CACHE_RATIO, "ATTR_VALUE_CACHE_RATIO_35_65"},
        {ATTR_NAME_CACHE_RATIO, "35_65"}}},
      {sizes(100, 0),
       {{ATTR_NAME_CACHE_HAS_BBWC, "TRUE"},
        {ATTR_NAME_CACHE_MEMORY_NOT_FULLY_BATTERY_BACKED, "FALSE"},
        {ATTR_NAME_CACHE_RATIO, "50_50"}}},
      {sizes(0, 0), {{ATTR_NAME_CACHE_HAS_BBWC, "FALSE"}, {ATTR_NAME_CACHE_RATIO, "100_0"}}},
      {sizes(100, 200),  // that can't be
       {{ATTR_NAME_CACHE_SIZE_TOTAL_BBBWC, "0"},
        {ATTR_NAME_CACHE_HAS_BBWC, "FALSE"},
        {ATTR_NAME_CACHE_RATIO, "100_0"}}},
      {shares(0, 0, 10, 33, 67), {{ATTR_NAME_CACHE_RATIO, "35_65"}}},
      {shares(1, 2, 3), {{ATTR_NAME_CACHE_RATIO, "35_65"}, {ATTR_NAME_CACHE_SIZE_WRITE, "4"}}},
      {shares(1, 2, 0), {{ATTR_NAME_CACHE_RATIO, "100_0"}}},
      {[&](KestroArray& c) {  // a part for reads and one for writes, and no total
         // Of 1000 only 750 are backed, hence the limit of 75 percent. The flag set next replaces
         // the total by separate sizes, so the read part is told even without a logical drive.
         sizes(1000, 250)(c);
         identity(c).dwEvenMoreControllerFlags = 1 << 13;
         cache_of(c).wReadCacheSize = 300;
       },
       {{ATTR_NAME_CACHE_SIZE_TOTAL, ""},
        {ATTR_NAME_CACHE_SIZE_READ_KB, "300"},
        {ATTR_NAME_CACHE_RATIO_MAX_WRITE_PERCENT, "75.000000"}}},
      {[](KestroArray& c) {
         // The top bit says that the split was overridden. 1024 and 3072 MiB are a quarter and
         // three quarters, and 1024 MiB are 1048576 KiB. The case after this has the bit but no
         // sizes, so there is no ratio to tell.
         cache_of(c).dwStatus = 1u << 31;
         cache_of(c).wOverriddenPostedReadMemoryMiB = 1024;
         cache_of(c).wOverriddenPostedWriteMemoryMiB = 3072;
       },
       {{ATTR_NAME_CACHE_RATIO_OVERRIDDEN, "25_75"}, {ATTR_NAME_CACHE_READ_OVERRIDDEN_KIB, "1048576"}}},
      {[](KestroArray& c) { cache_of(c).dwStatus = 1u << 31; }, {{ATTR_NAME_CACHE_RATIO_OVERRIDDEN, ""}}},
  });
}

// The quirks are looked up in a table that can be changed at run time. The same controller is
// therefore read before and after the table names its model, and any difference between the two
// has to come from the table.
TEST(ControllerFeatures, DependOnTheQuirksOfAFewModels) {
  using Schema::ControllerQuirk;
  // 50000 KB of memory are 100000 blocks of 512 bytes, deliberately more than the 65535 to which
  // one of the quirks limits the size.
  const Told transforms = [](KestroArray& c) {
    identity(c).bControllerFlags = 4;
    cache_of(c).wTotalMemorySize = 50000;
    cache_of(c).bBoardPresent = 1;
    cache_of(c).wBatteryCount = 1;
    cache_of(c).wBatteryStatus = 1;
  };
  const std::string_view model = "ATTR_VALUE_CONTROLLER_NAME_ZANTRO_9005_028F_9005_0800";
  const auto check_each = [&](bool with_quirk) {
    // Picks the expected value for the current round, so that both rounds share one list and can't
    // drift apart.
    const auto either = [&](std::string_view with, std::string_view without) { return with_quirk ? with : without; };
    check({{transforms,
            {{ATTR_NAME_CONTROLLER_STATE, either("BALMORVEN_204_FIRMWARE_NEEDS_UPGRADE", "")},
             {ATTR_NAME_ENCRYPTION_CONFIG_LOCKOUT, either("TRUE", "")},
             {ATTR_NAME_SURFACE_ANALYSIS_REQUIRES_FW_UPDATE, either("TRUE", "FALSE")},
             {ATTR_NAME_TRANSFORMATION_CACHE_SIZE, either("65535", "100000")},
             {ATTR_NAME_CACHE_RATIO, either("", "50_50")}},
            "firmware=2.04"}});
  };
  // Has to run before the table is changed, as it shows what the controller tells without quirks.
  check_each(false);
  // A copy, kept because controllerQuirks() gives access to the one table that is used everywhere.
  const auto known = Schema::controllerQuirks();
  // An entry with a version applies to older firmware only: 2.04 is below 2.05f and affected,
  // while 2.05 itself no longer is. The other entries have no such limit in the table.
  Schema::controllerQuirks() = {{model, ControllerQuirk::firmware_204_unfit},
                                {model, ControllerQuirk::settings_locked_unencrypted},
                                {model, ControllerQuirk::surface_analysis_needs_update, 2.05f},
                                {model, ControllerQuirk::small_transformations, 2.05f},
                                {model, ControllerQuirk::no_cache_ratio}};
  check_each(true);
  // The first firmware without these quirks, to check that the limit itself is excluded.
  check({{transforms,
          {{ATTR_NAME_CONTROLLER_STATE, ""},
           {ATTR_NAME_SURFACE_ANALYSIS_REQUIRES_FW_UPDATE, "FALSE"},
           {ATTR_NAME_TRANSFORMATION_CACHE_SIZE, "100000"}},
          "firmware=2.05"}});
  // Restores the table, or the quirks would stay in force for later tests in this process.
  Schema::controllerQuirks() = known;
}

TEST(ControllerFeatures, TellHowItReachesItsDrivesAndWhatItKnowsOfThem) {
  using Connectivity = payload::SENSE_FEATURE_PAGE_5_CONNECTIVITY_SUB_PAGE_1;
  using Drives = payload::SENSE_FEATURE_PAGE_6_DRIVE_SUB_PAGE_1;
  // The same page for two controllers: the ability is TRUE only for the one with the given pci
  // identity, so the page alone isn't enough.
  const auto authenticates = [](KestroArray& c) { add<Drives>(c, {.bFlags3 = 1}); };
  check({
      {[](KestroArray& c) {  // a short page
         // Cut after one byte, so that bFlags counts and bFlags2 doesn't. The connector names stay
         // FALSE and the rate limit has no value, although the bits for them were set.
         add<Connectivity>(c, {.bFlags = 1, .bFlags2 = 3}, 1);
         add<Drives>(c, {.bFlags2 = 0x50});
       },
       {{ATTR_NAME_DUAL_DOMAIN_ENABLED, "TRUE"},
        {ATTR_NAME_MULTI_PATH_SUPPORTED, "TRUE"},
        {ATTR_NAME_LONG_BOX_CONNECTOR_NAME_SUPPORTED, "FALSE"},
        {ATTR_NAME_CONTROLLER_PORT_RATE_LIMIT_DEFAULT, ""},
        {ATTR_NAME_SED_INFO_SUPPORTED, "TRUE"},
        {ATTR_NAME_DRIVE_LONG_PRODUCT_ID_SUPPORT, "TRUE"},
        {ATTR_NAME_GREATER_THAN_2TIB_PHYSICAL_DRIVES_SUPPORTED, "FALSE"}}},
      {[](KestroArray& c) {
         // The full page, in which a default limit of 11 is told as 12G, and the bitmap as a plain
         // number.
         add<Connectivity>(c, {.bFlags2 = 2, .bHighRateLimitDefault = 11, .bSupportedHighRateBitmap = 31});
       },
       {{ATTR_NAME_CONTROLLER_PORT_RATE_LIMIT_DEFAULT, "12G"}, {ATTR_NAME_CONTROLLER_PORT_RATE_LIMIT_BITMAP, "31"}}},
      {[](KestroArray& c) {  // one without feature pages
         // Older controllers tell the same by flags of the identity. The structure has to be long
         // enough to reach these words, hence the length of 1024.
         identity(c).dwFixedStructureLength = 1024;
         identity(c).dwEvenMoreControllerFlags = 1 << 9;
         identity(c).dwExtraControllerFlags = 1 << 15;
       },
       {{ATTR_NAME_GREATER_THAN_2TIB_PHYSICAL_DRIVES_SUPPORTED, "TRUE"},
        {ATTR_NAME_LONG_CONNECTOR_NAMES_SUPPORTED, "TRUE"},
        {ATTR_NAME_SED_INFO_SUPPORTED, ""}}},
      {authenticates, {{ATTR_NAME_DRIVE_AND_CARRIER_AUTHENTICATION_SUPPORT, "TRUE"}}, "pci=103C:323A:103C:324A"},
      {authenticates, {{ATTR_NAME_DRIVE_AND_CARRIER_AUTHENTICATION_SUPPORT, "FALSE"}}},
  });
}

// The data about backup power lies in the answer about the cache, but whether it means anything is
// told by a feature page. Without the page even a valid status of 3 has to remain untold.
TEST(ControllerFeatures, TellWhatBacksTheCache) {
  using Page = payload::SENSE_FEATURE_PAGE_1_CACHE_SUB_PAGE_1;
  const auto backup = [](KestroArray& c) {
    // Filled in completely, so that the first case shows values being held back and not values
    // that are absent.
    cache_of(c).bBackupPowerStatus = 3;
    cache_of(c).wTotalNumberOfBackups = 16;
    cache_of(c).wBackupHardwareError = 6;
    // Two separate bits: the lowest, for being enabled, is clear, and the next, for being set, is
    // not. So 2 gives FALSE for the one and TRUE for the other.
    cache_of(c).bGreenBackupFlags = 2;
  };
  check({
      {backup, {{ATTR_NAME_BACKUP_POWER_STATUS, ""}}},
      {[&](KestroArray& c) {
         backup(c);
         add<Page>(c, {.bFlags = 1 << 4 | 1 << 2});
       },
       {{ATTR_NAME_BACKUP_POWER_STATUS, "CHARGED"},
        {ATTR_NAME_TOTAL_NUMBER_OF_BACKUPS, "16"},
        {ATTR_NAME_BACKUP_HARDWARE_ERROR, "REGION_ERROR"},
        {ATTR_NAME_GREEN_BACKUP_PRESERVATION_ENABLE, "FALSE"},
        {ATTR_NAME_GREEN_BACKUP_PRESERVATION_SET, "TRUE"}}},
      {[](KestroArray& c) {
         add<Page>(c, {.bFlags = 1 << 4});
         // An error outside the known codes still has to be reported, so it becomes an unknown
         // error instead of none.
         cache_of(c).wBackupHardwareError = 0x100;
       },
       {{ATTR_NAME_BACKUP_HARDWARE_ERROR, "UNKNOWN_ERROR"}}},
  });
}

TEST(ControllerFeatures, TellHowItIsWired) {
  using Page = payload::SENSE_FEATURE_PAGE_5_CONNECTIVITY_SUB_PAGE_1;
  // Takes the length apart from the page, so that a case can set bits beyond the end and expect
  // them to be ignored.
  const auto with_page = [](Page page, std::size_t length) { return [=](KestroArray& c) { add(c, page, length); }; };
  // Without a page the wiring is told by the identity. Dual domain can be in use there without
  // counting as supported, so neither of the two may be derived from the other.
  check({{[](KestroArray& c) {
            identity(c).pbFeaturesSupported[1] = 1 << 7;
            identity(c).dwExtraControllerFlags = identity(c).dwExtraControllerFlags | 1 << 15;
          },
          {{ATTR_NAME_DUAL_DOMAIN_SUPPORTED, "FALSE"},
           {ATTR_NAME_DUAL_DOMAIN_ENABLED, "TRUE"},
           {ATTR_NAME_LONG_CONNECTOR_NAMES_SUPPORTED, "TRUE"},
           {ATTR_NAME_CONTROLLER_PORT_RATE_LIMIT_SUPPORTED, "FALSE"}}},
         {with_page({.bFlags = 9, .bFlags2 = 2, .bHighRateLimitDefault = 11, .bSupportedHighRateBitmap = 31}, 4),
          {{ATTR_NAME_MULTI_PATH_SUPPORTED, "TRUE"},
           {ATTR_NAME_LONG_CONNECTOR_NAMES_SUPPORTED, "TRUE"},
           {ATTR_NAME_CONTROLLER_PORT_RATE_LIMIT_DEFAULT, "12G"},
           {ATTR_NAME_CONTROLLER_PORT_RATE_LIMIT_BITMAP, "31"}}},
         {with_page({.bFlags = 1, .bFlags2 = 2}, 1),  // what lies behind its end doesn't count
          {{ATTR_NAME_CONTROLLER_PORT_RATE_LIMIT_SUPPORTED, "FALSE"},
           {ATTR_NAME_CONTROLLER_PORT_RATE_LIMIT_BITMAP, ""}}}});
}

// The mode can be told in three ways: as one value in the identity, as a setting with a pending
// change, or port by port. With a structure of 292 bytes the value in the identity isn't reached,
// and the mode has no value.
TEST(ControllerFeatures, TellTheModeOfTheController) {
  // Compares the flags in force since power-up with those stored for the next one. Bit 3 stands
  // for HBA, so 0 and 8 are a change to HBA. 12 has a further bit set, for which the pending mode
  // is UNKNOWN.
  const auto setting = [](std::uint8_t now, std::uint8_t next) {
    return [=](KestroArray& c) {
      identity(c).dwExtraControllerFlags = identity(c).dwExtraControllerFlags | 1 << 5;
      identity(c).bPowerUpNVRAMFlags = now;
      c.tells<payload::CONTROLLER_PARAMETERS>(parameters).bNVRAMFlags = next;
    };
  };
  // Mode 0 is for arrays, 1 for HBA, and 0xFF is left out of the comparison. Ports with 3 agree
  // with each other yet make the controller MIXED, and next to a 0 they don't hide the array mode.
  const auto ports = [](std::vector<std::uint8_t> internal, std::vector<std::uint8_t> external = {}) {
    return [=](KestroArray& c) {
      // Says that the ports have modes of their own; the flag is ORed in to keep those already
      // set.
      identity(c).dwExtraControllerFlags = identity(c).dwExtraControllerFlags | 1 << 12;
      auto& told = c.tells<payload::SUBSYSTEM_PARAMETERS>(subsystem);
      told.bInternalPortCount = static_cast<std::uint8_t>(internal.size());
      told.bExternalPortCount = static_cast<std::uint8_t>(external.size());
      // The structure has room for eight internal ports, and writing a ninth would run past it.
      // The count still says nine, so the reader has to stop at eight too.
      for (std::size_t i = 0; i < std::min(internal.size(), std::size_t{8}); ++i)
        told.additionalInternalPortInfo[i].bConnectionMode = internal[i];
      for (std::size_t i = 0; i < external.size(); ++i)
        told.additionalExternalPortInfo[i].bConnectionMode = external[i];
    };
  };
  // Shortens the cases below to the two values that the ports decide.
  const auto mode = [](std::string_view match, std::string_view value) {
    return decltype(Case::expected){{ATTR_NAME_ALL_PORTS_MATCH, match}, {ATTR_NAME_CONTROLLER_MODE, value}};
  };
  check({
      {{}, {{ATTR_NAME_CONTROLLER_MODE, "KESTROARRAY"}, {ATTR_NAME_HBA_MODE_ENABLED, ""}}},
      {[](KestroArray& c) { identity(c).bCurrentControllerMode = 1; }, {{ATTR_NAME_CONTROLLER_MODE, "HBA"}}},
      {[](KestroArray& c) { identity(c).dwFixedStructureLength = 292; }, {{ATTR_NAME_CONTROLLER_MODE, ""}}},
      {setting(0, 0), {{ATTR_NAME_HBA_MODE_CHANGED, "FALSE"}, {ATTR_NAME_PENDING_CONTROLLER_MODE, "KESTROARRAY"}}},
      {setting(0, 8), {{ATTR_NAME_HBA_MODE_CHANGED, "TRUE"}, {ATTR_NAME_PENDING_CONTROLLER_MODE, "HBA"}}},
      {setting(8, 12), {{ATTR_NAME_HBA_MODE_ENABLED, "TRUE"}, {ATTR_NAME_PENDING_CONTROLLER_MODE, "UNKNOWN"}}},

      {ports({}), mode("TRUE", "MIXED")},
      {ports({0, 0}, {0}), mode("TRUE", "KESTROARRAY")},
      {ports({1, 0xFF, 1}), mode("TRUE", "HBA")},
      {ports({0}, {1}), mode("FALSE", "MIXED")},
      {ports({3, 0}), mode("FALSE", "KESTROARRAY")},
      {ports({3, 3}), mode("TRUE", "MIXED")},
      {ports({1, 1, 1, 1, 1, 1, 1, 1, 0}), mode("TRUE", "HBA")},  // there is room for eight
  });
}

// Encryption is spread over many numbered answers, each with its own rules for what is valid. The
// expected values include some that must be missing, because their answer doesn't vouch for them.
TEST(ControllerFeatures, TellHowItEncrypts) {
  using Page = payload::SENSE_FEATURE_PAGE_7_ENCRYPTION_SUB_PAGE_1;
  // The lowest bit of the status means that keys are managed remotely, which the last case
  // contrasts with a list of features.
  const auto remote = [](KestroArray& c) {
    encrypts(c);
    identity(c).dwEncryptionStatus = 1;
  };
  check({
      {{}, {{ATTR_NAME_ENCRYPTION_SUPPORTED, "FALSE"}, {ATTR_NAME_ENCRYPTION_ENABLED, ""}}},
      {[](KestroArray& c) { add<Page>(c, {.bFlags1 = 0xFF}, 0); }, {{ATTR_NAME_ENCRYPTION_SUPPORTED, "FALSE"}}},
      {[&](KestroArray& c) {
         remote(c);
         // One word with two meanings: its lowest bit says that a password is set, and its top
         // four bits hold the 3 attempts.
         c.tells<payload::ENCRYPTION_BOOT_PASSWORD_STATUS>(encryption, 6).wStatus = 0x3001;
         auto& keys = c.tells<payload::ENCRYPTION_LOCAL_KEK_CACHE_ATTRIBUTES>(encryption, 1);
         // A mask of the fields that are valid. Retry attempts are among them, but the interval
         // isn't, so it has no value instead of 0.
         keys.dwSupportedBits = 3;
         keys.wCurrentRetryAttempts = 7;
         keys.dwFlags = 2;
         // A code without a name, which has to come out as unknown and not be dropped.
         c.tells<payload::ENCRYPTION_IKEK_STATUS>(encryption, 7).bIkek = 14;
         c.tells<payload::ENCRYPTION_KEY_MANAGER_STATUS>(encryption, 10) = {3, 4, {}};
         c.tells<payload::ENCRYPTION_BOOT_STATUS>(encryption, 8) = {1, 0x12, {}};
         // Writes the characters without a terminator at the start of a field of 512 bytes; the
         // attribute has to end with the text and not with the field.
         std::ranges::copy(std::string_view("Which town?"), &c.tells<std::uint8_t[512]>(encryption, 3)[0]);
       },
       {{ATTR_NAME_ENCRYPTION_BOOT_PASSWORD_SET, "TRUE"},
        {ATTR_NAME_ENCRYPTION_BOOT_PASSWORD_UNLOCK_ATTEMPTS, "3"},
        {ATTR_NAME_ENCRYPTION_LOCAL_KEY_CACHE_PERSISTENT, "TRUE"},
        {ATTR_NAME_ENCRYPTION_LOCAL_KEK_CACHE_RETRY_ATTEMPTS, "7"},
        {ATTR_NAME_ENCRYPTION_LOCAL_KEK_CACHE_RETRY_INTERVAL, ""},
        {ATTR_NAME_ENCRYPTION_INITIAL_STATUS_IKEK, "ATTR_VALUE_ENCRYPTION_INITIAL_STATUS_UNKNOWN"},
        {ATTR_NAME_ENCRYPTION_KEY_MANAGER_CONNECTION_STATUS, "NOT_REDUNDANT_OK"},
        {ATTR_NAME_ENCRYPTION_LDRIVES_DISABLED_IKEK_MISMATCH, "TRUE"},
        {ATTR_NAME_ENCRYPTION_LDRIVES_DISABLED_BAD_BOOT_PASSWORD, "FALSE"},
        {ATTR_NAME_ENCRYPTION_PASSWORD_UNLOCK_ATTEMPTS_REMAINING_USER, ""},
        {ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_REMOTE_MODE, "TRUE"},
        {ATTR_NAME_ENCRYPTION_RECOVERY_QUESTION, "Which town?"}}},
      {[&](KestroArray& c) {
         // The status still says remote, but once this page is there the features under number 13
         // decide. They contain just the local mode, so remote becomes FALSE.
         remote(c);
         add<Page>(c, {.bFlags1 = 1 | 1 << 6});
         c.tells<payload::ENCRYPTION_AVAILABLE_FEATURES>(encryption, 13).dwFeatures = 1 << 7;
       },
       {{ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_REMOTE_MODE, "FALSE"},
        {ATTR_NAME_ENCRYPTION_FEATURE_ENABLED_LOCAL_MODE, "TRUE"}}},
  });
}

// First checks which numbers are asked and in what order, then that a failure ends the series
// early and takes older values with it.
TEST(ControllerFeatures, AreNotAskedForAfterAFailure) {
  const Machine machine{"controller"};
  const auto root = read(machine, [](KestroArray& c) {
    encrypts(c);
    identity(c).dwEncryptionStatus = 1 << 16;
  });
  const Core::Device& controller = *root->children().front();
  EXPECT_EQ(asked(machine, encryption), (std::vector<unsigned>{3, 1, 6, 9, 10, 8}));
  EXPECT_TRUE(controller.hasAttributeAndIsTrue(ATTR_NAME_ENCRYPTION_ONE_BUTTON_MODE_SETUP_ERROR));
  EXPECT_TRUE(controller.hasAttributeAndIsFalse(ATTR_NAME_ENCRYPTION_CONTROLLER_LOCKED));

  // Placed after the first reading, so there are values from before that a failed refresh could
  // wrongly keep.
  machine->traffic.disturb(Fault::failed, simulator::bmic(encryption));
  // The log goes on growing, so only the difference tells what the refresh asked.
  const std::size_t before = asked(machine, encryption).size();
  root->children().front()->Refresh();
  EXPECT_EQ(asked(machine, encryption).size(), before + 2) << "and whether it's locked, on which more depends";
  // The value was there after the first reading and has to be gone: after a failure nothing old
  // may pass for current.
  EXPECT_FALSE(controller.hasAttribute(ATTR_NAME_ENCRYPTION_ONE_BUTTON_MODE_SETUP_ERROR));
}

// Every bit of the mode calls for its own questions: bit 3 for number 1 about the password, bit 0
// for numbers 2 and 4 about the keys. Mode 0 asks nothing, though the ability itself is still
// told.
TEST(ControllerFeatures, TellOfTheDrivesWhoseKeysItHolds) {
  const struct {
    std::uint32_t mode;
    std::vector<unsigned> asked;
  } cases[] = {{0, {}}, {0b1000, {1}}, {0b0001, {2, 4}}, {0b1001, {1, 2, 4}}};
  for (const auto& [mode, expected] : cases) {
    const Machine machine{"controller"};
    const auto root = read(machine, [&](KestroArray& c) {
      manages_drives(c);
      // Has to follow manages_drives, which sets both bits.
      identity(c).dwManagedSEDModeStatus = mode;
      // The answers are ready in every mode, so a missing value shows that the question wasn't
      // asked and not that there was no answer.
      c.tells<payload::SED_CONTROLLER_PASSWORD_STATUS>(managed_drives, 1).bAttemptsLeft = 5;
      std::ranges::fill(c.tells<payload::SED_MASTER_KEY_IDENTIFIER>(managed_drives, 4).sMasterKey, 'k');
    });
    const Core::Device& controller = *root->children().front();
    EXPECT_EQ(asked(machine, managed_drives), expected);
    EXPECT_EQ(value_of(controller, ATTR_NAME_CONTROLLER_MANAGED_SED_KMS_SUPPORTED), "TRUE");
    EXPECT_EQ(value_of(controller, ATTR_NAME_CONTROLLER_MANAGED_SED_CONTROLLER_PASSWORD_UNLOCK_ATTEMPTS_LEFT),
              mode & 0b1000 ? "5" : "");
    // The identifier fills its field with 32 characters and no terminator, so reading has to stop
    // at the end of the field.
    EXPECT_EQ(value_of(controller, ATTR_NAME_CONTROLLER_MANAGED_SED_MASTER_KEY_IDENTIFIER),
              std::string(mode & 1 ? 32 : 0, 'k'));
  }
}

// The same settings are read from three controllers: one without logical drives, one with a
// logical drive and pages, and one that passes its drives on. What changes between them is which
// settings count.
TEST(ControllerFeatures, TellItsSettings) {
  using ParameterPage = payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_5_CONTROLLER_PARAMETERS;
  using RaidPage = payload::SENSE_FEATURE_PAGE_2_RAID_SUB_PAGE_1;
  const auto set = [](KestroArray& c) {
    auto& told = c.tells<payload::CONTROLLER_PARAMETERS>(parameters);
    told.bPOSTPromptTimeout = 255;
    // The second byte of sixteen, which puts 1F after 00 in the text of 32 hexadecimal digits.
    told.sPrimaryBootLUN[1] = 0x1F;
    told.bConnectorModeFlags = 2;
    told.bElevatorState = 1;
    // 118 is told as HIGH, but only if there is a logical drive to rebuild; until then the answer
    // is MEDIUM.
    told.bRebuildPriority = 118;
    told.bControllerConfigurationFlags = 1 << 6 | 1 << 7;
  };
  check({
      {set,
       {{ATTR_NAME_POST_PROMPT_TIMEOUT, "255"},
        {ATTR_NAME_PORT_MODE_CONFLICT_USER_INPUT_REQUIRED, ""},
        {ATTR_NAME_REBUILD_PRIORITY, "MEDIUM"},  // until there is a logical drive
        {ATTR_NAME_ELEVATOR_SORT, "ENABLED"},
        {ATTR_NAME_RAID1_WRITE_BUFFERING, ""},
        {ATTR_NAME_FIRMWARE_REQUEST_COALESCING, "FALSE"}}},
      {[&](KestroArray& c) {
         set(c);
         // With a logical drive the stored rebuild priority and elevator state take effect, which
         // turns the sorting from ENABLED to DISABLED.
         identity(c).bConfiguredLogicalDrives = 1;
         identity(c).dwYetMoreControllerFlags = identity(c).dwYetMoreControllerFlags | 1 << 28;
         add<ParameterPage>(c, {.bFlags1 = 1});
         // Two bytes reach the flag for write buffering but not the one for spares.
         add<RaidPage>(c, {.bFlags = 1 << 3, .bFlagsForSpares = 1 << 2}, 2);
       },
       {{ATTR_NAME_BOOT_VOLUME_PRIMARY, "001F0000000000000000000000000000"},
        {ATTR_NAME_PORT_MODE_CONFLICT_USER_INPUT_REQUIRED, "TRUE"},
        {ATTR_NAME_PORT_MODE_CHANGED_WITHOUT_USER_INPUT, "FALSE"},
        {ATTR_NAME_REBUILD_PRIORITY, "HIGH"},
        {ATTR_NAME_ELEVATOR_SORT, "DISABLED"},
        {ATTR_NAME_RAID1_WRITE_BUFFERING, "TRUE"},
        {ATTR_NAME_PREDICTIVE_SPARE_REBUILD_SUPPORTED, "FALSE"}}},  // the page ends before that
      {[&](KestroArray& c) {
         set(c);
         // Arrays are no longer made, so the rebuild priority has no value, while the prompt
         // timeout is independent of the mode.
         identity(c).bCurrentControllerMode = 1;
       },
       {{ATTR_NAME_POST_PROMPT_TIMEOUT, "255"}, {ATTR_NAME_REBUILD_PRIORITY, ""}}},
  });
}

// The modes come from the identity or, on newer controllers, from a page that also says which of
// them can be set. Codes without a meaning must not be passed on as numbers.
TEST(ControllerFeatures, TellItsPowerModes) {
  using Page = payload::SENSE_FEATURE_PAGE_9_POWER_MANAGEMENT_SUB_PAGE_1;
  // Bit 0 asks for a reboot and 0x40 for a cold one; 0x10 and 0x20 only give the reason. So 0x30
  // requires nothing, 0x31 names the savings first although both reasons are set, and 0x40 alone
  // has no reason.
  const auto warned = [](std::uint32_t warnings) {
    return [=](KestroArray& c) {
      identity(c).pbFeaturesSupported[10] = 2;
      c.tells<payload::GET_POWER_MODE>(power_mode, 1).dwWarningMap = warnings;
    };
  };
  check({
      {{}, {{ATTR_NAME_POWER_MODE_SUPPORTED, "FALSE"}, {ATTR_NAME_SURVIVAL_MODE_SUPPORTED, "FALSE"}}},
      {[](KestroArray& c) {
         identity(c).pbFeaturesSupported[10] = 2;
         // All bits set means that the power isn't known, which is told as 0 instead of four
         // billion.
         c.tells<payload::TOTAL_BOARD_POWER>(board_power).dwTotalBoardPower = 0xFFFFFFFF;
         // A configured mode of 3 has no name and gets no value, whereas the operational mode has
         // one for being invalid.
         c.tells<payload::GET_POWER_MODE>(power_mode, 1).dwPowerModeConfigured = 3;
       },
       {{ATTR_NAME_POWER_MODE_LOW_SUPPORTED, "TRUE"},
        {ATTR_NAME_POWER_CONSUMPTION, "0"},
        {ATTR_NAME_POWER_MODE_CONFIGURED, ""},
        {ATTR_NAME_POWER_MODE_OPERATIONAL, ATTR_VALUE_POWER_MODE_INVALID},
        {ATTR_NAME_POWER_MODE_DEFAULT, ATTR_VALUE_POWER_MODE_PERFORMANT},
        {ATTR_NAME_SURVIVAL_MODE_ENABLED, "TRUE"}}},
      {[](KestroArray& c) {
         add<Page>(c, {{}, 0b011, 0b011, 1 << 3});
         // The default has its own question under number 3; without the page it would be assumed
         // to be the performant mode.
         c.tells<payload::GET_DEFAULT_POWER_MODE>(power_mode, 3).bDefaultPowerMode = 1;
         c.tells<payload::GET_POWER_MODE>(power_mode, 1).dwSurvivalModeThresholds = 2;
       },
       {{ATTR_NAME_POWER_MODE_DEFAULT, ATTR_VALUE_POWER_MODE_LOW},
        {ATTR_NAME_SURVIVAL_MODE_CONFIGURABLE, "TRUE"},
        {ATTR_NAME_SURVIVAL_MODE_ENABLED, "TRUE"}}},
      {warned(0x30), {{ATTR_NAME_POWER_MODE_WARNING_REBOOT, "NOT_REQUIRED"}}},
      {warned(0x31), {{ATTR_NAME_POWER_MODE_WARNING_REBOOT, "REQUIRED_POWER_SAVINGS"}}},
      {warned(0x60), {{ATTR_NAME_POWER_MODE_WARNING_REBOOT, "COLD_REQUIRED_PERFORMANCE"}}},
      {warned(0x40), {{ATTR_NAME_POWER_MODE_WARNING_REBOOT, "COLD_REQUIRED_NO_REASON"}}},
  });

  // Looks at how much is asked for, which no attribute shows: both questions about the power mode
  // want 17 bytes.
  const Machine machine{"controller"};
  read(machine, [](KestroArray& c) { add<Page>(c, {{}, 0b011, 0, 1 << 3}); });
  std::vector<std::size_t> lengths;
  for (const auto& passage : machine->traffic.log())
    if (simulator::bmic(power_mode)(passage)) lengths.push_back(passage.wanted);
  EXPECT_EQ(lengths, (std::vector<std::size_t>{17, 17}));
}

// The ways to reach the controller other than through the host: the message interface with its
// active and its pending state, and the settings for I2C and MCTP. Details of a kind of interface
// are told only in the state that uses it.
TEST(ControllerFeatures, TellOfTheWaysPastTheHost) {
  using Page = payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_3_OOB_COMMAND;
  const auto everything = [](KestroArray& c) {
    add<Page>(c, {.bSubcommandsSupported = 0x1F, .bInterfacesEnabled = 3});
    // The active half starts with 2 for MCTP and the pending half with 1 for PBSI, so the active
    // PBSI speed has no value. The pending address 0x40 is told as the decimal 64.
    c.tells<payload::OOB_MESSAGE_INTERFACE>(out_of_band, 0x60000) = {2, 0x11, 0x20, 0, 1, 0x0B, 0x40, 0, {}};
    c.tells<payload::I2C_INFO>(out_of_band, 0x10000).bConfiguration = 0x0E;
    c.tells<payload::MCTP_INFO>(out_of_band, 0x20000).bBus = 11;
  };
  check({
      {{}, {{ATTR_NAME_CONTROLLER_I2C_GET_SUPPORTED, "FALSE"}, {ATTR_NAME_CONTROLLER_I2C_ADDRESS, ""}}},
      {everything,
       {{ATTR_NAME_OOB_ACTIVE_MESSAGING_INTERFACE, "MCTP"},
        {ATTR_NAME_OOB_I2C_ACTIVE_MCTP_SMBUS_DEVICE_TYPE, "FIXED"},
        {ATTR_NAME_OOB_I2C_ACTIVE_MCTP_SMBUS_CHANNEL_ENABLED, "FALSE"},
        {ATTR_NAME_OOB_I2C_ACTIVE_PBSI_CLOCK_SPEED, ""},
        {ATTR_NAME_OOB_PENDING_MESSAGING_INTERFACE, "PBSI"},
        {ATTR_NAME_OOB_I2C_PENDING_PBSI_CLOCK_SPEED, "400KHZ"},
        {ATTR_NAME_OOB_I2C_PENDING_PBSI_CLOCK_STRETCHING, "TRUE"},
        {ATTR_NAME_OOB_I2C_PENDING_SLAVE_ADDRESS, "64"},
        {ATTR_NAME_CONTROLLER_I2C_CLOCK_SPEED, ""},
        {ATTR_NAME_CONTROLLER_I2C_CLOCK_STRETCHING, "ENABLED"},
        {ATTR_NAME_CONTROLLER_MCTP_BUS, "11"}}},
  });
  const Machine machine{"controller"};
  // Fails a single question, so any further one would have been answered and would show up in the
  // list. It also fixes which question comes first.
  machine->traffic.disturb(Fault::failed, simulator::bmic(out_of_band));
  read(machine, everything);
  EXPECT_EQ(asked(machine, out_of_band), (std::vector<unsigned>{0x60000}))
      << "no other question follows one that failed";
}

}  // namespace
