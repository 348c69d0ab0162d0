// The connectors and sensors of a controller, and what hangs on which connector.
#include "storage/core/device_operation.hpp"
#include "storage/core/relatives.hpp"
#include "storage/schema/enclosure.hpp"
#include "storage/schema/parts.hpp"
#include "storage/schema/physical_drive.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;
using namespace told;
using payload::SUBSYSTEM_PARAMETERS;
using simulator::Fault;

// The number serves twice: as the key under which discovers() leaves its answers, and as the
// opcode whose questions a later test makes fail. Both uses must agree, or the fault would miss
// the questions that fetch those answers.
constexpr std::uint8_t discovery_protocols = 0x83;

// Hands out a reference into what the controller tells, so a change made through it stays and the
// next call sees it. Several small changes can thus be stacked on one controller before it is
// read.
SUBSYSTEM_PARAMETERS& wiring(KestroArray& controller) { return controller.tells<SUBSYSTEM_PARAMETERS>(subsystem); }

/// Each port has a mode of its own.
void mixes(KestroArray& controller) {
  // Bit 12 is added to the flags that are there already, so the function can be combined with
  // others that set bits of the same field. Tests that leave it out expect an empty port mode.
  identity(controller).dwExtraControllerFlags = identity(controller).dwExtraControllerFlags | 1 << 12;
}

// The width is deduced from the field, but nothing compares it with the text: a text must not be
// longer than its field. No terminator is written, and bytes behind a shorter text keep their
// values, so callers pad with spaces where the rest matters.
template <std::size_t Width>
void put_text(std::uint8_t (&field)[Width], std::string_view text) {
  std::ranges::copy(text, field);
}

TEST(Ports, AreCalledAsTheControllerCallsThem) {
  // Takes the names from the second internal and the first external connector. The reader must
  // then make up a name from the place among its kind: 2I for the second internal one, and 1E for
  // the external one that was called 5E.
  const auto blank = [](KestroArray& c) {
    std::ranges::fill(wiring(c).internalPortInfo[1].sPhysicalPort, ' ');
    std::ranges::fill(wiring(c).externalPortInfo[0].sPhysicalPort, ' ');
  };
  // Bit 15 turns to the long names. The first of them is blank, so Port:0 must fall back to its
  // short name 3I, while Port:1 has a long name that wins although its short one is blank.
  const auto long_names = [=](KestroArray& c) {
    blank(c);
    identity(c).dwExtraControllerFlags = identity(c).dwExtraControllerFlags | 1 << 15;
    put_text(wiring(c).longConnectorNameInternal[0].bConnectorName, "        ");
    put_text(wiring(c).longConnectorNameInternal[1].bConnectorName, "SLOT 12B");
  };
  constexpr const char* settings = "connectors=\"3I 2I 5E\"";
  // Ports are numbered through, internal ones first: 3I is Port:0, 2I is Port:1 and 5E is Port:2.
  // The number in the connector's name plays no part in that.
  check({
      {{},
       {{ATTR_NAME_PORT_NAME, "3I"},
        {ATTR_NAME_PORT_LOCATION, "INTERNAL"},
        {ATTR_NAME_PORT_ID, "0"},
        {ATTR_NAME_PORT_CONNECTION_NUMBER, "0"},
        {ATTR_NAME_PORT_PHY_COUNT, "4"},
        {ATTR_NAME_PORT_MODE, ""},
        {ATTR_NAME_MANAGED_CABLE_CONNECTED, ""}},
       settings,
       "Port:0"},
      {{}, {{ATTR_NAME_PORT_NAME, "5E"}, {ATTR_NAME_PORT_LOCATION, "EXTERNAL"}}, settings, "Port:2"},
      {blank, {{ATTR_NAME_PORT_NAME, "2I"}}, settings, "Port:1"},
      {blank, {{ATTR_NAME_PORT_NAME, "1E"}}, settings, "Port:2"},
      {long_names, {{ATTR_NAME_PORT_NAME, "3I"}}, settings, "Port:0"},
      {long_names, {{ATTR_NAME_PORT_NAME, "SLOT 12B"}}, settings, "Port:1"},
  });
}

