/*
 * Checks how discovery places drives, processors and expanders in enclosures, and what it tells of
 * the enclosures and their parts. A tells function alters what a simulated device reports, and
 * traffic faults spoil or hold back replies. The helper places turns the resulting tree into texts
 * such as "PD:1 in SE:A00", which are compared as a multiset. Several tests run discovery
 * repeatedly on one Machine, as a tree built before must not leave doubles behind. Entries for
 * Schema::enclosureModels have to be added before the lookup that needs them.
 */
#include "simulator/enclosure.hpp"
#include "storage/core/relatives.hpp"
#include "storage/schema/enclosure.hpp"
#include "storage/schema/enclosure_model.hpp"
#include "storage/schema/physical_drive.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;
using namespace told;
using simulator::Enclosure;
using simulator::Fault;
using Box = payload::SENSE_BUS_PARAMETERS;

constexpr std::uint8_t sense_bus = 0x65;

TEST(DiscoverEnclosures, TellsTheHealthOfABox) {
  // The status is the worst of the three parts: a failed fan gives CRITICAL, and still does beside
  // a temperature that by itself gives DEGRADED.
  const struct {
    std::string_view settings, fan, power, temperature, status;
  } cases[] = {
      {"", "OK", "REDUNDANT", "OK", "OK"},
      {"fan=failed", "FAILURE", "REDUNDANT", "OK", "CRITICAL"},
      {"fan=degraded", "DEGRADED", "REDUNDANT", "OK", "DEGRADED"},
      {"power=degraded", "OK", "REDUNDANT_DEGRADED", "OK", "DEGRADED"},
      {"temperature=warning", "OK", "REDUNDANT", "WARNING_CONDITION", "DEGRADED"},
      {"temperature=critical", "OK", "REDUNDANT", "CRITICAL_CONDITION", "CRITICAL"},
      {"fan=failed temperature=warning", "FAILURE", "REDUNDANT", "WARNING_CONDITION", "CRITICAL"},
  };
  for (const auto& [settings, fan, power, temperature, status] : cases)
    check({{.expected = {{ATTR_NAME_FAN_STATUS, fan},
                         {ATTR_NAME_POWER_SUPPLY_STATUS, power},
                         {ATTR_NAME_TEMPERATURE_STATUS, temperature},
                         {ATTR_NAME_STATUS, status}},
            .device = "SE:S00",
            .behind = "enclosure serial=S " + std::string(settings)}});
}

/// The devices of a type, and in which enclosure each is: "PD:0", or "PD:0 in SE:S00".
template <class Device>
std::multiset<std::string> places(Core::Device& root) {
  const auto end_of = [](const Core::Device& device) {
    return device.toString().substr(device.toString().find(',') + 1);
  };
  // A multiset keeps a device found twice as two entries, which a set would hide.
  std::multiset<std::string> found;
  for (const auto& device : Core::findDown<Device>(root)) {
    const auto enclosure = Core::findUp<Schema::StorageEnclosure>(*device);
    found.insert(end_of(*device) + (enclosure ? " in " + end_of(*enclosure) : ""));
  }
  return found;
}
std::multiset<std::string> drives(Core::Device& root) { return places<Schema::PhysicalDrive>(root); }

