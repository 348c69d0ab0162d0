// What a controller tells of a logical drive, and what becomes of it when the drive is read.
#include "storage/core/device_operation.hpp"
#include "storage/core/relatives.hpp"
#include "storage/operations/read/logical_drive/publishers.hpp"
#include "storage/schema/array.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;
using namespace told;
using Configuration = payload::LOGICAL_DRIVE_CONFIG;
using Status = payload::LOGICAL_DRIVE_STATUS;
using Surface = payload::SURFACE_STATUS;
using simulator::Answer;
using simulator::Bytes;

// With 2097152 blocks per drive the four drives give 8388608 in total, and RAID 5 leaves three of
// them for data, 6291456 blocks.
constexpr const char* raid5 = "sas-drive\nsas-drive\nsas-drive\nsas-drive\nlogical-drive raid=5 drives=1-4 name=DATA";

/// Changes what the controller tells of its first logical drive.
Told drive_tells(std::function<void(Configuration&, Status&)> changes) {
  // The closure holds its own copy of the changes, so it can run long after the call that made it.
  // The cast is to a reference and throws if the device at that address is no logical drive, so a
  // wrong machine description ends the test instead of being passed over.
  return [=](KestroArray& c) {
    dynamic_cast<simulator::LogicalDrive&>(*c.at(std::array<std::uint8_t, 8>{0, 0, 0, 0x40})).tells = changes;
  };
}
Told configuration(std::function<void(Configuration&)> changes) {
  return drive_tells([=](Configuration& c, Status&) { changes(c); });
}

// Cases are copied because the elements of an initializer list are const. One without a machine of
// its own gets the RAID 5 one, so a case that needs another layout has to fill in behind. They go
// to check one at a time.
void check_drive(std::initializer_list<Case> cases) {
  for (Case each : cases) {
    each.device = "LD:0";
    if (each.behind.empty()) each.behind = raid5;
    check({each});
  }
}

// The sizes depend on each other: 6291456 useable blocks of 512 bytes are 3145728 KB, a strip of
// 512 blocks is 256 KB, and the three data drives make a full stripe of 1536 blocks or 768 KB. A
// change to raid5 or to the simulator's defaults moves several of these values together.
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
                             {ATTR_NAME_STATUS, "OK"},
                             {ATTR_NAME_BOOT_TARGET, ""}}}});
}

