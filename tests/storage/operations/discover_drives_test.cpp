/*
 * Checks which physical drives a simulated controller is found to have and what each is said to be
 * used for, also when answers are lost, cut or refused. A case builds a Machine, sets its answers
 * or faults, and reads it into a device tree that drives_of and value_of then look into. Faults
 * must be set before the read or Reenumerate that should meet them. Several tests share the layout
 * of set_up_drives, so a change to its sets has to be followed in their tables.
 */
#include <bit>
#include <variant>

#include "storage/core/relatives.hpp"
#include "storage/schema/array.hpp"
#include "storage/schema/physical_drive.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;
using namespace told;
using Configuration = payload::LOGICAL_DRIVE_CONFIG;
using Status = payload::LOGICAL_DRIVE_STATUS;

constexpr std::uint8_t original_configuration = 0x55, special_inquiry = 0x92;
// One configuration reply carries both the data and the spare set, so the two places must differ;
// a status reply carries one set and uses the first.
constexpr std::uint16_t first_set = 900, second_set = 950;  ///< in the unused part of a reply

/// Says where the set of drives stands, and which of the first eight are in it.
template <class Payload>
void put_set(Payload& reply, le16 Payload::*offset, std::uint16_t place, std::uint8_t drives) {
  reply.*offset = place;
  // Writes one byte at that distance from the start of the reply, bit n standing for drive n:
  // 0b1000 is drive 3. The place has to lie within Payload.
  reinterpret_cast<std::uint8_t*>(&reply)[place] = drives;
}

// Logical drive 0 has drives 0 and 1 with spare 3, logical drive 2 has drive 2 with the active
// spare 4, and drive 5 is left over from the earlier layout of the latter. Drive 6 is in no set,
// so it alone may be called unassigned.
void set_up_drives(KestroArray& controller) {
  const struct {
    std::uint8_t number, data, spare, active_spare;
  } drives[] = {{0, 0b0011, 0b1000, 0}, {2, 0b0100, 0, 0b10000}};
  // Two are configured but their numbers are 0 and 2, so a search that ended after number 1 would
  // miss the second.
  identity(controller).bConfiguredLogicalDrives = std::size(drives);
  controller.tells<Configuration>(drive_configuration, 0, 1).wAssignedDrives = 0;
  for (const auto& [number, data, spare, active_spare] : drives) {
    auto& configuration = controller.tells<Configuration>(drive_configuration, 0, number);
    configuration.wAssignedDrives = static_cast<std::uint16_t>(std::popcount(data));
    put_set(configuration, &Configuration::wOffsetToExtendedDriveAssignmentMap, first_set, data);
    put_set(configuration, &Configuration::wOffsetToExtendedSpareAssignmentMap, second_set, spare);
    // Drive 4 is named here alone: the spare set in the configuration of logical drive 2 is empty,
    // so the status has to make it known as a spare.
    put_set(controller.tells<Status>(drive_status, 0, number), &Status::wOffsetToExtendedActiveSpareMap, first_set,
            active_spare);
  }
  controller.tells<Configuration>(drive_configuration, 0, 2).bConfigurationFlags = 2;  // its layout is being changed
  auto& original = controller.tells<Configuration>(original_configuration, 0, 2);
  original.wAssignedDrives = 2;
  // Drives 2 and 5. Drive 2 is in the present set as well, so it is drive 5 that counts as
  // transient.
  put_set(original, &Configuration::wOffsetToExtendedDriveAssignmentMap, first_set, 0b100100);
}

constexpr char seven_drives[] = "sas-drive\nsas-drive\nsas-drive\nsas-drive\nsas-drive\nsas-drive\nsas-drive";

TEST(DiscoverDrives, TellsWhatEachIsUsedFor) {
  const struct {
    const char* drive;
    std::string_view type, is_active_spare, is_transient;
  } cases[] = {{"PD:0", "DATA", "", ""},       {"PD:1", "DATA", "", ""},      {"PD:2", "DATA", "", ""},
               {"PD:3", "SPARE", "FALSE", ""}, {"PD:4", "SPARE", "TRUE", ""}, {"PD:5", "DATA", "", "TRUE"},
               {"PD:6", "UNASSIGNED", "", ""}};
  for (const auto& [drive, type, is_active_spare, is_transient] : cases)
    check({{set_up_drives,
            {{ATTR_NAME_DRIVE_TYPE, type},
             {ATTR_NAME_IS_ACTIVE_SPARE, is_active_spare},
             {ATTR_NAME_TRANSIENT_DATA_DRIVE, is_transient}},
            "",
            drive,
            seven_drives}});
}