/// Whatever a controller says of its boxes.
TEST(DiscoverEnclosures, LosesNoDriveAndFindsNoneTwice) {
  const Machine machine{"controller", "sas-drive\nenclosure serial=A\nsas-drive\nenclosure serial=B\nsas-drive"};
  Enclosure &a = machine->device<Enclosure>("enclosure"), &b = machine->device<Enclosure>("enclosure-2");
  const auto root = read(machine);
  // An enclosure is called by its serial number, the index of its box and a 0, so A at index 0 is
  // SE:A00 and B at index 1 is SE:B10. PD:0 is listed ahead of both and is in neither.
  const std::multiset<std::string> healthy = {"PD:0", "PD:1 in SE:A00", "PD:2 in SE:B10"};
  EXPECT_EQ(drives(*root), healthy);
  const auto has_drives = [](std::uint8_t drives) { return [=](Box& box) { box.reserved1[0] = drives; }; };
  const auto serial = [](std::string_view text) {
    return [=](Box& box) { simulator::put(box.sChassisSerialNumber, text); };
  };
  // When both boxes claim a drive, the first keeps it: if A tells 0b110, drives 1 and 2, then PD:2
  // goes to A, but if B tells the same, PD:1 stays in A. A count of 0xFE boxes leaves the drives
  // without any, while 7, a path number of 0xFF or a map offset of 0xFFFF changes nothing.
  const struct {
    std::function<void(Box&)> a, b;
    std::multiset<std::string> found;
    std::uint8_t more_boxes = 0;
  } cases[] = {
      {has_drives(0b110), {}, {"PD:0", "PD:1 in SE:A00", "PD:2 in SE:A00"}},
      {{}, has_drives(0b110), {"PD:0", "PD:1 in SE:A00", "PD:2 in SE:B10"}},
      {has_drives(0), has_drives(0), healthy},  // the drives know it themselves
      {serial("S"), serial("S"), {"PD:0", "PD:1 in SE:S00", "PD:2 in SE:S10"}},
      {{}, {}, {"PD:0", "PD:1", "PD:2"}, 0xFE},
      {{}, {}, healthy, 7},
      {[](Box& box) { box.bActivePathNumber = 0xFF; }, {}, healthy},
      {[](Box& box) { box.wOffsetToExtendedInstalledDriveMap = 0xFFFF; }, {}, healthy},
  };
  for (int number = 1; const auto& [tells_a, tells_b, found, more_boxes] : cases) {
    // An empty function takes back what the case before had set, so the changes of one case do not
    // leak into the next.
    a.tells = tells_a;
    b.tells = tells_b;
    identity(machine->device<KestroArray>("controller")).bEnclosureCount = more_boxes;
    // The second round starts from a tree that already holds the result, so it shows drives left
    // over or moved.
    for (const char* const when : {"at first", "again"}) {
      root->Reenumerate();
      EXPECT_EQ(drives(*root), found) << "case " << number << ", " << when;
    }
    ++number;
  }
  a.tells = serial("\x01");  // it has another identifier each time
  for (int time = 0; time < 2; ++time) {
    root->Reenumerate();
    EXPECT_EQ(drives(*root).size(), 3);
  }
}

TEST(DiscoverEnclosures, LeavesTheDrivesToAControllerThatIsNotWell) {
  const Machine machine{"controller", "enclosure\nsas-drive"};
  machine->traffic.disturb(Fault::refused, simulator::bmic(subsystem), 9);
  const auto root = read(machine);
  EXPECT_EQ(value_of(*root->children().front(), ATTR_NAME_STATUS), "NOT_OK");
  // The drive sits behind an enclosure but is expected without one: it must stay in the tree
  // though the controller refuses the question.
  EXPECT_EQ(drives(*root), std::multiset<std::string>{"PD:0"});
}

/// Box 2 of serial number S1 and box 12 of S are called the same.
TEST(DiscoverEnclosures, TakesBoxesOfOneNameForOneEnclosure) {
  std::string boxes;
  // Index 2 gives S1, 2 and 0, index 12 gives S, 12 and 0, and both make SE:S120. The other eleven
  // boxes are there to bring the indexes that far.
  for (int index = 0; index < 13; ++index)
    boxes += index == 2    ? "enclosure serial=S1\nsas-drive\n"
             : index == 12 ? "enclosure serial=S fan=failed\nsas-drive\n"
                           : "enclosure\n";
  const Machine machine{"controller", boxes};
  const auto root = read(machine);
  EXPECT_EQ(drives(*root), (std::multiset<std::string>{"PD:0 in SE:S120", "PD:1 in SE:S120"}));
  const auto enclosure = root->find(root->children().front()->toString() + ",SE:S120");
  // Box 12 alone has the failed fan, so the shared enclosure must show the worse health of the two
  // rather than that of box 2.
  EXPECT_EQ(value_of(*enclosure, ATTR_NAME_STATUS), "CRITICAL");
  EXPECT_EQ(enclosure->children().size(), 2);
}

