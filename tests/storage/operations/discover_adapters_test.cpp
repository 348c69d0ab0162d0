// What is found behind adapters that are no RAID controllers.
#include "base/csmi_driver.hpp"
#include "base/nvme_data.hpp"
#include "simulator/scsi_device.hpp"
#include "storage/common/conversion.hpp"
#include "storage/core/device_operation.hpp"
#include "storage/core/relatives.hpp"
#include "storage/operations/read/adapter_drive.hpp"
#include "storage/schema/enclosure.hpp"
#include "storage/schema/non_kestroarray_physical_drive.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;
using simulator::Answer;
using simulator::Bytes;
using simulator::Fault;
using simulator::Passage;

/// The serial numbers of the drives, and the box of the enclosure that each is in.
std::multiset<std::string> drives(Core::Device& root) {
  // A multiset keeps doubles: a drive that turns up twice in the tree gives two equal entries and
  // fails the comparison, where a set would hide it. The order in which drives are found plays no
  // part.
  std::multiset<std::string> found;
  for (const auto& drive : Core::findDown<Schema::NonKestroArrayPhysicalDrive>(root)) {
    // A drive that has no enclosure above it gives nothing here, and its serial number then stands
    // alone. So B in box 1 reads "B in 1", while A directly on the adapter reads just "A".
    const auto enclosure = Core::findUp<Schema::StorageEnclosure>(*drive);
    found.insert(drive->getValueFor(ATTR_NAME_SERIAL_NUMBER) +
                 (enclosure ? " in " + enclosure->getValueFor(ATTR_NAME_BOX) : ""));
  }
  return found;
}

// Each box is an expander with an enclosure processor. In the second one the drive is named before
// the processor, so a drive must get its box even when it comes first. The third expander has no
// processor, so D is expected without a box.
constexpr std::string_view two_boxes =
    "host-bus-adapter\nsas-drive serial=A\n"
    "expander\nenclosure-processor serial=FIRST\nsas-drive serial=B\n"
    "expander\nsas-drive serial=C\nenclosure-processor\n"
    "expander on=host-bus-adapter\nsas-drive serial=D\n";

TEST(DiscoverAdapters, PutDrivesIntoTheEnclosureOfTheirExpander) {
  const Machine machine{two_boxes};
  const auto root = told::read(machine);
  EXPECT_EQ(drives(*root), (std::multiset<std::string>{"A", "B in 1", "C in 2", "D"}));
  const auto enclosures = Core::findDown<Schema::StorageEnclosure>(*root);
  // Asserted, since the lines below reach for the first element. That element has to be the box of
  // the first expander, whose processor has the serial number FIRST.
  ASSERT_EQ(enclosures.size(), 2);
  EXPECT_EQ(enclosures[0]->getValueFor(ATTR_NAME_SERIAL_NUMBER), "FIRST");
  EXPECT_EQ(enclosures[0]->getValueFor(ATTR_NAME_MARKETING_NAME), "Storage Enclosure");

  const auto adapter = root->children().front();  // which is asked anew by who wants to know outside a re-enumeration
  EXPECT_TRUE(adapter->perform(*adapter->getOperation(OPERATION_DISCOVER_STORAGE_ENCLOSURES)));
  // Still two: running the discovery alone on a tree that is already filled has to recognize the
  // enclosures it finds there and not add them again.
  EXPECT_EQ(Core::findDown<Schema::StorageEnclosure>(*root).size(), 2);
}

TEST(DiscoverAdapters, FollowWhatIsPluggedAndWhatFallsSilent) {
  const Machine machine{two_boxes};
  const auto root = told::read(machine);
  auto& expander = machine->device<simulator::Adapter>("expander");
  // The fourth SAS drive is D, which so far hung only on the expander without a processor. Now a
  // second road leads to it through box 1, and the road with an enclosure has to win, hence "D in
  // 1".
  expander.attach(machine->device("sas-drive-4"));  // it can be reached there as well, and stays one drive
  root->Reenumerate();
  EXPECT_EQ(drives(*root), (std::multiset<std::string>{"A", "B in 1", "C in 2", "D in 1"}));

  // The match compares the whole device name, so only the processor of the first box falls silent.
  // The other one still answers, and C stays in box 2.
  machine->traffic.disturb(
      Fault::failed, [](const Passage& passage) { return passage.device == "enclosure-processor"; }, 1000);
  root->Reenumerate();
  // Losing an enclosure must not lose its drives: B and D are still reached through their
  // expanders and only go back to having no box.
  EXPECT_EQ(drives(*root), (std::multiset<std::string>{"A", "B", "C in 2", "D"}));
}

