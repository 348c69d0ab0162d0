/*
 * Checks what an array reports about itself: its status, its sizes, the traits its drives share,
 * its label and its type. A simulated machine is built from a few lines of text and read once into
 * a tree. A test then changes what the devices tell, makes questions fail, or publishes attributes
 * straight into the tree, and refreshes the array alone. The results therefore depend on both
 * sources: fresh answers from the controller and attributes that the rest of the tree still holds.
 */
#include "storage/core/relatives.hpp"
#include "storage/schema/array.hpp"
#include "storage/schema/array_controller.hpp"
#include "storage/schema/physical_drive.hpp"
#include "tests/storage/operations/told_drive.hpp"

namespace {

using namespace names;
using namespace told;
using simulator::bmic;
using simulator::Fault;

/// A controller with the drives and logical drives of these lines, which has been read once.
class Arrays {
 public:
  explicit Arrays(std::string_view lines) : machine({"controller", lines}), root_(told::read(machine)) {}

  template <class Type>
  Type& find(std::size_t number = 0) {
    // Counts from zero in the order of the tree and throws if there are too few. The reference
    // stays good because the tree, and not the list that is searched, owns the object.
    return *Core::findDown<Type>(*root_).at(number);
  }
  /// What the controller tells of a drive, which is named as in the host.
  void tells(std::string_view drive, std::function<void(DriveStatus&)> changes) {
    // Replaces what was set for this drive before and does not add to it. Nothing shows in the
    // tree until something is read again.
    machine->device(drive).tells = std::move(changes);
  }
  /// Reads the array alone, and leaves everything else in the tree as it is.
  Schema::Array& readAgain(std::size_t number = 0) {
    find<Schema::Array>(number).Refresh();
    return find<Schema::Array>(number);
  }

  // Must be declared before the root, since members are set up in this order and reading the tree
  // needs a finished machine.
  const Machine machine;

 private:
  const std::shared_ptr<Schema::ModRoot> root_;
};

// The lines count drives from one, whereas find() and the questions to the controller count from
// zero. The spare is thus drive 4 here but number 3 there.
constexpr char with_spare[] = R"(
  sas-drive
  sas-drive
  sas-drive
  sas-drive
  logical-drive raid=5 drives=1-3 spares=4)";

TEST(ReadArray, TellsTheFirstOfItsTroubles) {
  // Where a case has two troubles, the status shows which one wins. A failed drive comes before
  // erasing, erasing before gaps, gaps before a spare that is too small, and that before
  // initializing.
  const struct {
    std::string spare, logical_drive;
    std::string_view status;
  } cases[] = {
      {"", "", "OK"},
      {"", "drives=1-3", "OK"},
      {"", "drives=1-3 state=drives-locked", "OK"},
      {"", "drives=1-3 state=drives-qualifying", "HAS_LOGICAL_DRIVE_WITH_SED_QUAL_STATUS"},
      {"", "drives=1-3 state=drives-not-qualified", "HAS_LOGICAL_DRIVE_WITH_SED_QUAL_STATUS"},
      {"", "drives=1-3 state=initialization-queued", "HAS_INITIALIZING_LOGICAL_DRIVE"},
      {"size=800", "drives=1-3 state=initializing", "SPARE_DRIVE_SIZE_TOO_SMALL"},
      {"size=800", "drives=1-3 gap=8", "LOGICAL_DRIVES_NOT_CONTIGUOUS"},
      {"", "drives=1-3 gap=8 state=erasing", "HAS_ERASING_DRIVE"},
      {"", "drives=\"1-3 5\" state=erasing", "HAS_FAILED_PHYSICAL_DRIVE"},
  };
  for (const auto& [spare, logical_drive, status] : cases) {
    SCOPED_TRACE(spare + " " + logical_drive);
    // The first logical drive is in every case and brings in the spare, whose line ends with the
    // extra setting. The fifth drive has failed from the start but concerns the array only once a
    // second logical drive uses it.
    Arrays arrays("sas-drive\nsas-drive\nsas-drive\nsas-drive " + spare +
                  "\nsas-drive state=failed\nlogical-drive raid=5 drives=1-3 spares=4" +
                  (logical_drive.empty() ? "" : "\nlogical-drive " + logical_drive));
    EXPECT_EQ(value_of(arrays.find<Schema::Array>(), ATTR_NAME_STATUS), status);
  }
}