TEST(Ports, TellTheirModes) {
  // Sets up the second internal connector, which is Port:1. Its present mode stands with the
  // wiring, but the mode after the next start stands in the controller parameters, under the
  // connection number and not under the index of the port.
  const auto set = [](std::uint8_t connection, std::uint8_t mode, std::uint8_t next, std::uint8_t possible) {
    return [=](KestroArray& c) {
      mixes(c);
      auto& info = wiring(c).additionalInternalPortInfo[1];
      info.bConnectionNumber = connection;
      info.bConnectionMode = mode;
      info.bConnModeSupport = possible;
      info.bConnectorFlags = 1;
      // Connection 200 has no place in the table of modes, so nothing is written for it. The
      // reader has to notice that as well and is expected to tell UNKNOWN as the pending mode.
      if (connection < 16) c.tells<payload::CONTROLLER_PARAMETERS>(parameters).bConnectorMode[connection] = next;
    };
  };
  const auto at_once = [=](KestroArray& c) {
    set(5, 2, 1, 3)(c);
    // With this flag the pending mode is expected to stay empty, although the parameters hold 1
    // for connection 5. That 2 and 1 differ must still be told as a change.
    add<payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_5_CONTROLLER_PARAMETERS>(c, {.bFlags1 = 1});
  };
  const auto expect = [](std::string_view mode, std::string_view next, std::string_view changed, std::string_view one) {
    return decltype(Case::expected){{ATTR_NAME_PORT_MODE, mode},
                                    {ATTR_NAME_PENDING_PORT_MODE, next},
                                    {ATTR_NAME_PORT_MODE_CHANGED, changed},
                                    {ATTR_NAME_PORT_HAS_ONE_MODE, one},
                                    {ATTR_NAME_PORT_IS_BOOT_CONNECTOR, "TRUE"}};
  };
  // The change is judged by the names of the modes: 7 and 9 differ as numbers, but both are
  // UNKNOWN, so nothing has changed. For connection 200, KESTROARRAY against UNKNOWN does count as
  // a change. A port has one mode unless several known ones are possible: 0x03 has two, 0x81
  // counts as one because its top bit names no mode here, and 0 counts as one too.
  check({{set(5, 1, 0, 0x03), expect("HBA", "KESTROARRAY", "TRUE", "FALSE"), "", "Port:1"},
         {set(5, 7, 9, 0x81), expect("UNKNOWN", "UNKNOWN", "FALSE", "TRUE"), "", "Port:1"},
         {set(200, 0, 0, 0), expect("KESTROARRAY", "UNKNOWN", "TRUE", "TRUE"), "", "Port:1"},
         {at_once, expect("MIXED", "", "TRUE", "FALSE"), "", "Port:1"}});
}