TEST(DiscoverAdapters, FindWhatMovedToAnAdapterBeforeItsOld) {
  // The drives and the expander are named after the second adapter and hang on it, so at first the
  // whole set is found below Y and nothing of it below X.
  const Machine machine{"host-bus-adapter serial=X", "host-bus-adapter serial=Y",
                        "sas-drive serial=A\nexpander\nenclosure-processor\nsas-drive serial=B"};
  const auto root = told::read(machine);
  // Both adapters are taken once and looked at after every later reading, so the test also relies
  // on a re-enumeration refreshing these objects instead of putting new ones in their place.
  const auto first = root->children().at(0), second = root->children().at(1);
  EXPECT_EQ(drives(*second), (std::multiset<std::string>{"A", "B in 1"}));
  // Once they are found on the first, the second leads to nothing new.
  for (const char* const device : {"sas-drive", "expander"})
    machine->device<simulator::Adapter>("host-bus-adapter").attach(machine->device(device));
  // Only the second adapter is read again here. The first has not yet been asked and holds none of
  // the drives, so the second must keep what it can still reach.
  second->Reenumerate();
  EXPECT_EQ(drives(*second), (std::multiset<std::string>{"A", "B in 1"}));
  // The first look moves everything to the first adapter. The next one shows that it stays there,
  // and does not wander back to the second adapter, which still leads to the same drives.
  for (int look = 2; look <= 3; ++look) {
    root->Reenumerate();
    EXPECT_EQ(drives(*first), (std::multiset<std::string>{"A", "B in 1"})) << "look " << look;
    EXPECT_EQ(drives(*second).size(), 0) << "look " << look;
  }
  // Reading the second adapter alone must not take the drives back, as they now belong to the
  // first. This is the counterpart of the same call above, made before the first had found them.
  second->Reenumerate();
  EXPECT_EQ(drives(*second).size(), 0);
}

TEST(DiscoverAdapters, AreRefusedWhenTheirNameOrNumberSpeaksAgainstThem) {
  const Machine machine{"host-bus-adapter"};
  const auto adapter = told::read(machine)->children().front();
  // The operation is never performed. Only the filter of its row is asked whether it would refuse
  // the adapter, so no command has to reach a device.
  const Core::DeviceOperation discover(OPERATION_DISCOVER_NON_KESTROARRAY_PHYSICAL_DRIVES);
  adapter->PublishChoice(ATTR_NAME_ADAPTER_TYPE, "GENERIC_HBA");
  const struct {
    const char *name, *subsystem;
    // Empty where no comment is expected. The last two cases share the subsystem 0 and differ only
    // in the name: with a marketing name the refusal has a comment, without one there is none to
    // show.
    std::string_view comment;
  } cases[] = {{"Adapter", "1", ""},
               {"MegaRaid by PERC", "1", "VANTLEAPI doesn't know how to talk to MegaRAID controllers"},
               {"Adapter", "0", "The HBA was not correctly discovered"},
               {nullptr, "0", ""}};
  for (const auto& [name, subsystem, comment] : cases) {
    // The adapter is shared by all cases, so the name of the case before has to go. Otherwise the
    // case with a null name would be judged by "Adapter".
    adapter->Clear(ATTR_NAME_MARKETING_NAME);
    if (name) adapter->Receive(ATTR_NAME_MARKETING_NAME, name);
    adapter->Receive(ATTR_NAME_SUBSYSTEM_ID, subsystem);
    // The same in each case, so that only the name and the subsystem can change the outcome.
    adapter->Receive(ATTR_NAME_DEVICE_ID, "1");
    const auto refusal = discover.row().filter.refusal(*adapter);
    EXPECT_EQ(refusal ? refusal->getValueFor(ATTR_NAME_UNAVAILABLE_REASON_COMMENT) : "", comment) << comment;
  }
}