/// Its drives are flashed when it has no status, or a good one from earlier.
TEST(ReadArray, IsNotWellWhenAQuestionStaysOpen) {
  const auto about = [](std::uint8_t opcode, std::uint8_t drive) {
    // Byte 2 of the command block holds the number of the drive, counted from zero. So 1 is a data
    // drive, whose silence counts as a failure, and 3 is the spare, whose silence leaves the
    // status unknown.
    return [=](const simulator::Passage& asked) { return bmic(opcode)(asked) && asked.block.at(2) == drive; };
  };
  const struct {
    simulator::Match question;
    std::string_view status;
  } cases[] = {{bmic(drive_status), "UNKNOWN"},
               {bmic(drive_configuration), "UNKNOWN"},
               {about(0x15, 1), "HAS_FAILED_PHYSICAL_DRIVE"},
               {about(0x15, 3), "UNKNOWN"}};
  for (const auto& [question, status] : cases)
    for (const Fault fault : {Fault::refused, Fault::failed, Fault::timed_out, Fault::cut_short}) {
      SCOPED_TRACE(&status - &cases[0].status);
      Arrays arrays(with_spare);
      // The faults begin after the first reading has gone well, so the array already has a good
      // status. It must be overwritten, however the question goes wrong.
      arrays.machine->traffic.disturb(fault, question, 1000);
      EXPECT_EQ(value_of(arrays.readAgain(), ATTR_NAME_STATUS), status);
    }
}

TEST(ReadArray, SeesWhatHasFailedSince) {
  using Status = payload::LOGICAL_DRIVE_STATUS;
  Arrays arrays(with_spare);
  auto& logical = arrays.machine->device<simulator::LogicalDrive>("logical-drive");
  EXPECT_EQ(value_of(arrays.readAgain(), ATTR_NAME_STATUS), "OK");
  // A spare has taken over: all drives that are asked are well, and so is the logical drive.
  logical.tells = [](auto&, Status& status) {
    // The offset in the status says where the map of failed drives begins, and its lowest bit
    // marks the first drive. Only this map gives the failure away.
    reinterpret_cast<std::uint8_t*>(&status)[status.wOffsetToExtendedDriveFailureMap] = 1;
  };
  EXPECT_EQ(value_of(arrays.readAgain(), ATTR_NAME_STATUS), "HAS_FAILED_PHYSICAL_DRIVE");
  // Takes the place of the function above, so the failure map is no longer touched. A logical
  // drive without any drives tells nothing that could be relied on, hence UNKNOWN.
  logical.tells = [](payload::LOGICAL_DRIVE_CONFIG& configuration, auto&) { configuration.wAssignedDrives = 0; };
  EXPECT_EQ(value_of(arrays.readAgain(), ATTR_NAME_STATUS), "UNKNOWN");
}

TEST(ReadArray, TellsWhatItsDrivesHaveInCommonAndHowMuchIsFree) {
  Arrays arrays(R"(
    sas-drive blocks=4096
    sas-drive blocks=4096 size=800
    logical-drive raid=1 drives=1-2)");
  arrays.tells("sas-drive-2", [](DriveStatus& status) { status.dwReservedBlocks = 1 << 20; });
  // The smaller drive and the larger reserve set the limits: 195312500 less 1048576 blocks leaves
  // 194263924 for each drive, and twice that at 4 KB is the total of 1554111392 KB. Data ends at
  // block 2097152 on both drives, which makes 16777216 KB used, or 1.08 percent.
  expect(arrays.readAgain(), {{ATTR_NAME_ARRAY_LABEL, "A"},
                              {ATTR_NAME_INTERFACE, "SAS_4K"},
                              {ATTR_NAME_ARRAY_DRIVE, "SAS_HDD_4K"},
                              {ATTR_NAME_SHINGLED_MAGNETIC_RECORDING_SUPPORT, "NONE"},
                              {ATTR_NAME_PHYSICAL_DRIVE_BLOCK_SIZE, "4096"},
                              {ATTR_NAME_ALIGNMENT_SIZE, "4096"},
                              {ATTR_NAME_TOTAL_BLOCKS_PER_PHYSICAL_DRIVE, "195312500"},
                              {ATTR_NAME_TOTAL_KB_PER_PHYSICAL_DRIVE, "781250000"},
                              {ATTR_NAME_RIS_BLOCKS_PER_PHYSICAL_DRIVE, "1048576"},
                              {ATTR_NAME_RIS_KB_PER_PHYSICAL_DRIVE, "4194304"},
                              {ATTR_NAME_ARRAY_MANAGED_SED_TYPE, "NONE"},
                              {ATTR_NAME_HAS_FAULT_TOLERANT_DRIVE, "TRUE"},
                              {ATTR_NAME_IS_ARRAY_TRANSFORMING, ""},
                              {ATTR_NAME_SPARE_REBUILD_MODE, "DEDICATED"},
                              {ATTR_NAME_ACCELERATION_MODE, "INDEPENDENT"},
                              {ATTR_NAME_ARRAY_HAS_GAPS, ""},
                              {ATTR_NAME_ARRAY_HAS_UNALIGNED_LOGICAL_DRIVES, "FALSE"},
                              {ATTR_NAME_NEXT_DATA_OFFSET, "2097152"},
                              {ATTR_NAME_FREE_BLOCKS, "384333544"},
                              {ATTR_NAME_FREE_KB, "1537334176"},
                              {ATTR_NAME_USED_KB, "16777216"},
                              {ATTR_NAME_TOTAL_KB, "1554111392"},
                              {ATTR_NAME_PERCENT_USED, "1.08"},
                              {ATTR_NAME_PERCENT_FREE, "98.92"}});
}

