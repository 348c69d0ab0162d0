// How a logical drive is, what its controller does with it, and what makes it faster.
#include "storage/schema/array.hpp"
#include "tests/storage/operations/told_drive.hpp"

namespace {

using namespace names;
using namespace told;
using Configuration = payload::LOGICAL_DRIVE_CONFIG;
using Status = payload::LOGICAL_DRIVE_STATUS;
using Changes = std::function<void(Configuration&, Status&)>;

constexpr std::uint8_t rebuilding = 5, expanding = 10;

/// One of 1000 blocks on each of its five drives, which bears the loss of two.
class LogicalDriveStatus : public testing::Test {
 protected:
  /// Reads it again when its controller tells this of it.
  Schema::LogicalDrive& read(const Changes& changes) {
    machine->device<simulator::LogicalDrive>("logical-drive").tells = [=](Configuration& c, Status& s) {
      c.dwBlocksPerDrive = 1000;
      c.dwBlocksOnVolume = 3000;
      changes(c, s);
    };
    Core::DeviceOperation operation(OPERATION_READ_LOGICAL_DRIVE_INFO);
    EXPECT_TRUE(drive->perform(operation));
    return *drive;
  }

  const Machine machine{"controller",
                        "sas-drive\nsas-drive\nsas-drive\nsas-drive\nsas-drive state=predicts-failure\n"
                        "logical-drive raid=6 drives=1-5"};
  const std::shared_ptr<Schema::ModRoot> root = told::read(machine);
  const std::shared_ptr<Schema::LogicalDrive> drive = Core::findDown<Schema::LogicalDrive>(*root).at(0);
  Core::Device& controller = *root->children().front();
};

/// The simulated controller keeps its set of replaced drives here.
constexpr std::size_t replaced = 32;

TEST_F(LogicalDriveStatus, MarksTheDrivesThatAreRebuilt) {
  const struct {
    std::uint8_t number;
    std::uint16_t longerNumber;
    std::vector<std::uint8_t> percentages;
    std::vector<std::string> expected;
  } cases[] = {
      {1, 0xFFFF, {}, {"OK", "REBUILDING", "OK", "REBUILD_WAIT", "PREDICTIVE_FAILURE"}},
      {0xFF, 3, {}, {"OK", "REBUILD_WAIT", "OK", "REBUILDING", "PREDICTIVE_FAILURE"}},
      {0xFF, 0xFFFF, {0, 40, 100, 1}, {"OK", "REBUILDING", "OK", "REBUILDING", "PREDICTIVE_FAILURE"}},
      {0xFF, 0xFFFF, {}, {"OK", "OK", "OK", "OK", "PREDICTIVE_FAILURE"}},
  };
  for (const auto& [number, longer_number, percentages, expected] : cases) {
    root->Reenumerate();
    read([&](Configuration&, Status& s) {
      constexpr std::size_t place = 256;
      s.bUnitStatus = rebuilding;
      s.bBigDriveRebuilding = number;
      s.wExtendedDriveRebuilding = longer_number;
      s.wOffsetToExtendedReplacementDriveMap = offsetof(Status, reserved1) + replaced;
      s.reserved1[replaced] = 0b11010;
      s.wOffsetToDriveRebuildPercentage = offsetof(Status, reserved1) + place;
      std::ranges::copy(percentages, s.reserved1 + place);
    });
    std::vector<std::string> statuses;
    for (const auto& each : Core::findDown<Schema::PhysicalDrive>(*root))
      statuses.push_back(value_of(*each, ATTR_NAME_STATUS));
    EXPECT_EQ(statuses, expected);
    read([](Configuration&, Status&) {});
  }
  root->Reenumerate();
  expect(read([](Configuration&, Status& s) { s = {.bUnitStatus = rebuilding}; }), {{ATTR_NAME_STATUS, "UNKNOWN"}});
  expect(*Core::findDown<Schema::PhysicalDrive>(*root).at(0), {{ATTR_NAME_STATUS, "OK"}});  // a reply that was cut off
}

TEST_F(LogicalDriveStatus, TellsHowFarItsControllerIs) {
  const auto at_work = [](std::uint8_t state, std::uint32_t left, std::uint8_t drives = 0, std::uint64_t longer = 0) {
    return [=](Configuration&, Status& s) {
      s.bUnitStatus = state;
      s.dwBlocksLeftToRecover = left;
      s.qwBigBlocksLeftToRecover = longer;
      s.wOffsetToExtendedReplacementDriveMap = offsetof(Status, reserved1) + replaced;
      s.reserved1[replaced] = drives;
    };
  };
  const auto on_unknown_size = [](Configuration& c, Status& s) {
    s.bUnitStatus = rebuilding;
    s.dwBlocksLeftToRecover = 5;
    c.dwBlocksPerDrive = 0;
  };
  const auto rebuilt = ATTR_NAME_REBUILD_PERCENT_COMPLETE, safe = ATTR_NAME_REBUILD_FAULT_TOLERANCE_PERCENT_COMPLETE,
             expanded = ATTR_NAME_EXPAND_PERCENT_COMPLETE, to_rebuild = ATTR_NAME_BLOCKS_LEFT_TO_REBUILD,
             to_expand = ATTR_NAME_BLOCKS_LEFT_TO_EXPAND,
             initialized = ATTR_NAME_PARITY_INITIALIZATION_PERCENTAGE_EXTENDED;
  const std::pair<Changes, Attributes> cases[] = {
      {at_work(rebuilding, 250, 0b1), {{rebuilt, "75.000000"}, {safe, "87.500000"}, {to_rebuild, "250"}}},
      {at_work(rebuilding, 250, 0b111), {{rebuilt, "75.000000"}, {safe, ""}}},
      {at_work(rebuilding, 1001, 0b11), {{rebuilt, "0.000000"}, {safe, "0.000000"}, {to_rebuild, "1001"}}},
      {at_work(rebuilding, 0xFFFFFFFF, 0, 1ull << 33), {{to_rebuild, "8589934592"}}},
      {at_work(rebuilding, 0xFFFFFFFF), {{to_rebuild, "4294967295"}}},
      {on_unknown_size, {{rebuilt, ""}, {safe, ""}, {to_rebuild, "5"}}},
      {at_work(4, 1000), {{rebuilt, "0.000000"}, {safe, ""}, {to_rebuild, "1000"}}},
      {at_work(expanding, 750), {{expanded, "75.000000"}, {to_expand, "750"}, {rebuilt, ""}, {to_rebuild, ""}}},
      {at_work(22, 750), {{expanded, "75.000000"}}},
      {at_work(23, 750), {{expanded, "75.000000"}}},
      {at_work(12, 3000), {{expanded, "0.000000"}, {to_expand, "3000"}}},
      {at_work(18, 100), {{initialized, "90.000000"}, {to_expand, ""}}},
      {at_work(0, 100), {{initialized, ""}, {rebuilt, ""}, {expanded, ""}, {to_rebuild, ""}, {to_expand, ""}}},
  };
  for (int number = 1; const auto& [changes, expected] : cases) {
    SCOPED_TRACE("case " + std::to_string(number++));
    expect(read(changes), expected);
  }
}

TEST_F(LogicalDriveStatus, CanBeAskedForItsProgressAlone) {
  const told::CommandCache remembers;
  EXPECT_FALSE(drive->getOperation(OPERATION_READ_EXPAND_REBUILD_INFO));
  std::uint32_t left = 2000;
  std::uint8_t state = expanding;
  read([&](Configuration&, Status& s) {
    s.bUnitStatus = state;
    s.dwBlocksLeftToRecover = left;
  });
  root->Reenumerate();
  const auto operation = drive->getOperation(OPERATION_READ_EXPAND_REBUILD_INFO);
  ASSERT_TRUE(operation);

  left = 750;
  const Core::OperationReturn result = drive->perform(*operation);
  EXPECT_TRUE(result);
  EXPECT_EQ(result.getValueFor(ATTR_NAME_EXPAND_PERCENT_COMPLETE), "75.000000");
  EXPECT_EQ(result.getValueFor(ATTR_NAME_BLOCKS_LEFT_TO_EXPAND), "750");
  expect(*drive, {{ATTR_NAME_EXPAND_PERCENT_COMPLETE, "75.000000"}, {ATTR_NAME_BLOCKS_LEFT_TO_EXPAND, "750"}});

  state = 0;
  EXPECT_TRUE(drive->perform(*operation));
  expect(*drive, {{ATTR_NAME_STATUS, "OK"}, {ATTR_NAME_EXPAND_PERCENT_COMPLETE, ""}});
  machine->traffic.disturb(simulator::Fault::timed_out, simulator::bmic(drive_status));
  EXPECT_FALSE(drive->perform(*operation));
  expect(*drive, {{ATTR_NAME_STATUS, "UNKNOWN"}});
  drive->PublishChoice(ATTR_NAME_CACHING_ASSOCIATION, "PRIMARY_LUN");
  EXPECT_TRUE(drive->perform(*operation));
  expect(*drive, {{ATTR_NAME_STATUS, "UNSUPPORTED_ON_THIS_CONTROLLER"}});
}

TEST_F(LogicalDriveStatus, TellsHowItIsEncryptedAndWhatElseIsWrong) {
  const Changes encrypted = [](Configuration&, Status& s) {
    s.bEncryptionFlags = 0b001011;
    s.bAdditionalEncryptionFlags = 0b01101;
    s.bRedundantCablingFlags = 2;
    s.bMediaExchanged = s.bExpandFailure = 1;
    s.bSpareStatus = 0x80;
    s.wMissingDriveCount = 2;
  };
  const auto encryption = ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION, waits = ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_KEYWAIT,
             keys = ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_DATA_KEYS_VOLATILE_STATUS;
  expect(read(encrypted), {{encryption, ""},
                           {waits, ""},
                           {ATTR_NAME_MULTI_DOMAIN_STATUS, ""},
                           {ATTR_NAME_MEDIA_EXCHANGE_READY, "TRUE"},
                           {ATTR_NAME_EXPAND_FAILURE, "TRUE"},
                           {ATTR_NAME_VOLUME_SPARE_STATUS_PREDICTIVE_REBUILD_COMPLETE, ""},
                           {ATTR_NAME_MISSING_DRIVE_COUNT, ""}});
  for (const std::string_view feature :
       {ATTR_NAME_ENCRYPTION_ENABLED, ATTR_NAME_MULTI_PATH_SUPPORTED, ATTR_NAME_MISSING_DRIVE_COUNT_SUPPORTED})
    controller.PublishFlag(feature, true);
  controller.PublishChoice(ATTR_NAME_PREDICTIVE_SPARE_REBUILD, "ENABLED");
  expect(read(encrypted), {{encryption, "ON"},
                           {waits, "TRUE"},
                           {ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_REKEY_WAIT, "FALSE"},
                           {ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_REKEY_RUNNING, "TRUE"},
                           {ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_DATA_KEYS_VOLATILE, "TRUE"},
                           {ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION_DATA_KEYS_VOLATILE_BACKUP, "FALSE"},
                           {keys, "RESTORE_IN_PROGRESS"},
                           {ATTR_NAME_MULTI_DOMAIN_STATUS, "PATH_FAILURE"},
                           {ATTR_NAME_VOLUME_SPARE_STATUS_PREDICTIVE_REBUILD_ACTIVE, "FALSE"},
                           {ATTR_NAME_VOLUME_SPARE_STATUS_PREDICTIVE_REBUILD_COMPLETE, "TRUE"},
                           {ATTR_NAME_MISSING_DRIVE_COUNT, "2"}});
  expect(read([&](Configuration& c, Status& s) {
           encrypted(c, s);
           s.dwFixedStructureLength = offsetof(Status, bAdditionalEncryptionFlags);
         }),
         {{waits, "TRUE"}, {keys, ""}});
  expect(read([&](Configuration& c, Status& s) {
           encrypted(c, s);
           c.bKVTScratchPadLogicalDriveProperty = 4;
         }),
         {{encryption, "ON"}, {waits, ""}});
  expect(read([](Configuration&, Status&) {}), {{encryption, "OFF"},
                                                {waits, ""},
                                                {ATTR_NAME_MULTI_DOMAIN_STATUS, "OK"},
                                                {ATTR_NAME_MEDIA_EXCHANGE_READY, ""},
                                                {ATTR_NAME_EXPAND_FAILURE, ""}});
}

TEST_F(LogicalDriveStatus, TellsWhetherItsControllerCachesIt) {
  using Cache = payload::CACHE_CONFIG_STATUS;
  auto& cache = cache_of(machine->device<KestroArray>("controller"));
  const Cache healthy = cache;
  const auto with_longer_set = [](std::uint16_t place) {
    return [=](Cache& c) {
      c.dwFixedStructureLength = 10;
      c.wMaximumLogicalDevicesSupported = 64;
      c.wOffsetToExtendedCacheDisabledMap = place;
      c.reserved3[0] = 1;
    };
  };
  const struct {
    std::function<void(Cache&)> changes;
    std::string_view accelerator;
    std::uint8_t flags = 0;
  } cases[] = {
      {[](Cache&) {}, "CONTROLLER_CACHE", 8},
      {[](Cache& c) { c.bDisableFlag = 1; }, "ALL_DISABLED"},
      {[](Cache& c) { c.dwCacheDisabledMap = 1; }, "IO_BYPASS", 8},
      {with_longer_set(offsetof(Cache, reserved3)), "ALL_DISABLED"},
      {with_longer_set(0xFFFF), "CONTROLLER_CACHE"},
  };
  for (const auto& [changes, accelerator, flags] : cases) {
    cache = healthy;
    changes(cache);
    expect(read([=](Configuration& c, Status&) { c.bMoreUnitFlags = flags; }),
           {{ATTR_NAME_LOGICAL_DRIVE_ACCELERATOR, accelerator},
            {ATTR_NAME_ARRAY_ACCELERATOR, accelerator == "CONTROLLER_CACHE" ? "ENABLED" : "DISABLED"}});
  }
  cache = healthy;
  controller.PublishChoice(ATTR_NAME_CACHE_STATUS, "PERMANENTLY_DISABLED");
  expect(read([](Configuration&, Status&) {}), {{ATTR_NAME_ARRAY_ACCELERATOR, "DISABLED"}});
}

/// What the controller tells of logical drive 0, which belongs together with number 5.
Changes paired(std::uint8_t role) {
  return [=](Configuration& c, Status&) {
    c.dwFixedStructureLength = offsetof(Configuration, bLUCacheBits) + 1;
    c.bLUCacheBits = role;
    c.wLUCacheOtherUnitNumber = 5;
    c.bLUCacheCachingAlgorithm = 3;
    c.bLUCacheWritePolicy = 2;
    c.dwCacheLineSizeBlocks = 128;
  };
}
constexpr std::uint8_t is_cache = 1, is_cached = 2, is_other = 4;

/// The drives of one that isn't OK are left alone.
TEST_F(LogicalDriveStatus, IsOfNoUseToAControllerThatCannotCacheByOthers) {
  const auto role = ATTR_NAME_CACHING_ASSOCIATION, accelerator = ATTR_NAME_LOGICAL_DRIVE_ACCELERATOR;
  constexpr std::string_view unsupported = "UNSUPPORTED_ON_THIS_CONTROLLER";
  expect(read(paired(0)), {{ATTR_NAME_STATUS, "OK"}, {role, "NONE"}});
  expect(read(paired(is_other)), {{ATTR_NAME_STATUS, unsupported}, {role, ""}});
  expect(
      read(paired(is_cache)),
      {{ATTR_NAME_STATUS, unsupported}, {role, "CACHE_LUN"}, {ATTR_NAME_CACHE_LUN, "0"}, {ATTR_NAME_PRIMARY_LUN, "5"}});
  expect(read(paired(is_cached)), {{ATTR_NAME_STATUS, unsupported},
                                   {role, "PRIMARY_LUN"},
                                   {ATTR_NAME_CACHE_LUN, "5"},
                                   {ATTR_NAME_PRIMARY_LUN, "0"},
                                   {ATTR_NAME_CACHE_WRITE_POLICY, "WRITETHROUGH"},
                                   {ATTR_NAME_CACHE_ALGORITHM, ""},
                                   {accelerator, "SSD_CACHE"}});
  expect(read([](Configuration& c, Status& s) {
           paired(is_cached)(c, s);
           c.dwFixedStructureLength = offsetof(Configuration, bLUCacheBits);
         }),
         {{ATTR_NAME_STATUS, "OK"}, {role, "NONE"}, {ATTR_NAME_CACHE_LUN, ""}});
}

TEST_F(LogicalDriveStatus, TellsHowAnotherCachesIt) {
  constexpr std::uint32_t of_pair = 5, statistics_of_drive = 0x10000;
  auto& simulated = machine->device<KestroArray>("controller");
  auto& statistics = simulated.tells<payload::LU_CACHE_STATS>(cache, statistics_of_drive, 1);
  simulated.tells<payload::LU_CACHE_SENSE>(cache, of_pair, 1).bWritePolicyReason = 4;
  statistics.bCacheState = 0x20;
  statistics.dwDirtyCacheLines = 50;
  statistics.dwStartingDirtyCacheLines = 200;
  controller.PublishFlag(ATTR_NAME_SSD_CACHING_SUPPORTED, true);
  const auto role = ATTR_NAME_CACHING_ASSOCIATION, state = ATTR_NAME_LU_CACHE_STATE,
             policy_status = ATTR_NAME_CACHE_WRITE_POLICY_STATUS;

  controller.Publish(ATTR_NAME_SSD_CACHING_VERSION, "1");
  expect(read(paired(is_cached)), {{policy_status, ""}});
  controller.Publish(ATTR_NAME_SSD_CACHING_VERSION, "2");
  expect(read(paired(is_cached)), {{ATTR_NAME_STATUS, "OK"},
                                   {role, "PRIMARY_LUN"},
                                   {state, "FLUSHING"},
                                   {ATTR_NAME_DIRTY_CACHE_LINES, "50"},
                                   {ATTR_NAME_STARTING_DIRTY_CACHE_LINES, "200"},
                                   {ATTR_NAME_CACHE_FLUSH_PROGRESS_PERCENT, "0.750000"},
                                   {ATTR_NAME_CACHE_ALGORITHM, "REGIONAL"},
                                   {ATTR_NAME_SSD_CACHING_CACHE_LINE_SIZE_KB, "64"},
                                   {policy_status, "CACHE_LUN_DEGRADED"},
                                   {ATTR_NAME_CACHE_WRITE_POLICY_REQUESTED, "UNKNOWN"},
                                   {ATTR_NAME_LOGICAL_DRIVE_ACCELERATOR, "SSD_CACHE"}});
  statistics.bCacheState = 0x10;
  expect(read(paired(is_cached)), {{role, "NONE"}, {state, ""}, {ATTR_NAME_CACHE_ALGORITHM, ""}});
  expect(read(paired(is_cache)), {{role, ""}, {state, "DESTROYED"}, {ATTR_NAME_DIRTY_CACHE_LINES, "50"}});
  machine->traffic.disturb(simulator::Fault::timed_out, simulator::bmic(cache), 100);
  expect(read(paired(is_cached)), {{role, "PRIMARY_LUN"}, {state, ""}, {ATTR_NAME_CACHE_ALGORITHM, "REGIONAL"}});
}

TEST(LogicalDriveType, IsThatOfAHalfWhileTheOtherIsWhatItShouldBe) {
  constexpr std::uint8_t caches = 4, backup = 2;
  const struct {
    std::uint8_t property;
    std::uint32_t named;  ///< the signature of the other half
    bool isOtherHidden, hasOtherTime, hasOtherFailed;
    std::string_view expected;
  } cases[] = {
      {0, 2, false, false, false, "DATA"},
      {0, 2, true, true, false, "SPLIT_MIRROR_SET_PRIMARY"},
      {0, 2, true, false, false, "DATA"},
      {0, 3, true, true, false, "DATA"},
      {backup, 2, false, false, false, "SPLIT_MIRROR_SET_BACKUP"},
      {backup, 2, true, false, false, "SPLIT_MIRROR_SET_BACKUP_ORPHAN"},
      {backup, 2, false, true, false, "SPLIT_MIRROR_SET_BACKUP_ORPHAN"},
      {backup, 2, false, false, true, "SPLIT_MIRROR_SET_BACKUP_ORPHAN"},
      {backup, 3, false, false, false, "SPLIT_MIRROR_SET_BACKUP_ORPHAN"},
      {caches | backup, 2, false, false, false, "CACHE"},
  };
  for (int number = 1; const auto& [property, named, is_hidden, has_time, has_failed, expected] : cases) {
    const Machine machine{"controller", "sas-drive\nsas-drive\nlogical-drive drives=1\nlogical-drive drives=2"};
    machine->device<simulator::LogicalDrive>("logical-drive").tells = [=](Configuration& c, Status&) {
      c.dwSignature = 1;
      c.dwOtherVolumeSignature = named;
      c.bKVTScratchPadLogicalDriveProperty = property;
    };
    machine->device<simulator::LogicalDrive>("logical-drive-2").tells = [=](Configuration& c, Status& s) {
      c.dwSignature = 2;
      c.dwOtherVolumeSignature = 1;
      c.bBIOSDisableFlag = is_hidden ? 2 : 0;
      c.dwKVTScratchPadBackupTimestamp = has_time;
      s.bUnitStatus = has_failed;
    };
    const auto root = told::read(machine);
    const auto drives = Core::findDown<Schema::LogicalDrive>(*root);
    EXPECT_EQ(value_of(*drives.at(0), ATTR_NAME_LOGICAL_DRIVE_TYPE), expected) << "case " << number++;
  }
}

}  // namespace