TEST(DiscoverAdapters, FindOnceWhatSeveralRoadsReach) {
  // B hangs on both adapters. D and E hang on the controller and on an adapter, and are expected
  // to be left to the controller, so neither is listed below. The model of E has 22 characters
  // while a SCSI inquiry has room for 16, so the two roads can show different texts for the same
  // drive.
  const Machine machine{"host-bus-adapter serial=X\nsas-drive serial=A",
                        "host-bus-adapter serial=Y\nsas-drive serial=B also-on=host-bus-adapter",
                        "expander\nenclosure-processor\nsas-drive serial=C",
                        "controller\nsas-drive serial=D also-on=host-bus-adapter-2",
                        "sata-drive serial=E model=\"LONGER THAN SCSI SHOWS\" also-on=host-bus-adapter"};
  // With this the expander is on both adapters, and its box and C could be found twice.
  machine->device<simulator::Adapter>("host-bus-adapter").attach(machine->device("expander"));
  auto root = told::read(machine);
  EXPECT_EQ(drives(*root), (std::multiset<std::string>{"A", "B", "C in 1"}));
  EXPECT_EQ(Core::findDown<Schema::StorageEnclosure>(*root).size(), 1);
  // Two adapters and the controller.
  EXPECT_EQ(root->children().size(), 3);
  // Once more with the tree already filled, when each drive has to be matched both with what is
  // known and with what the other roads show.
  root->Reenumerate();
  EXPECT_EQ(drives(*root), (std::multiset<std::string>{"A", "B", "C in 1"}));

  // The second node leads to the first adapter, too.
  Bytes configuration(180);
  configuration[52] = 'X';
  // The match names only the request and no device, so both nodes give this same answer, with the
  // X that is the serial number of the first adapter.
  machine->traffic.answer(simulator::driver_ioctl(0xCC770002), {configuration});
  root = told::read(machine);
  // One less than before: the two nodes now count as one adapter, beside the controller.
  EXPECT_EQ(root->children().size(), 2);
}

/// In different domains two can have the same place on their buses.
TEST(DiscoverAdapters, AreNotOneForWantOfASerialNumber) {
  const Machine machine{"host-bus-adapter\nsas-drive serial=A\nhost-bus-adapter\nsas-drive serial=B"};
  Csmi_ControllerConfiguration configuration{};
  // Blanks alone are no serial number. All else in the answer stays zero, so both adapters say
  // exactly the same of themselves, and taking equal answers for the same adapter would lose one
  // of them with its drive.
  std::ranges::fill(configuration.serialNumber, ' ');
  machine->traffic.answer(simulator::driver_ioctl(0xCC770002), {bytes_of(configuration)});
  const auto root = told::read(machine);
  EXPECT_EQ(drives(*root), (std::multiset<std::string>{"A", "B"}));
  // Now the adapters found are also compared with those already in the tree, which must not merge
  // them either.
  root->Reenumerate();
  EXPECT_EQ(drives(*root), (std::multiset<std::string>{"A", "B"}));
}

TEST(DiscoverAdapters, SurviveAnswersThatMakeNoSense) {
  for (const Fault fault : {Fault::failed, Fault::timed_out, Fault::cut_short, Fault::nonsense}) {
    const Machine machine{two_boxes};
    // An undisturbed reading, done only to learn which commands are sent. Each of them is then
    // spoiled in turn on a machine of its own, so that no fault leaves traces for the next.
    told::read(machine);
    const auto log = machine->traffic.log();
    for (const Passage& command : log) {
      const Machine disturbed{two_boxes};
      disturbed->traffic.disturb(
          fault,
          [&](const Passage& passage) { return passage.device == command.device && passage.block == command.block; },
          1000);
      // Drives may be lost, since their own answers may be the spoiled ones, but the four that
      // exist must never become more through doubles or inventions.
      EXPECT_LE(drives(*told::read(disturbed)).size(), 4) << command;
    }
  }
  const Machine machine{"host-bus-adapter"};
  // One phy says that something is attached to it, but all fields not named here, the address
  // among them, stay zero. Nothing can be reached that way, so it must not become a drive.
  const Csmi_PhyInfo without_address{.count = 1, .phys = {{.attachedType = 0x20, .attachedProtocols = 0x02}}};
  machine->traffic.answer(simulator::driver_ioctl(0xCC770014), {bytes_of(without_address)});
  EXPECT_EQ(drives(*told::read(machine)).size(), 0);
}