TEST(Ports, TellOfTheirCables) {
  const auto cable = [](std::uint32_t state) {
    return [=](KestroArray& c) {
      // Entry 0 belongs to the first external connector. With the connectors 1I and 1E that is
      // Port:1, so the index differs from the number of the port.
      auto& told = wiring(c).managedCableInfo[0];
      told.dwCableState = state;
      told.wCableLength = 3;
      // The spaces on both sides are there to be cut off: the serial number is expected as C77.
      put_text(told.bVendorSerialNumber, " C77    ");
    };
  };
  const auto expect = [](std::string_view connected, std::string_view foreign, std::string_view faults,
                         std::string_view length, std::string_view serial) {
    return decltype(Case::expected){{ATTR_NAME_MANAGED_CABLE_CONNECTED, connected},
                                    {ATTR_NAME_MANAGED_CABLE_NON_QN_CABLE_CONNECTED, foreign},
                                    {ATTR_NAME_MANAGED_CABLE_HAS_LINK_FAULTS, faults},
                                    {ATTR_NAME_MANAGED_CABLE_LENGTH, length},
                                    {ATTR_NAME_MANAGED_CABLE_SERIALNO, serial}};
  };
  constexpr const char* settings = "connectors=\"1I 1E\"";
  // Bit 0 says that a cable is there, bit 2 that it is a foreign one, and 0b1001 further down
  // shows bit 3 as link faults. In 0b1100 bit 0 is missing, so the other bits, the length and the
  // serial number must all be left out.
  check({{cable(0b0101), expect("TRUE", "TRUE", "", "3", "C77"), settings, "Port:1"},
         {cable(0b1100), expect("FALSE", "", "", "", ""), settings, "Port:1"}});

  const Machine machine{"controller connectors=\"1I 1E\""};
  const auto root = read(machine, cable(0b1001));
  Core::Device& port = *root->find(root->children().front()->toString() + ",Port:1");
  EXPECT_EQ(value_of(port, ATTR_NAME_MANAGED_CABLE_HAS_LINK_FAULTS), "TRUE");
  // The cable is pulled after the tree has been read. Refreshing the port must not just change the
  // connected flag but also remove what was told of the earlier cable, or its link faults would
  // live on.
  cable(0)(machine->device<KestroArray>("controller"));
  port.Refresh();
  EXPECT_EQ(value_of(port, ATTR_NAME_MANAGED_CABLE_CONNECTED), "FALSE");
  EXPECT_FALSE(port.hasAttribute(ATTR_NAME_MANAGED_CABLE_HAS_LINK_FAULTS));
}

TEST(Ports, AreNoMoreThanTheControllerHasRoomToTellOf) {
  const Machine machine{"controller"};
  const auto root = read(machine, [](KestroArray& c) {
    // The two counts claim 505 ports together, far more than the answer has entries for. Reading
    // must stop at 16 and not run on behind the tables.
    wiring(c).bInternalPortCount = 250;
    wiring(c).bExternalPortCount = 255;
  });
  EXPECT_EQ(Core::findDown<Schema::Port>(*root).size(), 16);
}

/// A controller that manages what hangs on its second connector.
void discovers(KestroArray& controller) {
  using Page = payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_7_BP_DISCOVERY_PROTOCOL;
  // The second entry of the allowed protocols is for the second connector, and the 0 before it
  // leaves Port:0 without such attributes. Of the subcommands, bits 0, 1 and 3 are set, which are
  // the three indexes answered below. The link widths 5 are 1 and 4 added up, so width 4 is
  // supported and width 2 is not.
  add<Page>(controller,
            {.bAllowedProtocols = {0, 0b10000101}, .bSupportedSubCommands = 0b1011, .bLinkWidthSupport = 5});
  // The index picks the question: 0 is for what holds now, 1 for after the next reboot and 3 for
  // the default. Each answer covers all connectors, and entry 1 is the one of Port:1.
  const auto tell = [&](std::uint32_t index) -> payload::CONNECTOR_STRUCTURE& {
    return controller.tells<payload::BP_DISCOVERY_PROTOCOL_DATA>(discovery_protocols, index).sConnectorStructure[1];
  };
  tell(0) = {.bDiscoveryProtocol = 7, .bFoundProtocol = 11, .bLinkWidth = 2};
  tell(1) = {.bDiscoveryProtocol = 2, .bLinkWidth = 4};
  tell(3) = {.bDiscoveryProtocol = 3};
}