// Keeps what follows the first comma of each identifier, such as PD:0. Without a comma, npos plus
// 1 wraps to 0 and the whole text stays.
std::vector<std::string> drives_of(Core::Device& device) {
  std::vector<std::string> ids;
  for (const auto& drive : Core::findDown<Schema::PhysicalDrive>(device))
    ids.push_back(drive->toString().substr(drive->toString().find(',') + 1));
  return ids;
}

/// The engine leaves an array's drives alone until it knows the array.
TEST(DiscoverDrives, TakesAllForAnArraysWhenALogicalDriveHidesItsOwn) {
  const auto hide = [](KestroArray& controller) {
    set_up_drives(controller);
    // Has to follow set_up_drives, which writes this offset. Logical drive 0 still claims two
    // assigned drives but no longer says which.
    controller.tells<Configuration>(drive_configuration, 0, 0).wOffsetToExtendedDriveAssignmentMap = 0;
  };
  const auto expect_all = [](Core::Device& root) {
    EXPECT_EQ(drives_of(root).size(), 7);
    for (const auto& drive : Core::findDown<Schema::PhysicalDrive>(root))
      EXPECT_NE(value_of(*drive, ATTR_NAME_DRIVE_TYPE), "UNASSIGNED") << drive->toString();
    EXPECT_TRUE(Core::findDown<Schema::Array>(root).empty());
  };
  using simulator::Fault;
  for (const std::uint8_t question :
       {std::uint8_t{drive_configuration}, std::uint8_t{drive_status}, original_configuration}) {
    SCOPED_TRACE(int{question});
    const Machine machine{"controller", seven_drives};
    machine->traffic.disturb(Fault::timed_out, simulator::bmic(question), 1000);
    expect_all(*read(machine, set_up_drives));
  }
  for (const auto fault : {std::optional(Fault::failed), std::optional(Fault::cut_short), std::optional<Fault>()}) {
    const Machine machine{"controller", seven_drives};
    // Lets the question about logical drive 2 through, so that some sets are known; knowing a part
    // must not be taken for knowing all.
    const auto all_but_one = [](const simulator::Passage& asked) {
      return simulator::bmic(drive_configuration)(asked) && asked.block[1] != 2;
    };
    if (fault) machine->traffic.disturb(*fault, all_but_one, 1000);
    expect_all(*read(machine, fault ? set_up_drives : +hide));
  }
}

/// Nobody but who set such an array up knows of it.
TEST(DiscoverDrives, KnowsThoseOfAnArrayThatIsNotUsedYet) {
  using enum Schema::PhysicalDrive::EnDriveType;
  const Machine machine{"controller", seven_drives};
  const auto root = read(machine, set_up_drives);
  Schema::Array::Drives drives;
  for (const std::size_t drive : {0, 6}) drives.data.insert(drive);
  for (const std::size_t drive : {3, 4}) drives.spare.insert(drive);
  // The controller exists only after the read, and Reenumerate then settles the drive types anew
  // with the array it was handed.
  root->children().front()->receive(std::make_shared<Schema::Array>(std::uint16_t{2}, drives));
  root->Reenumerate();
  const struct {
    Schema::PhysicalDrive::EnDriveType type;
    std::string_view is_active_spare;
  } expected[] = {{dataOfArray, ""},      {data, ""}, {data, ""},       {spareOfArray, "FALSE"},
                  {spareOfArray, "TRUE"}, {data, ""}, {dataOfArray, ""}};
  for (const auto& drive : Core::findDown<Schema::PhysicalDrive>(*root)) {
    const auto& [type, is_active_spare] = expected[drive->physicalDriveNumber()];
    EXPECT_EQ(drive->driveType(), type) << drive->toString();
    EXPECT_EQ(value_of(*drive, ATTR_NAME_IS_ACTIVE_SPARE), is_active_spare) << drive->toString();
  }
}