TEST(DiscoverEnclosures, KnowsABoxAgainWhoseSerialNumberIsNoText) {
  const Machine machine{"controller", "enclosure\nsas-drive"};
  machine->device<Enclosure>("enclosure").tells = [](Box& box) { simulator::put(box.sChassisSerialNumber, "A\x01"); };
  const auto root = read(machine);
  const std::multiset<std::string> found = drives(*root);
  // The control character keeps the serial number from being used as it is, so a name with CHK_
  // takes its place. It has to come out the same at the next Reenumerate, or the drive would seem
  // to have moved.
  EXPECT_NE(found.begin()->find(" in SE:CHK_"), std::string::npos) << *found.begin();
  root->Reenumerate();
  EXPECT_EQ(drives(*root), found);
}

/// What is in it must not pass for drives that no box has a say in.
TEST(DiscoverEnclosures, TakesNoBoxForHealthyThatTheControllerToldNothingAbout) {
  for (const Fault fault : {Fault::refused, Fault::timed_out, Fault::failed, Fault::cut_short}) {
    const Machine machine{"controller serial=C",
                          "sas-drive\nenclosure serial=A\nsas-drive\nenclosure serial=B\nsas-drive"};
    // Byte 5 of the question picks the box, so the first one, A, goes unanswered while B answers
    // as usual.
    machine->traffic.disturb(
        fault, [](const auto& asked) { return simulator::bmic(sense_bus)(asked) && asked.block[5] == 0; }, 9);
    if (fault == Fault::failed) machine->traffic.answer(simulator::scsi(0xC3), {});  // it hides its drives, too
    const auto root = read(machine);
    // With its reply lost the enclosure cannot be looked up by a known name, so it is reached from
    // its drive, two levels up.
    const auto unknown = root->find(root->children().front()->toString() + ",PD:1")->pParent()->pParent();
    EXPECT_EQ(value_of(*unknown, ATTR_NAME_STATUS), "UNKNOWN") << static_cast<int>(fault);
    EXPECT_EQ(drives(*root).count("PD:0") + drives(*root).count("PD:2 in SE:B10"), 2);
  }
}

TEST(DiscoverEnclosures, FindsTheirProcessorsAndExpanders) {
  const Machine machine{"controller",
                        "expander",
                        "enclosure serial=A",
                        "enclosure-processor",
                        "expander",
                        "enclosure-processor",
                        "enclosure serial=B",
                        "enclosure-processor",
                        "expander"};
  // Processors and expanders share one count from 0 in the order listed, with enclosures left out:
  // expander 0, processor 1, expander 2 and so on. E:0 comes before any enclosure and is therefore
  // in none.
  const std::multiset<std::string> all = {"S:1 in SE:A00", "S:3 in SE:A00", "S:4 in SE:B10"},
                                   expanders = {"E:0", "E:2 in SE:A00", "E:5 in SE:B10"};
  // Expander 2 really is in the box that gets this reply, so the expected expanders stay the same
  // while the counts and the first processor vary.
  const auto lists = [](std::uint8_t count, std::uint16_t first) {
    return [=](Box& box) {
      box.bSEPCount = box.bExpanderCount = count;
      box.wSEPDeviceNumbers[0] = first;
      box.wExpanderDeviceNumbers[0] = 2;
    };
  };
  // The list of lists(1, 3) is believed, so S:1 drops out. A count of 0 or 255 is not, and the
  // processors are found as if nothing had been listed. S:4 is in the other box and stays
  // throughout.
  const struct {
    std::function<void(Box&)> tells;
    std::multiset<std::string> processors;
  } cases[] = {{{}, all},
               {lists(1, 3), {"S:3 in SE:A00", "S:4 in SE:B10"}},
               {lists(1, 99), all},  // there is no such device, so each is asked
               {lists(255, 1), all},
               {lists(0, 0), all}};
  for (int number = 1; const auto& [tells, processors] : cases) {
    machine->device<Enclosure>("enclosure").tells = tells;
    const auto root = read(machine);
    EXPECT_EQ(places<Schema::SEP>(*root), processors) << "case " << number;
    EXPECT_EQ(places<Schema::Expander>(*root), expanders) << "case " << number;
    ++number;
  }
}