TEST(Ports, TellHowTheControllerFindsOutWhatHangsOnThem) {
  // Protocol 7 is told as DIRECT_ATTACH and 2 as SGPIO, while the default 3 has no name here and
  // becomes UNKNOWN. As the answers for now and for the next reboot differ, the controller itself
  // must report that a reboot is required.
  check({{discovers,
          {{ATTR_NAME_BP_CURRENT_DISCOVERY_PROTOCOL, "DIRECT_ATTACH"},
           {ATTR_NAME_BP_NEXT_REBOOT_DISCOVERY_PROTOCOL, "SGPIO"},
           {ATTR_NAME_BP_DEFAULT_DISCOVERY_PROTOCOL, "UNKNOWN"},
           {ATTR_NAME_BP_FOUND_CONNECTOR_PROTOCOL, "DIRECT_ATTACH"},
           {ATTR_NAME_LINK_WIDTH, "2"},
           {ATTR_NAME_BP_NEXT_REBOOT_LINK_WIDTH, "4"},
           {ATTR_NAME_BP_DISCOVERY_PROTOCOL_SGPIO_SUPPORTED, "TRUE"},
           {ATTR_NAME_BP_DISCOVERY_PROTOCOL_VPP_SUPPORTED, "FALSE"},
           {ATTR_NAME_PORT_LINK_WIDTH_2_SUPPORTED, "FALSE"},
           {ATTR_NAME_PORT_LINK_WIDTH_4_SUPPORTED, "TRUE"},
           {ATTR_NAME_CURRENT_TARGET_COUNT, "2"},
           {ATTR_NAME_PENDING_TARGET_COUNT, ""}},
          "",
          "Port:1"},
         {discovers, {{ATTR_NAME_PORT_LINK_WIDTH_4_SUPPORTED, ""}}, "", "Port:0"},
         {discovers, {{ATTR_NAME_CONTROLLER_REBOOT_STATUS, "REQUIRED_BACKPLANE_DISCOVERY_PROTOCOL"}}}});

  // Neither question that stays open may look like an answer.
  for (const std::uint32_t open : {0, 1}) {
    const Machine machine{"controller"};
    machine->traffic.disturb(
        Fault::failed,
        [=](const simulator::Passage& passage) {
          // The index of the question stands in the command block from byte 2 on, with the highest
          // byte first. Comparing it makes one of the questions fail and lets the others with the
          // same opcode through.
          return simulator::bmic(discovery_protocols)(passage) && record_at<be32>(passage.block, 2) == open;
        },
        100);
    const auto root = read(machine, discovers);
    const Core::Device& controller = *root->children().front();
    const Core::Device& port = *root->find(controller.toString() + ",Port:1");
    EXPECT_EQ(value_of(port, ATTR_NAME_BP_CURRENT_DISCOVERY_PROTOCOL), open == 0 ? "UNKNOWN" : "DIRECT_ATTACH");
    // The next protocol is unknown in both rounds, even when question 1 is answered and only
    // question 0 stays open. An unknown value must not count as a difference either, or the
    // controller would ask for a reboot without a reason.
    EXPECT_EQ(value_of(port, ATTR_NAME_BP_NEXT_REBOOT_DISCOVERY_PROTOCOL), "UNKNOWN");
    EXPECT_EQ(value_of(controller, ATTR_NAME_REBOOT_REQUIRED_FOR_BACKPLANE_DISCOVERY_PROTOCOL), "FALSE");
  }
}

TEST(Sensors, TellTheTemperatureAlsoAsTheControllers) {
  const auto measures = [](std::uint8_t location, std::uint16_t speaks, std::uint32_t count = 2) {
    return [=](KestroArray& c) {
      auto& told = c.tells<payload::SENSOR_INFO>(sensors);
      const payload::SENSOR sensor{
          .dwCurrentValue = 51, .bLocation = location, .wSpeaksForController = speaks, .dwMaximumValue = 70};
      // The sensor goes into the second slot, right behind the first, and so becomes Sensor:1. The
      // count must be at least 2 for it to be read. The data is an array of plain bytes, so the
      // structure is copied in rather than assigned.
      std::memcpy(told.bData + sizeof sensor, &sensor, sizeof sensor);
      told.dwNumberOfSensors = count;
    };
  };
  // Location 6 is the cache, so the 51 degrees appear as the temperature of the cache module and
  // not as that of the controller. They do so only if the sensor speaks for the controller. With a
  // count of 33 the same sensor must yield nothing: a count that cannot be right spoils the
  // answer.
  check({{measures(6, 1),
          {{ATTR_NAME_SENSOR_ID, "1"},
           {ATTR_NAME_SENSOR_LOCATION, "CACHE"},
           {ATTR_NAME_SENSOR_CURRENT_VALUE, "51"},
           {ATTR_NAME_SENSOR_MAX_VALUE_SINCE_POWER_ON, "70"}},
          "",
          "Sensor:1"},
         {measures(200, 1), {{ATTR_NAME_SENSOR_LOCATION, "UNKNOWN"}}, "", "Sensor:1"},
         {measures(6, 1), {{ATTR_NAME_CACHE_MODULE_TEMPERATURE, "51"}, {ATTR_NAME_CONTROLLER_TEMPERATURE, ""}}},
         {measures(6, 0), {{ATTR_NAME_CACHE_MODULE_TEMPERATURE, ""}}},
         {measures(6, 1, 33), {{ATTR_NAME_CACHE_MODULE_TEMPERATURE, ""}}}});
}