/// One drive behind an adapter, with what it says of itself.
TEST(DiscoverAdapters, ReadTheDrivesThemselves) {
  // A case lists only the attributes it is about. A size of 900 means 900,000,000,000 bytes:
  // 1757812500 blocks of 512, or 878906250 KB. With 9000 the count of blocks is 17578125000, which
  // no longer fits into 32 bits. An identifier given as text loses the zero bytes at its end, and
  // a refused one leaves only the WWID empty while model and protocol are still read.
  const struct {
    std::string_view drive;
    std::vector<std::pair<std::string_view, std::string_view>> expected;
    std::vector<std::pair<simulator::Match, Answer>> answers = {};
  } cases[] = {
      {"sas-drive serial=S size=900",
       {{ATTR_NAME_PROTOCOL, "SAS"},
        {ATTR_NAME_INTERFACE, "SAS"},
        {ATTR_NAME_MEDIA_TYPE, "HDD"},
        {ATTR_NAME_DRIVE_MODEL, "QN      SAS900"},
        {ATTR_NAME_FIRMWARE_REVISION, "SA01"},
        {ATTR_NAME_SERIAL_NUMBER, "S"},
        {ATTR_NAME_WWID, "5000510000000002"},
        {ATTR_NAME_BLOCK_SIZE, "512"},
        {ATTR_NAME_TOTAL_BLOCKS, "1757812500"},
        {ATTR_NAME_TOTAL_KB, "878906250"}}},
      {"sata-drive medium=solid-state blocks=4096",
       {{ATTR_NAME_PROTOCOL, "SATA"},
        {ATTR_NAME_INTERFACE, "SATA_SSD_4K"},
        {ATTR_NAME_MEDIA_TYPE, "SSD"},
        {ATTR_NAME_BLOCK_SIZE, "4096"}}},
      {"sas-drive size=9000", {{ATTR_NAME_TOTAL_BLOCKS, "17578125000"}}},
      // It has one name, or a text for one, or can't tell it.
      {"sas-drive",
       {{ATTR_NAME_WWID, "0102030405060708"}},
       {{[](const Passage& p) { return p.block[0] == 0x12 && p.block[2] == 0x83; },
         {{0, 0x83, 0, 12, 1, 3, 0, 8, 1, 2, 3, 4, 5, 6, 7, 8}}}}},
      {"sas-drive",
       {{ATTR_NAME_WWID, "naa"}},
       {{[](const Passage& p) { return p.block[0] == 0x12 && p.block[2] == 0x83; },
         {{0, 0x83, 0, 9, 3, 8, 0, 5, 'n', 'a', 'a', 0, 0}}}}},
      {"sas-drive",
       {{ATTR_NAME_WWID, ""}, {ATTR_NAME_DRIVE_MODEL, "QN      SAS900"}, {ATTR_NAME_PROTOCOL, "SAS"}},
       {{[](const Passage& p) { return p.block[0] == 0x12 && p.block[2] == 0x83; },
         Answer::refusal(simulator::invalid_field)}}},
      {"sas-drive",
       {{ATTR_NAME_TOTAL_BLOCKS, "0"}},
       {{simulator::scsi(0x25), Answer::refusal(simulator::invalid_opcode)}}},
  };
  for (const auto& [line, expected, answers] : cases) {
    const Machine machine{"host-bus-adapter", line};
    // The replaced answers have to be in place before the reading, which is when the drive is
    // asked.
    for (const auto& [match, answer] : answers) machine->traffic.answer(match, answer);
    const auto root = told::read(machine);
    const auto found = Core::findDown<Schema::NonKestroArrayPhysicalDrive>(*root);
    // Asserted, as the checks below use the first element. The line of the case tells which drive
    // was lost or doubled.
    ASSERT_EQ(found.size(), 1) << line;
    for (const auto& [attribute, value] : expected)
      EXPECT_EQ(told::value_of(*found[0], attribute), value) << line << ": " << attribute;
  }
}

TEST(DiscoverAdapters, AskADriveWhoItIsBeforeItsSize) {
  const Machine machine{"host-bus-adapter", "sas-drive"};
  told::read(machine);
  Bytes questions;
  for (const Passage& passage : machine->traffic.log()) {
    const Bytes& block = passage.block;
    // An inquiry with this byte set asks for a page, whose number is in the next byte. Plain
    // inquiries are passed over. Page numbers and the code of the capacity command go into one
    // list, which so keeps the order between them.
    if (simulator::scsi(0x12)(passage) && block[1] == 1) questions.push_back(block[2]);
    if (simulator::scsi(0x25)(passage)) questions.push_back(block[0]);
  }
  constexpr std::uint8_t expected[] = {0x00, 0x83, 0x80, 0xB1, 0x25};
  // Without this, taking the first five of a shorter list below would reach beyond its end.
  ASSERT_GE(questions.size(), std::size(expected));
  // Only the beginning is compared, so further questions may follow the capacity without breaking
  // the test.
  EXPECT_TRUE(std::ranges::equal(std::span(questions).first(std::size(expected)), expected))
      << Conversion::arrayToString(questions, " ");
}