TEST(DiscoverEnclosures, TellsWhatTheirProcessorsAndExpandersAre) {
  const Machine machine{"controller", "enclosure port=2I box=3", "enclosure-processor", "expander"};
  // Path 1 is present, as bit 1 of the map, and active, so index 1 of the port and box arrays must
  // come out as 3I and 4, beside the 2I and 3 of the enclosure itself.
  const auto tells = [](payload::PHYSICAL_DRIVE_STATUS& status) {
    status.bRedundantPathPresentMap = 0b10;
    status.bActivePathNumber = 1;
    simulator::put(status.bMultiPathPort[1].text, "3I");
    status.bMultiPathBox[1] = 4;
  };
  for (const char* const device : {"enclosure-processor", "expander"})
    machine->device<simulator::Device>(device).tells = tells;
  auto& flags = identity(machine->device<KestroArray>("controller")).dwYetMoreControllerFlags;
  flags = flags | 1u << 17;  // it knows several paths
  // The identifier is padded with blanks to 16 characters, just as the processor is expected to
  // tell it. The expander has no entry, hence its empty name below.
  Schema::enclosureModels().push_back({.productId = "CAGE8           ", .processorName = "Cage for eight"});

  const auto root = read(machine);
  const std::string id = root->children().front()->toString();
  const struct {
    std::string device;
    std::string_view product, name;
  } cases[] = {{",S:0", "CAGE8           ", "Cage for eight"}, {",E:1", "EXPANDER36      ", ""}};
  for (const auto& [device, product, name] : cases) {
    const auto found = root->find(id + device);
    ASSERT_TRUE(found) << device;
    const std::pair<std::string_view, std::string_view> expected[] = {{ATTR_NAME_PORT, "2I"},
                                                                      {ATTR_NAME_BOX, "3"},
                                                                      {ATTR_NAME_PRODUCT_ID, product},
                                                                      {ATTR_NAME_MARKETING_NAME, name},
                                                                      {ATTR_NAME_ACTIVE_PATH_PORT, "3I"},
                                                                      {ATTR_NAME_ACTIVE_PATH_BOX, "4"}};
    for (const auto& [attribute, value] : expected)
      EXPECT_EQ(value_of(*found, attribute), value) << device << attribute;
  }
}

TEST(DiscoverEnclosures, TellsTheTypeOfEachProcessorOfABox) {
  const Machine machine{"controller", "enclosure", "enclosure-processor", "enclosure-processor"};
  const std::pair<std::uint8_t, std::string_view> cases[] = {
      {0, "SIMPLE"}, {1, "DIRECT_SGPIO"}, {2, "SGPIO_OVER_SMP"}, {3, "SSP"}, {4, "DIRECT_I2C"}, {5, ""}, {255, ""}};
  for (const auto& [told, type] : cases) {
    // Index 1 is the second processor; the first keeps SSP, which shows that each gets the type at
    // its own index. Codes past 4 give no type.
    machine->device<Enclosure>("enclosure").tells = [told = told](Box& box) { box.bSEPDeviceTypes[1] = told; };
    const auto processors = Core::findDown<Schema::SEP>(*read(machine));
    ASSERT_EQ(processors.size(), 2);
    EXPECT_EQ(value_of(*processors[0], ATTR_NAME_SEP_TYPE), "SSP");
    EXPECT_EQ(value_of(*processors[1], ATTR_NAME_SEP_TYPE), type) << int{told};
  }
}