TEST(Ports, SayWhatTheirDrivesAreUsedFor) {
  // The drive hangs on the ports with the connection numbers 4 and 5.
  const auto ports = [](std::uint8_t drive, std::uint8_t mode4, std::uint8_t mode5, std::uint8_t next5) {
    return [=](KestroArray& c) {
      mixes(c);
      auto& info = wiring(c).additionalInternalPortInfo;
      // The first two ports get the connection numbers 4 and 5, which differ from their indexes 0
      // and 1. Mixing up number and index would therefore show in the results.
      for (std::uint8_t i = 0; i < 2; ++i) info[i].bConnectionNumber = static_cast<std::uint8_t>(4 + i);
      info[0].bConnectionMode = mode4;
      info[1].bConnectionMode = mode5;
      info[1].bConnectorFlags = 1;
      c.tells<payload::CONTROLLER_PARAMETERS>(parameters).bConnectorMode[5] = next5;
      c.at(std::array<std::uint8_t, 8>{0, 0, 0, 0, 0, 0, 0, 1})->tells = [=](payload::PHYSICAL_DRIVE_STATUS& status) {
        status.bConnectorMode = drive;
        // The drive lists its connections by phy, counted from zero: phy 0 leads to 5 and phy 1 to
        // 4. That is why PHY1 is expected as 4, and PHY2, which is not set here, as 255.
        // Connection 5 carries the boot flag, so the drive is on a boot connector.
        status.bConnectorInfo[0] = 5;
        status.bConnectorInfo[1] = 4;
      };
    };
  };
  const auto expect = [](std::string_view mode, std::string_view match, std::string_view type) {
    return decltype(Case::expected){{ATTR_NAME_PORT_MODE, mode},
                                    {ATTR_NAME_DRIVE_PORTS_MATCH, match},
                                    {ATTR_NAME_DRIVE_TYPE, type},
                                    {ATTR_NAME_DRIVE_CONNECTOR_PHY1, "4"},
                                    {ATTR_NAME_DRIVE_CONNECTOR_PHY2, "255"},
                                    {ATTR_NAME_DRIVE_CONNECTOR_DUAL_DOMAIN, "TRUE"},
                                    {ATTR_NAME_DRIVE_ON_BOOT_CONNECTOR, "TRUE"}};
  };
  // In the second case the drive and port 4 are in mode 1 but port 5 is in mode 0, so they do not
  // match. In the fourth, port 4 is mixed and goes with a drive of any mode, even the unknown 9.
  // In the third, the next mode 1 of port 5 is enough to make the drive pending.
  check({{ports(0, 0, 0, 0), expect("KESTROARRAY", "TRUE", "UNASSIGNED"), "", "PD:0", "sas-drive"},
         {ports(1, 1, 0, 0), expect("HBA", "FALSE", "HBA_MODE"), "", "PD:0", "sas-drive"},
         {ports(0, 0, 0, 1), expect("KESTROARRAY", "TRUE", "HBA_MODE_PENDING"), "", "PD:0", "sas-drive"},
         {ports(9, 2, 0, 0), expect("UNKNOWN", "TRUE", "UNASSIGNED"), "", "PD:0", "sas-drive"},
         {[=](KestroArray& c) {
            ports(0, 1, 0, 1)(c);
            identity(c).bConfiguredLogicalDrives = 1;
            auto& configuration = c.tells<payload::LOGICAL_DRIVE_CONFIG>(drive_configuration);
            configuration.wAssignedDrives = 1;
            configuration.wOffsetToExtendedDriveAssignmentMap = 900;
            // The map of assigned drives starts 900 bytes into the structure, as the offset above
            // says, and its lowest bit stands for drive 0. Being part of a logical drive outweighs
            // the pending mode that ports() has set up, so the type is DATA.
            reinterpret_cast<std::uint8_t*>(&configuration)[900] = 1;
          },
          {{ATTR_NAME_DRIVE_TYPE, "DATA"}},
          "",
          "PD:0",
          "sas-drive"},
         {{}, {{ATTR_NAME_DRIVE_PORTS_MATCH, ""}, {ATTR_NAME_PORT_MODE, ""}}, "", "PD:0", "sas-drive"}});
}