/// An NVMe drive says how it is, too.
TEST(DiscoverAdapters, ReadNvmeDrives) {
  // In an NVMe admin command byte 0 is the opcode, 6 for Identify and 2 for a log page. Byte 4
  // begins the number of the namespace, and byte 40 tells whether Identify is about the
  // controller, 1, or a namespace, 0.
  constexpr auto identify = [](const Passage& p) { return p.block[0] == 0x06; };
  constexpr auto health = [](const Passage& p) { return p.block[0] == 0x02; };
  constexpr auto of_the_controller = [](const Passage& p) { return p.block[0] == 0x06 && p.block[40] == 1; };
  constexpr auto of_a_namespace = [](const Passage& p) { return p.block[0] == 0x06 && p.block[40] == 0; };
  constexpr auto of_no_namespace = [](const Passage& p) { return p.block[0] == 0x06 && p.block[4] == 2; };
  const auto log = [](NvmeHealthLog data) { return Answer{bytes_of(data)}; };
  // After 1000 hours with 50 percent used, another 1000 hours are left, which is 41 whole days and
  // thus less than 56. At 100 percent the wearout has tripped, and the 56-day warning is absent.
  // The largest count of hours must not wrap around: the days stop at 4294967295, the most that 32
  // bits hold. A second namespace of nothing but zeros leaves the size of the first as it is.
  const struct {
    std::string_view line;
    std::vector<std::pair<std::string_view, std::string_view>> expected;
    std::vector<std::pair<simulator::Match, Answer>> answers = {};
  } cases[] = {
      {"nvme-drive serial=S",
       {{ATTR_NAME_DRIVE_MODEL, "NVME800                                 "},
        {ATTR_NAME_SERIAL_NUMBER, "S                   "},
        {ATTR_NAME_FIRMWARE_REVISION, "SN01    "},
        {ATTR_NAME_INTERFACE, "NVME_SSD"},
        {ATTR_NAME_TOTAL_BLOCKS, "1562824368"},
        {ATTR_NAME_NVME_FW_ACTIVATION_WITHOUT_RESET_SUPPORT, "TRUE"},
        {ATTR_NAME_NVME_FW_SLOT_COUNT, "2"},
        {ATTR_NAME_NVME_FW_SLOT_1_READ_ONLY, "FALSE"},
        {ATTR_NAME_STATUS, "OK"},
        {ATTR_NAME_EXINFO_SUPPORTED, "TRUE"},
        {ATTR_NAME_CURRENT_TEMPERATURE, "27"}}},
      {"nvme-drive activation=by-reset", {{ATTR_NAME_NVME_FW_ACTIVATION_WITHOUT_RESET_SUPPORT, "FALSE"}}},
      {"nvme-drive", {{ATTR_NAME_TOTAL_BLOCKS, ""}, {ATTR_NAME_STATUS, "OK"}}, {{of_a_namespace, {.nvme_status = 2}}}},
      {"nvme-drive",
       {{ATTR_NAME_TOTAL_BLOCKS, "1562824368"}},
       {{of_the_controller, {bytes_of(NvmeControllerData{.vendor = 1, .subsystemVendor = 1, .namespaces = 2})}},
        {of_no_namespace, {simulator::Bytes(sizeof(NvmeNamespaceData))}}}},
      {"nvme-drive", {{ATTR_NAME_STATUS, "UNKNOWN"}}, {{health, {.nvme_status = 2}}}},
      {"nvme-drive",
       {{ATTR_NAME_STATUS, "OK"},
        {ATTR_NAME_WARNING_VOLATILE_MEMORY_BACKUP_DEVICE_FAILED, "TRUE"},
        {ATTR_NAME_EXINFO_SSD_REMAINING_DAYS_UNTIL_WEAROUT, "41"},
        {ATTR_NAME_EXINFO_HAS_56DAY_WARNING, "TRUE"}},
       {{health, log({.warnings = 0x10, .percentUsed = 50, .powerOnHours = 1000})}}},
      {"nvme-drive",
       {{ATTR_NAME_STATUS, "PREDICTIVE_FAILURE"},
        {ATTR_NAME_EXINFO_HAS_SMART_TRIP_SSD_WEAROUT, "TRUE"},
        {ATTR_NAME_EXINFO_HAS_56DAY_WARNING, ""}},
       {{health, log({.warnings = 0x04, .percentUsed = 100, .powerOnHours = 1000})}}},
      {"nvme-drive",
       {{ATTR_NAME_EXINFO_SSD_REMAINING_DAYS_UNTIL_WEAROUT, "4294967295"}},
       {{health, log({.percentUsed = 1, .powerOnHours = ~std::uint64_t{}})}}},
  };
  for (const auto& [line, expected, answers] : cases) {
    // No adapter is named: an NVMe drive is found by itself.
    const Machine machine{line};
    for (const auto& [match, answer] : answers) machine->traffic.answer(match, answer);
    const auto root = told::read(machine);
    const auto found = Core::findDown<Schema::NonKestroArrayPhysicalDrive>(*root);
    ASSERT_EQ(found.size(), 1) << line;
    for (const auto& [attribute, value] : expected)
      EXPECT_EQ(told::value_of(*found[0], attribute), value) << line << ": " << attribute;
  }

  const Machine machine{"nvme-drive"};
  // The match takes every Identify, so each namespace asked for gives an answer, too. A loop that
  // trusted the number would run through 2147483647 of them, hence the limit on the log below.
  machine->traffic.answer(identify,
                          {bytes_of(NvmeControllerData{.vendor = 1, .subsystemVendor = 1, .namespaces = 0x7FFFFFFF})});
  EXPECT_EQ(drives(*told::read(machine)).size(), 1);
  EXPECT_LT(machine->traffic.log().size(), 2000) << "namespaces without end";
  // Refused like this, the health log still ends in a status of OK, unlike the case above where
  // the answer itself carries an NVMe status and the result is UNKNOWN.
  machine->traffic.disturb(Fault::refused, health);
  EXPECT_EQ(told::value_of(*Core::findDown<Schema::NonKestroArrayPhysicalDrive>(*told::read(machine)).at(0),
                           ATTR_NAME_STATUS),
            "OK");
  // Without any Identify there is no drive at all. When only the namespace failed, in a case
  // above, the drive remained and merely lacked its size.
  machine->traffic.disturb(Fault::failed, identify, 1000);
  EXPECT_EQ(drives(*told::read(machine)).size(), 0);
}