TEST(ReadArray, TellsOfItsDrivesWhatConcernsIt) {
  const auto feature = [](std::uint32_t flags) { return [=](DriveStatus& s) { s.dwDriveFeatureFlags = flags; }; };
  constexpr std::uint32_t opal = 1 << 13, enterprise = 1 << 14;
  const struct {
    std::uint32_t data, spare;
    std::string_view type;
  } cases[] = {{opal | enterprise, opal, "OPAL"}, {enterprise, opal | enterprise, "ENTERPRISE"}, {opal, 0, "NONE"}};
  // A type must be shared by all drives, the spare included. In the first case the data drives
  // have both bits and the spare narrows it down to OPAL; in the last the spare has neither, and
  // nothing is left.
  Arrays arrays(with_spare);
  for (const auto& [data, spare, type] : cases) {
    for (const std::string_view drive : {"sas-drive", "sas-drive-2", "sas-drive-3"}) arrays.tells(drive, feature(data));
    arrays.tells("sas-drive-4", feature(spare));
    expect(arrays.readAgain(), {{ATTR_NAME_ARRAY_MANAGED_SED_TYPE, type}});
  }

  arrays.find<Schema::ArrayController>().PublishChoice(ATTR_NAME_PREDICTIVE_SPARE_REBUILD, "ENABLED");
  // Number 3 is the spare. Neither its boot connector nor its failure may be counted for the
  // array, which the same changes to a data drive below then do.
  auto& spare = arrays.find<Schema::PhysicalDrive>(3);
  spare.PublishFlag(ATTR_NAME_DRIVE_ON_BOOT_CONNECTOR, true);
  spare.Publish(ATTR_NAME_STATUS, ATTR_VALUE_STATUS_FAILED_DUE_TO_PSA);
  expect(arrays.readAgain(), {{ATTR_NAME_ARRAY_ON_BOOT_CONNECTOR, "FALSE"},
                              {ATTR_NAME_HAS_FAILED_DRIVES_FROM_PREDICTIVE_SPARE_REBUILD, "FALSE"}});
  auto& data = arrays.find<Schema::PhysicalDrive>(2);
  data.PublishFlag(ATTR_NAME_DRIVE_ON_BOOT_CONNECTOR, true);
  data.Publish(ATTR_NAME_STATUS, ATTR_VALUE_STATUS_FAILED_DUE_TO_PSA);
  // The assignment clears the whole status except for the reason. The drive thus has no size and
  // no block size, so the array must fall back to 512 bytes and give 0 percent without dividing by
  // zero.
  arrays.tells("sas-drive-2", [](DriveStatus& status) { status = {.bLastFailureReason = 0x25}; });
  expect(arrays.readAgain(), {{ATTR_NAME_ARRAY_ON_BOOT_CONNECTOR, "TRUE"},
                              {ATTR_NAME_HAS_FAILED_DRIVES_FROM_PREDICTIVE_SPARE_REBUILD, "TRUE"},
                              {ATTR_NAME_ARRAY_HAS_HOTPLUG_ERROR_DRIVE, "TRUE"},
                              {ATTR_NAME_TOTAL_BLOCKS_PER_PHYSICAL_DRIVE, "0"},
                              {ATTR_NAME_PHYSICAL_DRIVE_BLOCK_SIZE, "512"},
                              {ATTR_NAME_INTERFACE, "SAS"},
                              {ATTR_NAME_PERCENT_FREE, "0"}});
}