// The full stripe of RAID 50 is counted within one parity group: six drives in two groups are
// three each, one of them parity, so 2 * 512 = 1024 blocks and not 2048 for the whole volume.
TEST(ReadLogicalDrive, TellsItsLayoutAndItsOwnersMarks) {
  check_drive({
      {.expected = {{ATTR_NAME_RAID, "50"},
                    {ATTR_NAME_PARITY_GROUP_COUNT, "2"},
                    {ATTR_NAME_STRIPE_SIZE_FULL_VOLUME, "1024"}},
       .behind = "sas-drive\nsas-drive\nsas-drive\nsas-drive\nsas-drive\nsas-drive\nlogical-drive raid=50 drives=1-6"},
      {.expected = {{ATTR_NAME_DATA_OFFSET, "63"},
                    {ATTR_NAME_STATUS, "ERASE_IN_PROGRESS"},
                    {ATTR_NAME_ERASE_STATUS, "ERASING"},
                    {ATTR_NAME_ERASE_PATTERN, "1"},
                    {ATTR_NAME_ERASE_PERCENT_COMPLETE, "42"}},
       .behind = "sas-drive\nlogical-drive gap=63 state=erasing percent=42"},
      {.expected = {{ATTR_NAME_RAID, "1"}, {ATTR_NAME_PARITY_SHIFT, ""}, {ATTR_NAME_PARITY_DISTRIBUTION, ""}},
       .behind = "sas-drive\nsas-drive\nlogical-drive raid=1 drives=1-2"},
      {configuration([](Configuration& c) {
         // A fault tolerance mode that has no RAID level leaves the level empty, and the full
         // stripe, which depends on it, comes out as 0. An odd shift factor becomes UNKNOWN
         // instead of failing the read.
         c.wFaultToleranceMode = 7;
         c.bParityShiftFactor = 5;
         c.bParityDistributionMode = 0xFF;
         c.bConfigurationFlags = 1;
         c.bBIOSDisableFlag = 3;
         // The timestamp is packed into 32 bits: 12 for the year from bit 20, 4 for the month from
         // bit 16, 5 for the day from bit 11, 5 for the hour from bit 6 and 6 for the minute.
         // Nothing checks the ranges, so the next case, with all bits set, reads as month 15 and
         // minute 63.
         c.dwKVTScratchPadBackupTimestamp = 2022u << 20 | 4 << 16 | 26 << 11 | 9 << 6 | 5;
         // With the 32-bit count at its maximum the useable blocks come from the 64-bit field,
         // here 2^33 = 8589934592, which the smaller field couldn't hold.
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
  // Copying stops at the size of the field and adds no terminator, so a label that fills the field
  // has no NUL behind it. A reader must go by the field's size.
  label.copy(identity.sVolumeLabel, sizeof identity.sVolumeLabel);
  // The identifier has 16 bytes and is printed from the first to the last, so a 7 in byte 15
  // appears as the last of 32 hexadecimal digits.
  identity.bPage83Identifier[15] = identifier;
  return {bytes_of(identity)};
}

TEST(ReadLogicalDrive, TellsItsNameAndByWhichIdentifierTheHostKnowsIt) {
  const std::string full = std::string(63, 'A') + '\x01';
  // A device identification page: four bytes of header announce 20 more, then come a descriptor
  // header of four bytes and a 16-byte identifier that starts with 0x60. Resizing to 4 + 4 + 16 =
  // 24 bytes fills the rest of the identifier with zeros.
  Bytes page{0, 0x83, 0, 20, 1, 3, 0, 16, 0x60};
  page.resize(24);
  // A NUL inside the label becomes a space, and the 0x7F and NUL at its end vanish, but the last
  // character of a label 64 long stays as a space. The first label needs its explicit length, or
  // it would end at the NUL behind the A. With identifier 0 or a refused reply, the identifier
  // comes from the page instead.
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
    // Each case gets a new machine, so that no answer set for one case is left over in the next.
    const Machine machine{"controller", raid5};
    machine->traffic.answer(simulator::bmic(0x10), identity);
    // Opcode 0x12 is the SCSI INQUIRY, and its byte 2 holds the page code. Matching on both leaves
    // other inquiries to the simulator. The answers have to be in place before read, which already
    // asks for the identity.
    machine->traffic.answer(
        [](const simulator::Passage& passage) { return passage.block[0] == 0x12 && passage.block[2] == 0x83; }, {page});
    const auto root = read(machine);
    const auto drive = Core::findDown<Schema::LogicalDrive>(*root).at(0);
    EXPECT_EQ(drive->getValueFor(ATTR_NAME_LOGICAL_DRIVE_NAME), name);
    EXPECT_EQ(drive->getValueFor(ATTR_NAME_VOLUME_UNIQUE_IDENTIFIER), identifier);
  }
}

TEST(ReadLogicalDrive, TellsHowTheControllerLooksItOver) {
  // Sets the state and pass count at index 0, which belongs to the first logical drive. Further
  // changes come last, so they can override what was set here.
  const auto surface = [](std::uint8_t state, std::function<void(Surface&)> more = {}) -> Told {
    return [=](KestroArray& c) {
      auto& reply = c.tells<Surface>(surface_analysis);
      reply.pbBigSurfaceAnalysisStatus[0] = state;
      reply.pdwSurfaceAnalysisPassCount[0] = 3;
      // Calling an empty std::function throws, and most cases pass none.
      if (more) more(reply);
    };
  };
  /// Behind the reply's fixed part.
  const auto extended = [](std::uint16_t state, std::uint32_t fixed_length) {
    return [=](Surface& s) {
      // The extended values are laid into the reserved bytes: a 16-bit state at start, low byte
      // first, and one byte of percentage at start + 2. That suffices for one drive; a second
      // drive's state would fall on the percentage.
      constexpr std::uint32_t start = offsetof(Surface, reserved1);
      s.dwFixedStructureLength = fixed_length;
      s.wMaximumLogicalDevicesSupported = 64;
      s.dwOffsetToExtendedSurfaceAnalysisStatus = start;
      s.dwOffsetToExtendedInitializationPercentComplete = start + 2;
      // An offset far outside the reply. The pass count must then be left out, neither read from
      // there nor taken from the fixed part, which still says 3.
      s.dwOffsetToExtendedSurfaceAnalysisPassCount = 0xFFFFFFF0;
      s.reserved1[0] = static_cast<std::uint8_t>(state);
      s.reserved1[1] = static_cast<std::uint8_t>(state >> 8);
      s.reserved1[2] = 37;
      // The older percentage differs from the 37 above, so the result shows which of the two was
      // read.
      s.bInitializationPercentageComplete = 12;
    };
  };
  const auto initialization = ATTR_NAME_PARITY_INITIALIZATION_STATUS;
  const auto percentage = ATTR_NAME_PARITY_INITIALIZATION_PERCENTAGE;
  const auto error = ATTR_NAME_SURFACE_ANALYSIS_UNCORRECTED_ERROR;
  // Bit 0x20 tells of an error in the current pass and 0x10 in the previous one, so 0x38 gives
  // BOTH_PASSES. Initialization is told when 0x08 is set, and in 0x0B failure (0x02) outweighs
  // completion (0x01). In progress is 0x80 in the fixed part but 0x200 in the extended state. A
  // fixed length of 1442 no longer covers the offset of the extended percentage, so the older 12
  // is used. The volume on a single drive tells nothing, whatever its state.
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

TEST(ReadLogicalDrive, TellsHowItFitsItsController) {
  const Machine machine{"controller", raid5};
  const auto root = read(machine);
  const auto drive = Core::findDown<Schema::LogicalDrive>(*root).at(0);
  const auto controller = root->children().front();
  // Performs the operation on the drive that was already found, so attributes set on it, its array
  // and its controller by hand stay in place and are used by the new read.
  const auto read_again = [&] {
    Core::DeviceOperation operation(OPERATION_READ_LOGICAL_DRIVE_INFO);
    EXPECT_TRUE(drive->perform(operation));
  };
  // Applied after the first read, so these values reach the attributes with the first read_again.
  // An offset of 63 blocks is 32256 bytes, no multiple of 4096, hence not aligned.
  drive_tells([](Configuration& c, Status& s) {
    c.dwDataOffset = 63;
    s.bManagedSEDVolumeFlags = 2;
    s.bEncryptionFlags = 1;
  })(machine->device<KestroArray>("controller"));
  controller->PublishFlag(ATTR_NAME_CONTROLLER_MANAGED_SED_SUPPORTED, true);
  controller->PublishFlag(ATTR_NAME_ENCRYPTION_ENABLED, true);
  controller->PublishFlag(ATTR_NAME_ENCRYPTION_PRENDAL_MIXING_SUPPORTED, false);
  drive->pParent()->Publish(ATTR_NAME_ALIGNMENT_SIZE, 4096);
  drive->pParent()->PublishChoice(ATTR_NAME_ACCELERATION_MODE, "ACCELERATED_IO_PATH");
  const std::string identifier = drive->getValueFor(ATTR_NAME_VOLUME_UNIQUE_IDENTIFIER);
  const struct {
    std::string primary, secondary;
    bool isBootTarget;
  } cases[] = {{identifier, "", true}, {"other", identifier, true}, {"other", "", false}};
  // The drive boots if it matches either the primary or the secondary volume. The case without a
  // match comes last, because it also shows that a flag set by earlier reads is taken back.
  for (const auto& [primary, secondary, is_boot_target] : cases) {
    controller->Receive(ATTR_NAME_BOOT_VOLUME_PRIMARY, primary);
    controller->Receive(ATTR_NAME_BOOT_VOLUME_SECONDARY, secondary);
    read_again();
    EXPECT_EQ(drive->hasAttributeAndIsTrue(ATTR_NAME_BOOT_TARGET), is_boot_target) << primary;
  }
  EXPECT_TRUE(drive->hasAttributeAndIsFalse(ATTR_NAME_ALIGNED));
  EXPECT_TRUE(drive->hasAttributeAndIsTrue(ATTR_NAME_ENCRYPTION_PRENDAL_MIXING_WARNING));
  EXPECT_TRUE(drive->hasAttributeAndIsFalse(ATTR_NAME_MANAGED_SED_VOLUME_SECURED));
  // The drive's own reply carries this flag, but it is published on the controller.
  EXPECT_TRUE(controller->hasAttributeAndIsTrue(ATTR_NAME_MANAGED_SED_CONTROLLER_BUSY));

  // The read still succeeds when the identity times out, since read_again expects it to. What must
  // not happen is that a missing identifier is taken for a match with the missing secondary
  // volume.
  machine->traffic.disturb(simulator::Fault::timed_out, simulator::bmic(0x10), 100);
  read_again();
  EXPECT_FALSE(drive->hasAttribute(ATTR_NAME_BOOT_TARGET)) << "without an identifier, as the secondary boot volume is";
}

/// Its drives are flashed when it seems to be well.
TEST(ReadLogicalDrive, IsNotWellWhenAQuestionStaysOpenOrItIsGone) {
  // The last entry names no question to break: for it the configuration is emptied instead, so the
  // replies arrive but describe no drive.
  constexpr std::uint8_t none = 0, questions[] = {drive_configuration, drive_status, none};
  for (const std::uint8_t question : questions) {
    const Machine machine{"controller", raid5};
    const auto root = read(machine);
    const auto drive = Core::findDown<Schema::LogicalDrive>(*root).at(0);
    EXPECT_EQ(value_of(*drive, ATTR_NAME_STATUS), "OK");
    machine->traffic.disturb(simulator::Fault::timed_out, simulator::bmic(question), 100);
    if (question == none) configuration([](Configuration& c) { c = {}; })(machine->device<KestroArray>("controller"));
    Core::DeviceOperation operation(OPERATION_READ_LOGICAL_DRIVE_INFO);
    EXPECT_FALSE(drive->perform(operation));
    // A failed read has to replace the OK of the first read, or a stale status would go on
    // vouching for the drive.
    EXPECT_EQ(value_of(*drive, ATTR_NAME_STATUS), "UNKNOWN");
  }
}

TEST(SplitMirror, HasTwoHalvesThatNameEachOther) {
  using Changes = std::vector<std::pair<std::string_view, std::string_view>>;
  // Both halves start out as matching RAID 0 volumes, and a case lists only what differs. With
  // n-way mirroring a RAID 1 half of 2001 blocks matches a RAID 0 half of 1000, as 2001 / 2 is
  // 1000 with the odd block dropped. A difference in encryption counts only while the controller
  // has encryption enabled.
  const struct {
    std::string_view ofController;  ///< what is switched on
    Changes first, second;
    bool areSiblings;
  } cases[] = {
      {"", {}, {}, true},
      {"", {}, {{ATTR_NAME_SIGNATURE_OTHER, "3"}}, false},
      {"", {{ATTR_NAME_SIGNATURE, "3"}}, {}, false},
      {"", {}, {{ATTR_NAME_TOTAL_BLOCKS, "1001"}}, false},
      {"", {}, {{ATTR_NAME_STRIPE_SIZE, ""}}, false},
      {"", {{ATTR_NAME_RAID, ATTR_VALUE_RAID_5}}, {{ATTR_NAME_RAID, ATTR_VALUE_RAID_5}}, false},
      {"", {{ATTR_NAME_RAID, ATTR_VALUE_RAID_1}, {ATTR_NAME_TOTAL_BLOCKS, "2001"}}, {}, false},
      {ATTR_NAME_NWAY_MIRRORING_ENABLED,
       {{ATTR_NAME_RAID, ATTR_VALUE_RAID_1}, {ATTR_NAME_TOTAL_BLOCKS, "2001"}},
       {},
       true},
      {ATTR_NAME_NWAY_MIRRORING_ENABLED,
       {{ATTR_NAME_RAID, ATTR_VALUE_RAID_1}},
       {{ATTR_NAME_RAID, ATTR_VALUE_RAID_10}},
       false},
      {"", {{ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION, "on"}}, {}, true},
      {ATTR_NAME_ENCRYPTION_ENABLED, {{ATTR_NAME_LOGICAL_DRIVE_ENCRYPTION, "on"}}, {}, false},
  };
  for (int number = 1; const auto& [of_controller, of_first, of_second, are_siblings] : cases) {
    SCOPED_TRACE("case " + std::to_string(number++));
    Core::AttributeSource controller;
    Schema::LogicalDrive first(0, ""), second(1, "");
    const auto change = [](Core::AttributeSource& device, const Changes& changes) {
      for (const auto& [attribute, value] : changes) device.Receive(attribute, value);
    };
    // These common values must be received before the changes of the case, which replace some of
    // them. The signatures are crossed: the first has 1 and names 2, the second has 2 and names 1.
    for (Schema::LogicalDrive* const drive : {&first, &second})
      change(*drive, {{ATTR_NAME_SIGNATURE, drive == &first ? "1" : "2"},
                      {ATTR_NAME_SIGNATURE_OTHER, drive == &first ? "2" : "1"},
                      {ATTR_NAME_RAID, ATTR_VALUE_RAID_0},
                      {ATTR_NAME_TOTAL_BLOCKS, "1000"},
                      {ATTR_NAME_STRIPE_SIZE, "512"},
                      {ATTR_NAME_SECTORS, "32"},
                      {ATTR_NAME_ARRAY_ACCELERATOR, "on"},
                      {ATTR_NAME_DATA_OFFSET, "0"}});
    if (!of_controller.empty()) controller.PublishFlag(of_controller, true);
    change(first, of_first);
    change(second, of_second);
    EXPECT_EQ(Operations::isSplitMirrorSibling(controller, first, second), are_siblings);
    // The answer may not depend on which half is asked about first, and a drive is not its own
    // sibling, as its signature differs from the one it names.
    EXPECT_EQ(Operations::isSplitMirrorSibling(controller, second, first), are_siblings);
    EXPECT_FALSE(Operations::isSplitMirrorSibling(controller, first, first));
  }
}

}  // namespace
