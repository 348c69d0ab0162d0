// What a controller tells of a logical drive, and what becomes of it when the drive is read.
#include "storage/core/relatives.hpp"
#include "storage/operations/read/logical_drive/split_mirror.hpp"
#include "storage/schema/array.hpp"
#include "tests/storage/operations/told_controller.hpp"

namespace {

using namespace names;
using namespace told;
using Configuration = payload::LOGICAL_DRIVE_CONFIG;
using Status = payload::LOGICAL_DRIVE_STATUS;
using Surface = payload::SURFACE_STATUS;
using simulator::Answer;
using simulator::Bytes;

constexpr const char* raid5 = "sas-drive\nsas-drive\nsas-drive\nsas-drive\nlogical-drive raid=5 drives=1-4 name=DATA";

/// Changes what the controller tells of its first logical drive.
Told drive_tells(std::function<void(Configuration&, Status&)> changes) {
  return [=](KestroArray& c) {
    dynamic_cast<simulator::LogicalDrive&>(*c.at(std::array<std::uint8_t, 8>{0, 0, 0, 0x40})).tells = changes;
  };
}
Told configuration(std::function<void(Configuration&)> changes) {
  return drive_tells([=](Configuration& c, Status&) { changes(c); });
}

void check_drive(std::initializer_list<Case> cases) {
  for (Case each : cases) {
    each.device = "LD:0";
    if (each.behind.empty()) each.behind = raid5;
    check({each});
  }
}

TEST(ReadLogicalDrive, TellsAllOfAHealthyOne) {
  check_drive({{.expected = {{ATTR_NAME_RAID, "5"},
                             {ATTR_NAME_LOGICAL_DRIVE_NAME, "DATA"},
                             {ATTR_NAME_BOOT_SUPPORT, "ENABLED"},
                             {ATTR_NAME_IS_VOLUME_HIDDEN, "FALSE"},
                             {ATTR_NAME_DRIVES_FOR_FAULT_TOLERANCE, "1"},
                             {ATTR_NAME_PARITY_GROUP_COUNT, ""},
                             {ATTR_NAME_PARITY_SHIFT, "EVERY_STRIPE"},
                             {ATTR_NAME_PARITY_DISTRIBUTION, "LEFT_ASYMMETRIC"},
                             {ATTR_NAME_STATE, ""},
                             {ATTR_NAME_BACKUP_TIMESTAMP, ""},
                             {ATTR_NAME_SPARE_REBUILD_MODE, "DEDICATED"},
                             {ATTR_NAME_BLOCK_SIZE, "512"},
                             {ATTR_NAME_DATA_OFFSET, "0"},
                             {ATTR_NAME_BLOCKS_PER_DRIVE, "2097152"},
                             {ATTR_NAME_TOTAL_BLOCKS, "8388608"},
                             {ATTR_NAME_USEABLE_BLOCKS, "6291456"},
                             {ATTR_NAME_VOLUME_SIZE_KB, "3145728"},
                             {ATTR_NAME_ALIGNED, "TRUE"},
                             {ATTR_NAME_STRIPE_SIZE, "512"},
                             {ATTR_NAME_STRIPE_SIZE_KB, "256"},
                             {ATTR_NAME_STRIPE_SIZE_FULL_VOLUME, "1536"},
                             {ATTR_NAME_STRIPE_SIZE_FULL_VOLUME_KB, "768"},
                             {ATTR_NAME_BOOT_TARGET, ""}}}});
}

TEST(ReadLogicalDrive, TellsItsLayoutAndItsOwnersMarks) {
  check_drive({
      {.expected = {{ATTR_NAME_RAID, "50"},
                    {ATTR_NAME_PARITY_GROUP_COUNT, "2"},
                    {ATTR_NAME_STRIPE_SIZE_FULL_VOLUME, "1024"}},
       .behind = "sas-drive\nsas-drive\nsas-drive\nsas-drive\nsas-drive\nsas-drive\nlogical-drive raid=50 drives=1-6"},
      {.expected = {{ATTR_NAME_RAID, "1"}, {ATTR_NAME_PARITY_SHIFT, ""}, {ATTR_NAME_PARITY_DISTRIBUTION, ""}},
       .behind = "sas-drive\nsas-drive\nlogical-drive raid=1 drives=1-2"},
      {configuration([](Configuration& c) {
         c.wFaultToleranceMode = 7;
         c.bParityShiftFactor = 5;
         c.bParityDistributionMode = 0xFF;
         c.bConfigurationFlags = 1;
         c.bBIOSDisableFlag = 3;
         c.dwKVTScratchPadBackupTimestamp = 2022u << 20 | 4 << 16 | 26 << 11 | 9 << 6 | 5;
         c.dwBlocksOnVolume = 0xFFFFFFFF;
         c.qwBigBlocksInLogicalDrive = 1ull << 33;
       }),
       {{ATTR_NAME_RAID, ""},
        {ATTR_NAME_PARITY_SHIFT, "UNKNOWN"},
        {ATTR_NAME_PARITY_DISTRIBUTION, "RIGHT_SYMMETRIC"},
        {ATTR_NAME_STATE, "POTENTIAL_STRIPE_SIZE_LOCK_UP"},
        {ATTR_NAME_BOOT_SUPPORT, "DISABLED"},
        {ATTR_NAME_IS_VOLUME_HIDDEN, "TRUE"},
        {ATTR_NAME_BACKUP_TIMESTAMP, "2022-04-26 09:05"},
        {ATTR_NAME_USEABLE_BLOCKS, "8589934592"},
        {ATTR_NAME_STRIPE_SIZE_FULL_VOLUME, "0"}}},
      {configuration([](Configuration& c) { c.dwKVTScratchPadBackupTimestamp = 0xFFFFFFFF; }),
       {{ATTR_NAME_BACKUP_TIMESTAMP, "4095-15-31 31:63"}}},
  });
}

/// The reply to a question about the first logical drive's identity.
Answer identity_with(std::string_view label, std::uint8_t identifier) {
  payload::IDENTIFY_LOGICAL_DRIVE identity{};
  label.copy(identity.sVolumeLabel, sizeof identity.sVolumeLabel);
  identity.bPage83Identifier[15] = identifier;
  return {bytes_of(identity)};
}

TEST(ReadLogicalDrive, TellsItsNameAndByWhichIdentifierTheHostKnowsIt) {
  const std::string full = std::string(63, 'A') + '\x01';
  Bytes page{0, 0x83, 0, 20, 1, 3, 0, 16, 0x60};
  page.resize(24);
  const struct {
    Answer identity;
    std::string name, identifier;
  } cases[] = {
      {identity_with({"A\0B\x7F\0", 5}, 7), "A B", "00000000000000000000000000000007"},
      {identity_with("", 0), "", "60000000000000000000000000000000"},
      {identity_with(full, 7), std::string(63, 'A') + ' ', "00000000000000000000000000000007"},
      {Answer::refusal({}), "", "60000000000000000000000000000000"},
  };
  for (const auto& [identity, name, identifier] : cases) {
    const Machine machine{"controller", raid5};
    machine->traffic.answer(simulator::bmic(0x10), identity);
    machine->traffic.answer(
        [](const simulator::Passage& passage) { return passage.block[0] == 0x12 && passage.block[2] == 0x83; }, {page});
    const auto root = read(machine);
    const auto drive = Core::findDown<Schema::LogicalDrive>(*root).at(0);
    EXPECT_EQ(drive->getValueFor(ATTR_NAME_LOGICAL_DRIVE_NAME), name);
    EXPECT_EQ(drive->getValueFor(ATTR_NAME_VOLUME_UNIQUE_IDENTIFIER), identifier);
  }
}

TEST(ReadLogicalDrive, TellsHowTheControllerLooksItOver) {
  const auto surface = [](std::uint8_t state, std::function<void(Surface&)> more = {}) -> Told {
    return [=](KestroArray& c) {
      auto& reply = c.tells<Surface>(surface_analysis);
      reply.pbBigSurfaceAnalysisStatus[0] = state;
      reply.pdwSurfaceAnalysisPassCount[0] = 3;
      if (more) more(reply);
    };
  };
  /// Behind the reply's fixed part.
  const auto extended = [](std::uint16_t state, std::uint32_t fixed_length) {
    return [=](Surface& s) {
      constexpr std::uint32_t start = offsetof(Surface, reserved1);
      s.dwFixedStructureLength = fixed_length;
      s.wMaximumLogicalDevicesSupported = 64;
      s.dwOffsetToExtendedSurfaceAnalysisStatus = start;
      s.dwOffsetToExtendedInitializationPercentComplete = start + 2;
      s.dwOffsetToExtendedSurfaceAnalysisPassCount = 0xFFFFFFF0;
      s.reserved1[0] = static_cast<std::uint8_t>(state);
      s.reserved1[1] = static_cast<std::uint8_t>(state >> 8);
      s.reserved1[2] = 37;
      s.bInitializationPercentageComplete = 12;
    };
  };
  const auto initialization = ATTR_NAME_PARITY_INITIALIZATION_STATUS;
  const auto percentage = ATTR_NAME_PARITY_INITIALIZATION_PERCENTAGE;
  const auto error = ATTR_NAME_SURFACE_ANALYSIS_UNCORRECTED_ERROR;
  check_drive({
      {surface(0x38),
       {{error, "BOTH_PASSES"}, {initialization, "NOT_STARTED"}, {ATTR_NAME_SURFACE_ANALYSIS_PASS_COUNT, "3"}}},
      {surface(0x20), {{error, "CURRENT_PASS"}, {initialization, ""}}},
      {surface(0x19), {{error, "PREVIOUS_PASS"}, {initialization, "COMPLETED"}, {percentage, ""}}},
      {surface(0x0B), {{error, "NONE"}, {initialization, "FAILED"}}},
      {surface(0x88), {{initialization, "IN_PROGRESS"}, {percentage, ""}}},
      {surface(0, extended(0x208, 1446)),
       {{initialization, "IN_PROGRESS"}, {percentage, "37"}, {ATTR_NAME_SURFACE_ANALYSIS_PASS_COUNT, ""}}},
      {surface(0, extended(0x208, 1442)), {{initialization, "IN_PROGRESS"}, {percentage, "12"}}},
      {.told = surface(0x38),
       .expected = {{error, ""}, {initialization, ""}, {ATTR_NAME_SURFACE_ANALYSIS_PASS_COUNT, ""}},
       .behind = "sas-drive\nlogical-drive"},
  });
}

}  // namespace