/// As hosts show some of them that don't translate for them.
TEST(DiscoverAdapters, ReadSataDrivesByTheirOwnCommands) {
  const Machine machine{"host-bus-adapter", "sata-drive serial=S medium=solid-state blocks=4096 firmware=\"  SB0123\""};
  const auto root = told::read(machine);
  // The list is gone after this line. The drive lives on in the tree that root holds.
  auto& drive = *Core::findDown<Schema::NonKestroArrayPhysicalDrive>(*root).at(0);
  // Takes away what the discovery has already read, so that the values checked below can only come
  // from the call that follows.
  drive.Clear();
  ASSERT_TRUE(Operations::readSataDrive(drive));
  // Of the eight characters of the firmware only the last four are expected, and the model comes
  // without a vendor before it.
  for (const auto& [attribute, value] :
       std::initializer_list<std::pair<std::string_view, std::string_view>>{{ATTR_NAME_PROTOCOL, "SATA"},
                                                                            {ATTR_NAME_INTERFACE, "SATA_SSD_4K"},
                                                                            {ATTR_NAME_DRIVE_MODEL, "SATA400"},
                                                                            {ATTR_NAME_SERIAL_NUMBER, "S"},
                                                                            {ATTR_NAME_FIRMWARE_REVISION, "0123"}})
    EXPECT_EQ(told::value_of(drive, attribute), value) << attribute;
  // Identify is the command that all of this rests on, so its failure has to fail the whole
  // reading.
  machine->traffic.disturb(Fault::failed, simulator::ata(0xEC));
  EXPECT_FALSE(Operations::readSataDrive(drive));
}

TEST(DiscoverAdapters, EndWithoutAFailureWhenAllIsWell) {
  const Machine machine{two_boxes};
  const auto root = told::read(machine);
  // One result comes back for each operation that was run. With healthy devices none may report a
  // failure, and the name of the operation shows which one did.
  for (const Core::OperationReturn& result : root->Reenumerate())
    EXPECT_TRUE(result) << result.getValueFor(ATTR_NAME_OPERATION_NAME);
}

}  // namespace
