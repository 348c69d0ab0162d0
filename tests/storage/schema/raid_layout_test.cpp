/*
 * Checks the arithmetic behind logical drives: the RAID level from a controller's codes, the
 * strips in a stripe, the memory for a transformation, the data offset, the version stamp and the
 * size limits. What depends on plain values is tested from tables. What depends on a controller
 * uses the ConfiguredDrive fixture, where attributes and support data set on the controller change
 * the results for the drive below it. Several tests change that controller step by step, so the
 * order of their checks matters.
 */
#include "storage/schema/raid_layout.hpp"

#include <gtest/gtest.h>

#include "storage/schema/mod_root.hpp"
#include "storage/service/logical_drive_configuration.hpp"

namespace {

using namespace names;
using Configuration = payload::LOGICAL_DRIVE_CONFIG;

TEST(RaidLayout, IsKnownByTheCodesOfAController) {
  // The tolerance code alone isn't enough. Code 2 is RAID 1 with one redundant drive and RAID 10
  // with none recorded, and code 6 goes from 1ADM to 10ADM with a third. Distribution 7 instead of
  // 2 turns 5 into 50 and 6 into 60. A combination without a level, such as 6 with 7, gives an
  // empty text.
  const struct {
    std::uint8_t tolerance, distribution;
    std::uint16_t redundant;
    std::string_view level;
  } cases[] = {{0, 2, 0, ATTR_VALUE_RAID_0},
               {1, 2, 1, ATTR_VALUE_RAID_4},
               {2, 2, 1, ATTR_VALUE_RAID_1},
               {2, 2, 0, ATTR_VALUE_RAID_10},
               {3, 2, 1, ATTR_VALUE_RAID_5},
               {3, 7, 2, ATTR_VALUE_RAID_50},
               {4, 2, 4, ATTR_VALUE_RAID_51},
               {5, 2, 2, ATTR_VALUE_RAID_6},
               {5, 7, 4, ATTR_VALUE_RAID_60},
               {6, 2, 2, ATTR_VALUE_RAID_1ADM},
               {6, 2, 3, ATTR_VALUE_RAID_10ADM},
               {6, 7, 2, ""},
               {7, 2, 0, ""}};
  for (const auto& [tolerance, distribution, redundant, level] : cases)
    EXPECT_EQ(Schema::faultTolerance({.bDataDistributionMode = distribution,
                                      .wFaultToleranceMode = tolerance,
                                      .wDrivesConsumedForFaultTolerance = redundant}),
              level);
}

TEST(RaidLayout, TellsWhichDrivesHoldData) {
  // The third number of a layout is its count of parity groups. RAID 50 on 8 drives in 2 groups
  // has 4 drives in a group, 3 of them for data, and 3 * 2 = 6 for a transformation. An invalid
  // layout still gets numbers, so validity has to be asked for separately. No groups, or fewer
  // drives than parity needs, must end at 0 and neither divide by zero nor wrap around.
  const struct {
    Schema::RaidLayout layout;
    bool isValid;
    // Mirrored copies count once in all three numbers, while parity counts in the first one only:
    // RAID 5 on four drives gives 4, 3 and 3.
    unsigned all, data, transforming;
  } cases[] = {
      {{"ATTR_VALUE_RAID_0", 1}, true, 1, 1, 1},      {{"ATTR_VALUE_RAID_1", 2}, true, 1, 1, 1},
      {{"ATTR_VALUE_RAID_1", 4}, false, 2, 2, 2},     {{"ATTR_VALUE_RAID_10", 6}, true, 3, 3, 3},
      {{"ATTR_VALUE_RAID_10", 7}, false, 3, 3, 3},    {{"ATTR_VALUE_RAID_1ADM", 3}, true, 1, 1, 1},
      {{"ATTR_VALUE_RAID_10ADM", 6}, true, 2, 2, 2},  {{"ATTR_VALUE_RAID_4", 3}, true, 3, 0, 2},
      {{"ATTR_VALUE_RAID_5", 4}, true, 4, 3, 3},      {{"ATTR_VALUE_RAID_5", 2}, false, 2, 1, 1},
      {{"ATTR_VALUE_RAID_5", 0}, false, 0, 0, 0},     {{"ATTR_VALUE_RAID_6", 8}, true, 8, 6, 6},
      {{"ATTR_VALUE_RAID_6", 1}, false, 1, 0, 0},     {{"ATTR_VALUE_RAID_50", 8, 2}, true, 4, 3, 6},
      {{"ATTR_VALUE_RAID_50", 4, 2}, false, 2, 1, 0}, {{"ATTR_VALUE_RAID_50", 6, 0}, false, 0, 0, 0},
      {{"ATTR_VALUE_RAID_60", 8, 2}, true, 4, 2, 4},  {{"ATTR_VALUE_RAID_60", 8, 3}, false, 2, 0, 0},
      {{"ATTR_VALUE_RAID_51", 6}, true, 6, 0, 2},     {{"ATTR_VALUE_RAID_61", 8}, true, 8, 0, 2},
      {{"ATTR_VALUE_RAID_1E", 4}, false, 4, 0, 0},
  };
  for (const auto& [layout, is_valid, all, data, transforming] : cases) {
    SCOPED_TRACE(layout.level + " on " + std::to_string(layout.drives));
    EXPECT_EQ(Schema::isDriveCountValidFor(layout), is_valid);
    EXPECT_EQ(Schema::CalcFullStripeMultiplier(layout), all);
    EXPECT_EQ(Schema::CalcUserFullStripeMultiplier(layout), data);
    EXPECT_EQ(Schema::CalcTransformationStripeMultiplier(layout), transforming);
  }
}

/// A logical drive of RAID 5 on four drives.
class ConfiguredDrive : public testing::Test {
 protected:
  // Builds root, controller, array and logical drive from the top down. The number of drives comes
  // from the data set of the array, while level and strip size are attributes of the logical
  // drive, so the functions under test need both.
  ConfiguredDrive() {
    Schema::Array::Drives drives;
    for (const unsigned number : {0, 1, 2, 3}) drives.data.insert(number);
    root->receive(controller);
    auto& array = controller->receive(std::make_shared<Schema::Array>(std::uint16_t{0}, drives));
    array.receive(drive);
    drive->Publish(ATTR_NAME_RAID, ATTR_VALUE_RAID_5);
    drive->Publish(ATTR_NAME_STRIPE_SIZE_KB, 64);
  }