/// How many drives it can have is in the part that was cut off. One answer like that is asked for again.
TEST(DiscoverDrives, FindsThemOnceTheControllerAnswersInFull) {
  const Machine machine{"controller", "sas-drive"};
  // The predicate refers to this variable, so setting it to false ends the first disturbance
  // without removing it.
  bool is_cut = true;
  machine->traffic.disturb(
      simulator::Fault::cut_short,
      [&](const simulator::Passage& passage) { return is_cut && simulator::bmic(0x11)(passage); }, 1000);
  const auto root = read(machine);
  EXPECT_EQ(drives_of(*root), std::vector<std::string>());
  is_cut = false;
  machine->traffic.disturb(simulator::Fault::cut_short, simulator::bmic(0x11));
  root->Reenumerate();
  EXPECT_EQ(drives_of(*root), std::vector<std::string>{"PD:0"});
}

TEST(DiscoverDrives, ReachesThemOnceTheControllerListsThem) {
  const Machine machine{"controller", "sas-drive serial=S"};
  machine->traffic.disturb(simulator::Fault::timed_out, simulator::scsi(0xC3), 2);
  const auto root = read(machine);
  const auto serial_number = [&] {
    return value_of(*Core::findDown<Schema::PhysicalDrive>(*root).at(0), ATTR_NAME_VPD80_SERIAL_NUMBER);
  };
  EXPECT_EQ(serial_number(), "");
  root->Reenumerate();
  EXPECT_EQ(serial_number(), "S");
}

/// Makes the tape a disk that is unfit for arrays: the controller lists both together.
void make_disk(const Machine& machine) {
  machine->traffic.answer(simulator::bmic(special_inquiry),
                          {simulator::Bytes(sizeof(payload::PASS_THROUGH_SPECIAL_INQUIRY))});
  machine->device("tape-drive").tells = [](payload::PHYSICAL_DRIVE_STATUS& status) { status.wLogicalBlockSize = 512; };
}

TEST(DiscoverDrives, LeavesADiskThatIsNoneForArraysAloneUntilThoseAreKnown) {
  const Machine machine{"controller", "sas-drive\ntape-drive\nlogical-drive drives=1"};
  make_disk(machine);
  const auto root = read(machine);
  const auto type = [&] { return value_of(*Core::findDown<Schema::PhysicalDrive>(*root).at(1), ATTR_NAME_DRIVE_TYPE); };
  EXPECT_EQ(type(), "UNSUPPORTED_FOR_RAID");
  // From here on no configuration arrives, so a logical drive might be using this disk, and it is
  // called DATA rather than unfit.
  machine->traffic.disturb(simulator::Fault::failed, simulator::bmic(drive_configuration), 1000);
  root->Reenumerate();
  EXPECT_EQ(type(), "DATA");
}

/// And nobody misses a tape.
TEST(DiscoverDrives, NamesADiskThatIsNoneForArraysWhenItsAnswersAreLost) {
  using simulator::Answer, simulator::Fault;
  constexpr unsigned always = 1000;
  const Answer refused_by_driver{.command_status = 4};
  // A disk whose inquiry fails once is found on asking again. If it fails each time, the disk is
  // missing and one gap is noted; if an Answer refuses the inquiry, the disk is missing without a
  // gap. A tape leaves no gap either.
  const struct {
    bool is_disk;
    std::variant<Fault, Answer> answer;
    unsigned times;
    std::size_t drives, gaps;
  } cases[] = {{true, Fault::failed, 1, 1, 0},
               {true, Fault::timed_out, 1, 1, 0},
               {true, Fault::refused, 1, 1, 0},
               {true, Fault::failed, always, 0, 1},
               {true, Fault::timed_out, always, 0, 1},
               {true, Answer::refusal(simulator::invalid_opcode), always, 0, 0},
               {true, Answer::refusal(simulator::invalid_data), always, 0, 0},
               {true, refused_by_driver, always, 0, 0},
               {false, Fault::failed, always, 0, 0}};
  for (int number = 0; const auto& [is_disk, answer, times, drives, gaps] : cases) {
    SCOPED_TRACE(number++);
    const Machine machine{"controller", "tape-drive"};
    if (const auto* const refusal = std::get_if<Answer>(&answer))
      machine->traffic.answer(simulator::bmic(special_inquiry), *refusal);
    else
      machine->traffic.disturb(std::get<Fault>(answer), simulator::bmic(special_inquiry), times);
    // The answer of the case is registered first, and the rows with a refusal count on it being
    // given rather than the one make_disk adds for the same question.
    if (is_disk) make_disk(machine);
    EXPECT_EQ(drives_of(*read(machine)).size(), drives);
    EXPECT_EQ(search_gaps::all().size(), gaps);
  }
}

}  // namespace