/// What the device is linked with, without the controller's part of each id.
std::vector<std::string> linked(const Core::Device& device, std::string_view association) {
  std::vector<std::string> ids;
  // Cuts off everything up to the first comma. An id without a comma stays whole, because npos
  // plus 1 is 0.
  for (const auto& each : device.getAssociation(association))
    ids.push_back(each->toString().substr(each->toString().find(',') + 1));
  return ids;
}
using Ids = std::vector<std::string>;

constexpr char two_boxes[] = "enclosure port=1I\nsas-drive\nenclosure port=2I\nsas-drive\nsata-drive";

TEST(Links, JoinPortsWithWhatHangsOnThem) {
  // Ports and drives can be matched by the name of the connector or, once mixes() has set its bit,
  // by the connection number. Both ways must lead to the same links.
  for (const bool by_number : {false, true}) {
    const Machine machine{"controller connectors=\"1I 2I 3I\"", two_boxes};
    const auto root = read(machine, [=](KestroArray& c) {
      if (by_number) mixes(c);
      // Phys that are not used carry the same 0xFF, so comparing the numbers alone would hang
      // drives on Port:2. It is expected to have none.
      wiring(c).additionalInternalPortInfo[2].bConnectionNumber = 0xFF;  // no number, as for a phy that isn't used
    });
    Core::Device& controller = *root->children().front();
    const auto device = [&](const char* id) { return root->find(controller.toString() + "," + id); };
    EXPECT_EQ(linked(*device("Port:0"), ASSOCIATION_PORT_DEVICE), Ids{"PD:0"}) << by_number;
    EXPECT_EQ(linked(*device("Port:1"), ASSOCIATION_PORT_DEVICE), (Ids{"PD:1", "PD:2"})) << by_number;
    EXPECT_EQ(linked(*device("PD:2"), ASSOCIATION_PORT_DEVICE), Ids{"Port:1"}) << by_number;
    EXPECT_EQ(linked(*device("Port:2"), ASSOCIATION_PORT_DEVICE), Ids()) << by_number;
    EXPECT_EQ(linked(controller, ASSOCIATION_UNASSIGNED_PHYSICAL_DRIVE), (Ids{"PD:0", "PD:1", "PD:2"}));
    const auto boxes = Core::findDown<Schema::StorageEnclosure>(controller);
    ASSERT_EQ(boxes.size(), 2);
    EXPECT_EQ(linked(*boxes[1], ASSOCIATION_STORAGE_ENCLOSURE_PORT), Ids{"Port:1"});
    EXPECT_EQ(linked(*device("Port:1"), ASSOCIATION_STORAGE_ENCLOSURE_PORT).size(), 1);
  }
}

TEST(Links, JoinABoxWithAllPortsThatLeadToIt) {
  const Machine machine{"controller connectors=\"1I 2I 3I\"", "enclosure"};
  const auto root = read(machine, [&](KestroArray& c) {
    identity(c).dwExtraControllerFlags = identity(c).dwExtraControllerFlags | 1 << 15;  // by long names
    machine->device<simulator::Enclosure>("enclosure").tells = [](auto& told) {
      // Path 0 is present, path 2 has failed, and path 1 is in neither map. A failed path still
      // leads to the box, so 1I and 3I are linked and 2I is not.
      told.bRedundantPathPresentMap = 0b001;
      told.bRedundantPathFailureMap = 0b100;
      for (std::size_t path = 0; path < 3; ++path)
        simulator::put(told.bLongConnectorName[path].text, std::to_string(path + 1) + "I");
    };
  });
  const auto boxes = Core::findDown<Schema::StorageEnclosure>(*root);
  ASSERT_EQ(boxes.size(), 1);
  EXPECT_EQ(linked(*boxes[0], ASSOCIATION_STORAGE_ENCLOSURE_PORT), (Ids{"Port:0", "Port:2"}));
}