  const std::shared_ptr<Schema::ModRoot> root = std::make_shared<Schema::ModRoot>();
  const std::shared_ptr<Schema::ArrayController> controller =
      std::make_shared<Schema::ArrayController>("", std::uint16_t{64}, std::uint16_t{128}, "1");
  const std::shared_ptr<Schema::LogicalDrive> drive = std::make_shared<Schema::LogicalDrive>(std::uint16_t{0}, "");
};

TEST_F(ConfiguredDrive, IsTransformedOnlyWithEnoughMemory) {
  const Schema::RaidLayout larger{"ATTR_VALUE_RAID_5", 5};
  // A stripe of 0 means the drive's own 64 KB. With an unchanged strip the need is 64 for each of
  // the 4 data drives of the larger layout, 256. With 128 it is 1536, the smallest size that holds
  // whole stripes of both layouts: 8 of 64 * 3 and 3 of 128 * 4.
  const struct {
    std::uint64_t stripe;
    std::uint32_t needed;
  } cases[] = {{0, 64 * 4}, {64, 64 * 4}, {128, 1536}};
  for (const auto& [stripe, needed] : cases) {
    // Exactly the needed amount is enough, and one less isn't.
    controller->support.transformationMemorySize = needed;
    EXPECT_TRUE(Schema::EnoughMemoryToTransform(*drive, larger, stripe)) << stripe;
    controller->support.transformationMemorySize = needed - 1;
    EXPECT_FALSE(Schema::EnoughMemoryToTransform(*drive, larger, stripe)) << stripe;
  }
  EXPECT_FALSE(Schema::EnoughMemoryToTransform(*drive, larger, std::uint64_t{1} << 61)) << "more than can be counted";
  // Before the controller has told its limits 512 applies. Afterwards this RAID 5 drive gets the
  // 1024 published for RAID 4 and 5, not the 256 for RAID 6.
  EXPECT_EQ(Schema::maxStripeAlignment(*drive), 512);
  controller->Publish(ATTR_NAME_RAID_45_STRIPE_SIZE, 1024);
  controller->Publish(ATTR_NAME_RAID_6_STRIPE_SIZE, 256);
  EXPECT_EQ(Schema::maxStripeAlignment(*drive), 1024);
}

TEST_F(ConfiguredDrive, HasAnOffsetThatItsControllerCanRead) {
  // The short field holds 32 bits, and its highest value sends the reader to the longer field.
  // That is why 0xFFFFFFFF itself is written to both where large drives are known. Elsewhere the
  // longer field stays 0, 0xFFFFFFFF is the last offset that can be set, and the next one is
  // refused with the configuration left as it was.
  const struct {
    bool knowsLargeDrives;
    std::uint64_t offset;
    bool isSet;
    std::uint32_t offsetField;
    std::uint64_t longerField;
  } cases[] = {{true, 0xFFFFFFFE, true, 0xFFFFFFFE, 0},
               {true, 0xFFFFFFFF, true, 0xFFFFFFFF, 0xFFFFFFFF},
               {true, 0x100000000, true, 0xFFFFFFFF, 0x100000000},
               {false, 0xFFFFFFFF, true, 0xFFFFFFFF, 0},
               {false, 0x100000000, false, 0, 0}};
  for (const auto& [knows, offset, is_set, field, longer] : cases) {
    controller->PublishFlag(ATTR_NAME_GREATER_THAN_2TIB_PHYSICAL_DRIVES_SUPPORTED, knows);
    Configuration configuration{};
    EXPECT_EQ(Schema::SetDataOffset(*drive, configuration, offset), is_set);
    EXPECT_EQ(configuration.dwDataOffset, field);
    EXPECT_EQ(configuration.qwExtendedOffsetToData, longer);
  }
}

TEST_F(ConfiguredDrive, IsStampedWithWhatItsReaderHasToKnow) {
  // Stamp writes into what it is given, so it gets a copy. The plus sign turns the byte into an
  // int, which a failed comparison prints as a number and not as a character.
  const auto level = [&](const Configuration& configuration) {
    Configuration stamped = configuration;
    Schema::Stamp(*controller, stamped);
    EXPECT_EQ(stamped.bKVTScratchPadGUIOptions, 8);
    return +stamped.bKVTScratchPadConfigModMajorVer;
  };
  constexpr std::uint64_t too_many = std::uint64_t{1} << 34;
  const payload::DRIVE_PARAM_TABLE too_large{.wMaxCylinders = 0xFFFF, .bSectorsPerTrack = 32};
  /// Three drives of RAID 5.
  const auto raid5 = [&](std::uint64_t blocks, std::uint16_t strip, std::uint64_t offset = 0) {
    return Configuration{.bDataDistributionMode = 2,
                         .wFaultToleranceMode = 3,
                         .qwBigBlocksInLogicalDrive = blocks,
                         .logicalDriveParamTable = too_large,
                         .wDistributionBlocks = strip,
                         .pbBigDriveAssignmentMap = {0x07},
                         .qwExtendedOffsetToData = offset};
  };
  // The stamp is the highest version that something in the configuration calls for, and 4 is the
  // least. The table geometry alone asks for 8 and the many blocks for 9, so raid5(too_many, 0)
  // gives 9. A strip of 128 raises that to 10, but with 1000 blocks it stays at 8. A far offset
  // gives 10 even for a small drive.
  const std::pair<Configuration, int> cases[] = {
      {{}, 4},
      {{.qwBigBlocksInLogicalDrive = 1000, .pbBigSpareAssignmentMap = {1}}, 5},
      {{.qwBigBlocksInLogicalDrive = 1000, .pbBigSpareAssignmentMap = {1, 1}}, 7},
      {{.qwBigBlocksInLogicalDrive = 1000, .logicalDriveParamTable = too_large}, 8},
      {{.qwBigBlocksInLogicalDrive = too_many}, 9},
      {raid5(too_many, 128), 10},
      {raid5(1000, 128), 8},
      {raid5(too_many, 0), 9},
      {raid5(1000, 0, too_many), 10},
      {{.bFastParityInitialization = 1}, 11},
      {{.bMoreUnitFlags = 1}, 13},
      {{.bMoreUnitFlags = 8}, 14},
      {{.bKVTScratchPadVolumeAlignExponent = 1}, 15},
      {{.bLUCacheWritePolicy = 3}, 16},
  };
  for (const auto& [configuration, expected] : cases) EXPECT_EQ(level(configuration), expected);
  // The same configuration now gets 17 instead of 16, as the controller counts too. The flag stays
  // set, so this comes after the table.
  controller->PublishFlag(ATTR_NAME_4K_RAID_SUPPORTED, true);
  EXPECT_EQ(level({.bLUCacheWritePolicy = 3}), 17);
}

TEST(LogicalDriveConfiguration, KeepsToTheSizesThatAHostCanAddress) {
  // The boundaries are 65535 cylinders of 255 heads, with 63 or 32 sectors: 65535 * 255 * 63 is
  // 1052819775.
  constexpr std::uint64_t boundary_63 = 1052819775, boundary_32 = 534765600, large = std::uint64_t{1} << 40;
  // A divisor of 0 gives size 0 instead of a division by zero. In the second case 400000 / 4 * 3
  // is 300000, and whole cylinders of 255 * 63 = 16065 blocks leave 18 * 16065 = 289170. The
  // uncapped size comes back untouched, not even rounded to cylinders. The limit for booting is 32
  // bits unless clamping brings it down to the boundary.
  const std::pair<Schema::UserSize, std::uint64_t> cases[] = {
      {{.totalBlocks = 1000, .divisor = 0, .multiplier = 1, .granule = 1, .sectorsPerTrack = 63}, 0},
      {{.totalBlocks = 400000, .divisor = 4, .multiplier = 3, .granule = 256, .sectorsPerTrack = 63}, 289170},
      {{.totalBlocks = large, .divisor = 1, .multiplier = 1, .granule = 1, .sectorsPerTrack = 63}, boundary_63},
      {{.totalBlocks = large, .divisor = 1, .multiplier = 1, .granule = 1, .sectorsPerTrack = 63, .isUncapped = true},
       large},
      {{.totalBlocks = large,
        .divisor = 1,
        .multiplier = 1,
        .granule = 1,
        .sectorsPerTrack = 32,
        .isBootLimited = true},
       0xFFFFFFFF},
      {{.totalBlocks = large,
        .divisor = 1,
        .multiplier = 1,
        .granule = 1,
        .sectorsPerTrack = 32,
        .isBootLimited = true,
        .clampToBoot = true},
       boundary_32},
  };
  for (const auto& [size, expected] : cases) EXPECT_EQ(Schema::MaxUserSize(size), expected);

  const std::tm time{.tm_sec = 60, .tm_min = 45, .tm_hour = 13, .tm_mday = 15, .tm_mon = 2, .tm_year = 124};
  // From the top, the signature holds the low six bits of the number (0x42 leaves 2), the month
  // counted from 0, the day, hour, minute and second.
  EXPECT_EQ(Schema::GenerateSignature(0x42, time), 0x89EDB7C);
  // From the top, the timestamp holds the year 1900 + 124 = 2024 as 0x7E8, the month counted from
  // 1 as 3, then day, hour and minute. The seconds are left out.
  EXPECT_EQ(Schema::GenerateBackupTimestamp(time), 0x7E837B6D);
  // A time of zeros has no valid day. The layouts above would give something else than 0 for it,
  // so it is treated apart.
  EXPECT_EQ(Schema::GenerateSignature(1, {}) + Schema::GenerateBackupTimestamp({}), 0);

  payload::DRIVE_PARAM_TABLE table{};
  Schema::SetDriveParameterTable(table, 255, 63, 1024);
  // One byte of the table balances the others, so that all of them add up to 0 modulo 256.
  unsigned sum = 0;
  for (const std::uint8_t byte : bytes_of(table)) sum += byte;
  EXPECT_EQ(sum % 256, 0);
  EXPECT_EQ(table.bDriveControl, 8);
}

}  // namespace