TEST(ReadArray, HasALabelThatCountsOnBehindZ) {
  std::string drives, logical_drives;
  // Each drive gets an array of its own. The label at index 25 is Z, and 26 and 27 must go on with
  // two letters, AA and AB.
  for (int number = 1; number <= 28; ++number) {
    drives += "sas-drive\n";
    logical_drives += "logical-drive drives=" + std::to_string(number) + "\n";
  }
  Arrays arrays(drives + logical_drives);
  for (const auto& [number, label] : {std::pair(0, "A"), {25, "Z"}, {26, "AA"}, {27, "AB"}})
    expect(arrays.find<Schema::Array>(number), {{ATTR_NAME_ARRAY_LABEL, label}});
}

constexpr std::string_view primary = "SPLIT_MIRROR_SET_PRIMARY", backup = "SPLIT_MIRROR_SET_BACKUP",
                           orphan = "SPLIT_MIRROR_SET_BACKUP_ORPHAN";

/// The first array has two logical drives, and the second, which holds the other half, one or two.
TEST(ReadArray, IsOfTheTypeOfItsLogicalDrives) {
  // The first two columns are the types that the logical drives start with, and the last two those
  // after reading the array. A split mirror holds as primary only if both are primary and the
  // other array has as many logical drives; otherwise the primaries become DATA. A backup without
  // its match makes the array an orphan, and DATA beside it turns into an orphan too.
  const struct {
    std::string_view first, second, array, first_then, second_then;
    bool is_matched = true;
  } cases[] = {
      {"DATA", "DATA", "DATA", "DATA", "DATA"},        {"DATA", "", "DATA", "DATA", ""},
      {"DATA", primary, "DATA", "DATA", "DATA"},       {primary, "", "DATA", "DATA", "DATA"},
      {primary, primary, primary, primary, primary},   {primary, primary, "DATA", "DATA", "DATA", false},
      {backup, primary, backup, backup, primary},      {"DATA", backup, orphan, orphan, orphan, false},
      {backup, orphan, orphan, backup, orphan, false}, {orphan, backup, orphan, orphan, backup},
      {"CACHE", "CACHE", "CACHE", "CACHE", "CACHE"},
  };
  for (const auto& [first, second, type, first_then, second_then, is_matched] : cases) {
    SCOPED_TRACE(std::string(first) + ", " + std::string(second));
    Arrays arrays(std::string("sas-drive\nsas-drive\nlogical-drive drives=1\nlogical-drive drives=1\n") +
                  "logical-drive drives=2" + (is_matched ? "\nlogical-drive drives=2" : ""));
    auto &one = arrays.find<Schema::LogicalDrive>(0), &other = arrays.find<Schema::LogicalDrive>(1);
    // The signatures tie the halves together: the first logical drive names 2 as its other half,
    // and the third, which lies in the second array, carries 2.
    one.Receive(ATTR_NAME_SIGNATURE, 1);
    one.Receive(ATTR_NAME_SIGNATURE_OTHER, 2);
    arrays.find<Schema::LogicalDrive>(2).Receive(ATTR_NAME_SIGNATURE, 2);
    // Types from the first reading are removed, so that each case starts from its own.
    for (auto* const drive : {&one, &other}) drive->Clear(ATTR_NAME_LOGICAL_DRIVE_TYPE);
    one.PublishChoice(ATTR_NAME_LOGICAL_DRIVE_TYPE, first);
    other.PublishChoice(ATTR_NAME_LOGICAL_DRIVE_TYPE, second);
    expect(arrays.readAgain(), {{ATTR_NAME_ARRAY_TYPE, type}});
    // Refreshing the array also writes to its logical drives, which are checked here without being
    // read again themselves.
    expect(one, {{ATTR_NAME_LOGICAL_DRIVE_TYPE, first_then}});
    expect(other, {{ATTR_NAME_LOGICAL_DRIVE_TYPE, second_then}});
  }
}

}  // namespace