TEST(Links, AreNotMadeWithDrivesThatTheControllerSaysNothingOf) {
  const Machine machine{"controller", "sas-drive"};
  // Matching by number needs the connections that the drive's own status tells. When that question
  // fails there is nothing to compare, and no link may be guessed.
  machine->traffic.disturb(Fault::failed, simulator::bmic(0x15), 100);
  const auto root = read(machine, mixes);
  const Core::Device& port = *root->find(root->children().front()->toString() + ",Port:0");
  EXPECT_EQ(linked(port, ASSOCIATION_PORT_DEVICE), Ids());
}

TEST(Phys, TellHowFastTheyAreAndWhatHangsOnThem) {
  // Phy 0 has a device attached and phy 1 has none, which is what 0xFF means here. The index 300
  // does not fit into one byte, so a reader that drops the upper one would show up.
  const auto tells = [](std::uint8_t type, std::uint16_t count) {
    return [=](payload::PHYSICAL_DRIVE_STATUS& status) {
      status.bDeviceType = type;
      status.wPHYCount = count;
      status.bPHYConnectedDeviceType[0] = 7;
      status.bPHYConnectedDeviceType[1] = 0xFF;
      status.wPHYToAttachedDeviceIndex[0] = 300;
      status.bNegotiatedLogicalLinkRate[0] = 10;
      status.bNegotiatedPhysicalLinkRate[0] = 3;
      status.bMaxLinkRate[0] = 11;
    };
  };
  constexpr std::uint8_t sas = 2, nvme = 9;
  const Machine machine{"controller", "sas-drive\nenclosure-processor\nexpander\ntape-drive"};
  const auto root = read(machine);
  Core::DeviceOperation discover(OPERATION_DISCOVER_PHYS);
  const auto drive = Core::findDown<Schema::PhysicalDrive>(*root).at(0);
  // The same three numbers mean different rates for each type of device: 10 is 6_0_GBPS for SAS
  // but PCIE_GEN3 for NVMe. The drive is kept through both rounds, so the second discovery must
  // replace the phys of the first and not add to them.
  for (const auto& [type, rates] : {std::pair{sas, std::array{"6_0_GBPS", "SATA_SPIN_UP_HOLD", "12_0_GBPS"}},
                                    std::pair{nvme, std::array{"PCIE_GEN3", "UNKNOWN", "PCIE_GEN4"}}}) {
    machine->device<simulator::Device>("sas-drive").tells = tells(type, 2);
    EXPECT_TRUE(drive->perform(discover));
    const auto phys = Core::findDown<Schema::Phy>(*drive);
    ASSERT_EQ(phys.size(), 2) << "the same when they are found again";
    EXPECT_EQ(value_of(*phys[0], ATTR_NAME_STATUS), "OK");
    EXPECT_EQ(value_of(*phys[0], ATTR_NAME_NEGOTIATED_LINK_RATE), rates[0]);
    EXPECT_EQ(value_of(*phys[0], ATTR_NAME_NEGOTIATED_PHYSICAL_LINK_RATE), rates[1]);
    EXPECT_EQ(value_of(*phys[0], ATTR_NAME_MAXIMUM_LINK_RATE), rates[2]);
    EXPECT_EQ(value_of(*phys[0], ATTR_NAME_ATTACHED_DEVICE_TYPE), "7");
    EXPECT_EQ(value_of(*phys[0], ATTR_NAME_ATTACHED_BMIC_INDEX), "300");
    EXPECT_EQ(value_of(*phys[1], ATTR_NAME_STATUS), "DEVICE_NOT_ATTACHED");
    EXPECT_FALSE(phys[1]->hasAttribute(ATTR_NAME_MAXIMUM_LINK_RATE));
  }
  // A count of 65535 must be cut down to 256 phys.
  machine->device<simulator::Device>("sas-drive").tells = tells(sas, 0xFFFF);
  EXPECT_TRUE(drive->perform(discover));
  EXPECT_EQ(Core::findDown<Schema::Phy>(*drive).size(), 256);
  machine->traffic.disturb(Fault::failed, simulator::bmic(0x15));
  EXPECT_FALSE(drive->perform(discover));

  const auto tape = Core::findDown<Schema::TapeDrive>(*root).at(0);
  EXPECT_TRUE(tape->perform(discover));
  EXPECT_EQ(Core::findDown<Schema::Phy>(*tape).size(), 1);
  EXPECT_FALSE(discover.row().filter.refusal(*tape));
  EXPECT_TRUE(discover.row().filter.refusal(*root)) << "there is no controller above";
}