TEST(DiscoverEnclosures, TellsTheVersionsOfTheirPartsAsTheirModelHasThem) {
  using Schema::EnclosureModel;
  auto& models = Schema::enclosureModels();
  models.push_back({.productId = "PARTS LISTED    ", .parts = EnclosureModel::numbered});
  models.push_back({.productId = "PARTS ON PAGES  ", .parts = EnclosureModel::on_pages});
  // Has no parts of its own and takes them from the model it is a variant of, so its processor
  // must tell a version, too.
  models.push_back({.productId = "PARTS ON PAGES B", .variantOf = "PARTS ON PAGES  "});
  const std::pair<std::string, std::string_view> cases[] = {
      {"PARTS LISTED", "(1) 1.00"}, {"PARTS ON PAGES", "(1) 1.00"}, {"PARTS ON PAGES B", "(1) 1.00"}, {"OTHER", ""}};
  for (const auto& [model, version] : cases) {
    const Machine machine{"controller", "enclosure", "enclosure-processor model=\"" + model + '"'};
    const auto processors = Core::findDown<Schema::SEP>(*read(machine));
    ASSERT_EQ(processors.size(), 1);
    EXPECT_EQ(processors.front()->getValueFor(ATTR_NAME_SEP_VERSION), version) << model;
  }
}

TEST(DiscoverEnclosures, FindsNothingTwiceInNonsense) {
  for (const std::uint8_t question : {std::uint8_t{0x11}, std::uint8_t{0x15}, sense_bus, std::uint8_t{0x92}}) {
    const Machine machine{"controller", "enclosure", "enclosure-processor", "expander",
                          "sas-drive",  "enclosure", "tape-drive"};
    const auto root = read(machine);
    // The first read is undisturbed, so the nonsense meets a tree that is already filled.
    machine->traffic.disturb(Fault::nonsense, simulator::bmic(question), 10000);
    for (int time = 0; time < 5; ++time) {
      root->Reenumerate();
      // Made anew each round, since the same identifiers may come back in the next; within one
      // round a repeated identifier makes insert return false.
      std::set<std::string> ids;
      for (const auto& device : Core::findDown<Core::Device>(*root))
        EXPECT_TRUE(ids.insert(device->toString()).second) << device->toString();
    }
  }
}

/// Their firmware is chosen by it.
TEST(EnclosureModel, TellsWhatAllVariantsOfAModelAreCalled) {
  auto& models = Schema::enclosureModels();
  models.push_back({.productId = "IE ", .variantOf = "INNER EXPANDER"});
  models.push_back({.productId = "VARIANT", .variantOf = "MODEL"});
  const Machine machine{"controller", "enclosure", "enclosure-processor"};
  const auto root = read(machine);
  const auto processor = Core::findDown<Schema::SEP>(*root).front();
  const std::string_view other = ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_UNKNOWN,
                         gorvel = ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_MKA_GORVEL;
  // "IE " is matched as a beginning, but just for the one controller family: there IE 36 becomes
  // INNER EXPANDER, and otherwise it stays as told. VARIANT has to match in full, so with a blank
  // after it nothing is replaced. A product without an entry, or an empty one, comes back
  // unchanged.
  const std::string_view cases[][3] = {{"VARIANT", other, "MODEL"}, {"VARIANT ", other, "VARIANT "},
                                       {"IE 36", other, "IE 36"},   {"IE 36", gorvel, "INNER EXPANDER"},
                                       {"EE 36", gorvel, "EE 36"},  {"", gorvel, ""}};
  for (const auto& [told, family, id] : cases) {
    // The family is an attribute of the controller and the product one of the processor; the
    // result depends on both, so they are set before getProductId is called.
    root->children().front()->Receive(ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY, family);
    processor->Receive(ATTR_NAME_PRODUCT_ID, told);
    EXPECT_EQ(SepUtils::getProductId(*processor), id) << told;
  }
}

}  // namespace