TEST(Tasks, TellWhetherTheControllerScansItsDrives) {
  const Machine machine{"controller"};
  const auto controller = read(machine)->children().front();
  Core::DeviceOperation discover(OPERATION_DISCOVER_TASKS);
  // Discovers the tasks anew on each call, so the status follows what the controller tells at that
  // moment. There must be one task each time, not one more per call.
  const auto status = [&] {
    EXPECT_TRUE(controller->perform(discover));
    const auto tasks = Core::findDown<Schema::Tasks>(*controller);
    EXPECT_EQ(tasks.size(), 1);
    EXPECT_EQ(value_of(*tasks.at(0), ATTR_NAME_TASK_NAME), "SurfaceScan");
    return value_of(*tasks.at(0), ATTR_NAME_TASK_STATUS);
  };
  EXPECT_EQ(status(), "STOPPED");
  machine->device<KestroArray>("controller").tells<payload::SURFACE_STATUS>(surface_analysis).wSurfaceDelay = 3;
  EXPECT_EQ(status(), "RUNNING");
  machine->traffic.disturb(Fault::failed, simulator::bmic(surface_analysis));
  // A failed question does not fail the operation: the task is still found, but without a status.
  EXPECT_EQ(status(), "");
}

TEST(Requery, MakesTheControllerLookAgainAtADeviceOrAtAll) {
  const Machine machine{"controller", "sas-drive\nsas-drive"};
  const auto root = read(machine);
  Core::Device& controller = *root->children().front();
  Core::DeviceOperation requery(OPERATION_REQUERY_PHYSICAL_DEVICE);
  EXPECT_TRUE(controller.perform(requery));
  EXPECT_TRUE(root->find(controller.toString() + ",PD:1")->perform(requery));
  // Asking through the controller means all devices and sends 0xFFFFFFFF, while asking through
  // PD:1 sends its number 1. Both were performed although the filter refuses the controller just
  // below, so perform() does not ask the filter.
  EXPECT_EQ(machine->device<KestroArray>("controller").looked_again_at, (std::vector<std::uint32_t>{0xFFFFFFFF, 1}));

  const auto reason = [&] {
    const auto refusal = requery.row().filter.refusal(controller);
    return refusal ? refusal->getValueFor(ATTR_NAME_UNAVAILABLE_REASON) : "";
  };
  EXPECT_EQ(reason(), ATTR_VALUE_UNAVAILABLE_REASON_COMMAND_UNSUPPORTED);
  // The steps build on each other: support for the command must be published first, or the reason
  // would still be the missing support and the flushing would not be seen.
  controller.PublishFlag(ATTR_NAME_REQUERY_COMMAND_SUPPORTED, true);
  EXPECT_EQ(reason(), "");
  controller.PublishChoice(ATTR_NAME_OFA_STATUS, "FLUSHING");
  EXPECT_EQ(reason(), ATTR_VALUE_UNAVAILABLE_REASON_OFA_ACTIVE);
}

}  // namespace
