/*
 * Checks which array controllers a simulated host yields, in which order, and what they tell of
 * their driver, place and state. Most tests set up a Machine, change its entries or settings, and
 * then run the discovery on a fresh root, so that no result rests on an earlier tree. The others
 * skip the search and hand device descriptions straight to the receiving function. The list of
 * allowed controllers and the switch for generic ones outlast a root, so tests that change them
 * end by opening the list or resetting the switch.
 */
#include <gtest/gtest.h>

#include "simulator/kestro_array.hpp"
#include "storage/core/capability_mask.hpp"
#include "storage/core/device_operation.hpp"
#include "storage/operations/discover/array_controllers.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/roads.hpp"

namespace {

using Core::Device;

// Each call starts from an empty root and so shows the host as it is now. The root is gone when
// the list is used, so the list itself has to keep the controllers alive.
Device::Devices discovered() {
  const auto root = std::make_shared<Schema::ModRoot>();
  Core::DeviceOperation discover(names::OPERATION_DISCOVER_ARRAY_CONTROLLERS);
  EXPECT_TRUE(root->perform(discover));
  return root->children();
}

/// What the one controller says of itself; nothing when there is none.
std::string found(std::string_view attribute) {
  const Device::Devices controllers = discovered();
  // More than one fails the test but doesn't end it, and the first one's value is still returned.
  EXPECT_LE(controllers.size(), 1);
  return controllers.empty() ? "" : controllers.front()->getValueFor(attribute);
}

TEST(DiscoverArrayController, FindsControllersBehindEachDriver) {
  // The slot of each is its position in this list, so the native ones have the slots 3 and 5. The
  // expected rows are compared by index and thus also fix the order of discovery, which is not
  // that of the slots.
  const Machine machine{"controller driver=legacy",     "controller driver=legacy", "controller driver=native",
                        "controller driver=native-pqi", "controller driver=native", "controller driver=legacy-zciss",
                        "controller driver=aacraid"};
  const struct {
    std::string_view driver, version, bus, slot;
  } expected[] = {
      {"aacraid", "1.2.1.52011", "7", "7"},    {"", "3.4.0.99", "11", "6"},  // its entries tell nothing of the driver
      {"Simulated RAID", "3.4.99", "11", "1"}, {"Simulated RAID", "3.4.99", "11", "2"},
      {"nqnka", "70.4000.0.100", "11", "3"},   {"nqnka", "70.4000.0.100", "12", "5"},
      {"smartpqi", "70.4000.0.100", "11", "4"}};
  const Device::Devices controllers = discovered();
  // Asserted, since one controller too many would read beyond the end of the expected rows.
  ASSERT_EQ(controllers.size(), std::size(expected));
  for (std::size_t i = 0; i < controllers.size(); ++i) {
    const Device& controller = *controllers[i];
    EXPECT_EQ(controller.type(), names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER) << i;
    EXPECT_EQ(controller.getValueFor(names::ATTR_NAME_DRIVER_NAME), expected[i].driver) << i;
    EXPECT_EQ(controller.getValueFor(names::ATTR_NAME_DRIVER_VERSION), expected[i].version) << i;
    EXPECT_EQ(controller.getValueFor(names::ATTR_NAME_PCI_BUS), expected[i].bus) << i;
    EXPECT_EQ(controller.getValueFor(names::ATTR_NAME_SLOT), expected[i].slot) << i;
    EXPECT_EQ(controller.getValueFor(names::ATTR_NAME_DEVICE_ID_HEX), "9005028F") << i;
    EXPECT_EQ(controller.getValueFor(names::ATTR_NAME_MARKETING_NAME), "Kestro Array ZANTRO 0800") << i;
  }
}

TEST(DiscoverArrayController, LosesNoneButThoseWhoseEntriesAreWrong) {
  // The lower half of these numbers is the vendor: 0x028F9005 is the device that is reported as
  // 9005028F.
  const std::string board = "Board ID: 0x08009005\n", device = "PCI ID: 0x028F9005\n";
  // Without a line for the driver its name stays empty, but the controller is found. Without a
  // usable board or PCI ID it is left out.
  const struct {
    std::string entry, driver, version;
    bool found = true;
  } cases[] = {
      {board + device, "", "3.4.0.99"},
      {board + device + "Driver Version: Sample RAID Driver (v 1.2-3)", "Sample RAID", "1.2-3"},
      {board + device + "Driver Version: smartpqi 2\r\n", "smartpqi", "0.0.3"},
      {device + "Board ID: 0x0800", "", "", false},
      {board + "PCI ID: 0xnonsense\n", "", "", false},
      {board, "", "", false},  // nor is it in the list of PCI devices
      {"", "", "", false},
  };
  for (const auto& [entry, driver, version, is_found] : cases) {
    const Machine machine{"controller driver=legacy", "controller driver=legacy"};
    // Only the entry of the first controller is replaced. The second keeps its own and must be
    // found whatever the first one says, so the count is two or one and never zero.
    machine->entries["/proc/driver/qnka/qnka0"] = [&] { return entry; };
    // The text is flawless, but no device node belongs to it, so it must not add a controller.
    machine->entries["/proc/driver/qnka/qnka7"] = [&] { return board + device; };  // without a node
    const Device::Devices controllers = discovered();
    ASSERT_EQ(controllers.size(), is_found ? 2 : 1) << entry;
    // The one that is left is the second controller, to which the expected driver doesn't apply.
    if (!is_found) continue;
    EXPECT_EQ(controllers.front()->getValueFor(names::ATTR_NAME_DRIVER_NAME), driver) << entry;
    EXPECT_EQ(controllers.front()->getValueFor(names::ATTR_NAME_DRIVER_VERSION), version) << entry;
  }
}

TEST(DiscoverArrayController, TakesFromThePciListWhatAnEntryLacks) {
  const Machine machine{"controller driver=legacy"};
  // The entry gives the board but no PCI ID, which has to be looked up by way of that board.
  machine->entries["/proc/driver/qnka/qnka0"] = [] { return "Board ID: 0x02F11590\n"; };
  // Only the last line fits. The first has no configuration to compare, the second belongs to
  // another driver, and the third can't be read. Its second column, 08, holds device and function
  // together: 8 / 8 = 1 and a rest of 0 lead to the file 01.0 on bus 0b.
  machine->entries["/proc/bus/pci/devices"] = [] {
    return "00000a\t00\t1022ffff\t0\tqnka\n"  // has no configuration
           "00000b\t00\t10220000\t0\tother\n"
           "nonsense qnka\n"
           "00000b\t08\t10227916\t0\tqnka\n";
  };
  for (const std::string function : {"00.0", "01.0"})
    machine->entries["/proc/bus/pci/0b/" + function] = [] {
      // The subsystem is at 0x2C with the lowest byte first, so these four bytes read 0x02F11590,
      // the board of the entry. Both functions on the bus show it, which leaves only the name of
      // the driver to rule out 00.0.
      return std::string(0x2C, '\0') + "\x90\x15\xF1\x02" + std::string(16, '\0');
    };
  EXPECT_EQ(found(names::ATTR_NAME_DEVICE_ID_HEX), "10227916");
  EXPECT_EQ(found(names::ATTR_NAME_SLOT), "0b") << "as all of its family";
}

TEST(DiscoverArrayController, AsksOnlyControllersThatAreAllowed) {
  const Machine machine{"controller driver=legacy", "controller pci=9005:028F:9005:0801"};
  const std::string listed = "ATTR_VALUE_CONTROLLER_NAME_ZANTRO_9005_028F_9005_0800";
  const auto root = std::make_shared<Schema::ModRoot>();
  // An empty text leaves the argument out altogether, which is not the same as naming a mask
  // without a controller: the calls at the end of the test expect none and both.
  const auto allow = [&](std::string_view mask, std::string_view controller) {
    Core::DeviceOperation operation(names::OPERATION_WRITE_ALLOWED_CONTROLLER_DISCOVERY);
    if (!mask.empty()) operation.SetArgument(names::ATTR_NAME_MASK_TYPE, mask);
    if (!controller.empty()) operation.SetArgument(names::ATTR_NAME_CONTROLLER_NAME, controller);
    EXPECT_TRUE(root->perform(operation));
  };
  allow(names::ATTR_VALUE_MASK_TYPE_DISABLED, listed);
  EXPECT_EQ(found(names::ATTR_NAME_SUBSYSTEM_ID_HEX), "90050801");
  // A controller that is not allowed must not even be asked. This has to be looked at before the
  // next discovery, which does send commands to the first controller.
  for (const auto& passage : machine->traffic.log()) EXPECT_EQ(passage.device, "controller-2");
  // The same name with the opposite mask turns the result around: now only the listed controller
  // is found.
  allow(names::ATTR_VALUE_MASK_TYPE_ENABLED, listed);
  EXPECT_EQ(found(names::ATTR_NAME_SUBSYSTEM_ID_HEX), "90050800");
  allow("", "");
  EXPECT_EQ(discovered().size(), 0);
  // Disabling none allows all, which also leaves the list open for what runs afterwards.
  allow(names::ATTR_VALUE_MASK_TYPE_DISABLED, "");
  EXPECT_EQ(discovered().size(), 2);
}

using Core::SysMod::DeviceField;
using Fields = std::vector<std::pair<DeviceField, std::string_view>>;

/// As another driver could describe the simulated controller.
std::string handle_with(const Fields& fields) {
  auto table = Core::SysMod::toPropertyTable(roads_to_controllers().front().to(controller_address));
  // Set before the fields of the case are copied in, so that a case can still replace it.
  table[DeviceField::status] = "OK";
  for (const auto& [field, text] : fields) table[field] = text;
  return toDeviceInfo(table);
}

TEST(DiscoverArrayController, ReadsWhatAHandleTells) {
  constexpr auto place = DeviceField::slot, status = DeviceField::status, pci = DeviceField::pci_location,
                 capability = DeviceField::driver_capability;
  using namespace names;
  // The controller's own slot comes before the S: of the handle, which counts only when the
  // controller knows none. That is 65535 in two bytes, or 255 when it has just one byte; in two
  // bytes 255 is a real slot. A slot after T: wins over the controller's 5. The lockup code is
  // hexadecimal, so 1A gives 26. In 0001FF0A01 the domain is 1, the bus FF counts as none and the
  // device is 0A, or 10; one digit less and nothing is taken.
  const struct {
    Fields fields;
    std::vector<std::pair<std::string_view, std::string_view>> expected;  ///< an empty text: no such attribute
    std::uint16_t own_slot = 5;
    bool is_old = false;  ///< it tells its slot in one byte
  } cases[] = {
      {{{place, "UNKNOWN"}}, {{ATTR_NAME_SLOT, "65535"}}, 65535},
      {{{place, "S:3"}}, {{ATTR_NAME_SLOT, "5"}}},
      {{{place, "S:3"}}, {{ATTR_NAME_SLOT, "3"}}, 65535},
      {{{place, "S:3"}}, {{ATTR_NAME_SLOT, "255"}}, 255},
      {{{place, "S:3"}}, {{ATTR_NAME_SLOT, "3"}}, 255, true},
      {{{place, "T:4:3"}}, {{ATTR_NAME_BLADE_SLOT, "4"}, {ATTR_NAME_SLOT, "3"}}},
      {{{place, "T:NA:UNKNOWN"}}, {{ATTR_NAME_BLADE_SLOT, ""}, {ATTR_NAME_SLOT, "5"}}},
      {{{place, "M:1:2:3:UNKNOWN:6:7"}},
       {{ATTR_NAME_ROOT_PORT, "1"},
        {ATTR_NAME_SLOT, "2"},
        {ATTR_NAME_CABINET, "3"},
        {ATTR_NAME_BLADE, "UNKNOWN"},
        {ATTR_NAME_MEZZ_INFO, "6:7"}}},
      {{{place, "C:1:2:UNKNOWN:4:5:6"}},
       {{ATTR_NAME_CABINET, "1"},
        {ATTR_NAME_CELL, "2"},
        {ATTR_NAME_IO_CABINET, "-1"},
        {ATTR_NAME_IO_BAY, "4"},
        {ATTR_NAME_IO_CHASSIS, "5"},
        {ATTR_NAME_SLOT, "6"}}},

      {{{status, "OFFLINE"}, {place, "S:3"}},
       {{ATTR_NAME_STATUS, ATTR_VALUE_STATUS_OFFLINE}, {ATTR_NAME_SLOT, "UNKNOWN"}}},
      {{{status, "BAD_DRIVER"}, {place, "T:4:3"}},
       {{ATTR_NAME_STATUS, ATTR_VALUE_STATUS_SYS_PQI_DRIVER_CONFLICT}, {ATTR_NAME_SLOT, "3"}}},
      {{{status, "FAILED:1A"}},
       {{ATTR_NAME_STATUS, ATTR_VALUE_STATUS_LOCKED_UP}, {ATTR_NAME_FAILED_ARRAY_CONTROLLER_LOCKUP_CODE, "26"}}},
      {{{status, "FAILED"}},
       {{ATTR_NAME_STATUS, ATTR_VALUE_STATUS_LOCKED_UP}, {ATTR_NAME_FAILED_ARRAY_CONTROLLER_LOCKUP_CODE, ""}}},
      {{{status, "FAILURE"}}, {{ATTR_NAME_STATUS, ATTR_VALUE_STATUS_UNKNOWN}}},

      {{{capability, "YES"}},
       {{ATTR_NAME_DRIVER_SUPPORTS_PRENDAL, ATTR_VALUE_DRIVER_SUPPORTS_PRENDAL_TRUE},
        {ATTR_NAME_DRIVER_ENABLES_PRENDAL, ATTR_VALUE_DRIVER_ENABLES_PRENDAL_FALSE}}},
      {{{capability, "YES:ENABLED"}}, {{ATTR_NAME_DRIVER_ENABLES_PRENDAL, ATTR_VALUE_DRIVER_ENABLES_PRENDAL_TRUE}}},
      {{{pci, "0001FF0A01"}}, {{ATTR_NAME_PCI_DOMAIN, "1"}, {ATTR_NAME_PCI_BUS, ""}, {ATTR_NAME_PCI_DEVICE, "10"}}},
      {{{pci, "0001FF0A0"}}, {{ATTR_NAME_PCI_DOMAIN, ""}, {ATTR_NAME_PCI_DEVICE, ""}}},
  };
  for (const auto& [fields, expected, own_slot, is_old] : cases) {
    const Machine machine{"controller"};
    auto& identity = machine->device<simulator::KestroArray>("controller").tells<payload::IDENTIFY_CONTROLLER>(0x11);
    identity.wExtendedPCISlot = own_slot;
    // The one byte gets the lower half, so 65535 becomes 255 there, which means no slot in that
    // field as well.
    identity.bPCISlot = static_cast<std::uint8_t>(own_slot);
    // The length ends just before the wider field, so a reader that heeds it must fall back to the
    // single byte.
    if (is_old) identity.dwFixedStructureLength = offsetof(payload::IDENTIFY_CONTROLLER, wExtendedPCISlot);
    const auto root = std::make_shared<Schema::ModRoot>();
    Operations::receive_controllers(*root, {handle_with(fields)});
    const Device& controller = *root->children().at(0);
    for (const auto& [attribute, value] : expected)
      EXPECT_EQ(controller.getValueFor(attribute), value) << fields.front().second << ": " << attribute;
    // This holds both ways: a controller of the failed type must not have been sent any command,
    // and each other one must have been asked.
    EXPECT_EQ(machine->traffic.log().empty(), controller.type() == ATTR_VALUE_TYPE_FAILED_ARRAY_CONTROLLER);
  }
}

TEST(DiscoverArrayController, TellsAdaptersApartByTheirPlaces) {
  // All but the place is the same, the unique key included, so only the place can keep them apart.
  const auto at = [](std::string_view place) {
    return handle_with({{DeviceField::slot, place},
                        {DeviceField::status, "OFFLINE"},
                        {DeviceField::pci_location, "0000030000"},
                        {DeviceField::unique_key, "key"}});
  };
  const auto root = std::make_shared<Schema::ModRoot>();
  Operations::receive_controllers(*root, {at("S:2"), at("S:10"), at("UNKNOWN"), at("S:1")});
  // A further list with a single entry neither removes the other three nor adds a fifth: blanks
  // around a place don't make it another adapter.
  Operations::receive_controllers(*root, {at(" S:1 ")});
  std::vector<std::string> ids;
  for (const auto& controller : root->children()) ids.push_back(controller->toString());
  EXPECT_EQ(ids, (std::vector<std::string>{"FAC:3919363291", "FAC:506717900", "FAC:1130397478", "FAC:3281527384"}))
      << "the unknown one counts as S:0, and S:10 comes before S:2";
}

TEST(DiscoverArrayController, FindsUnknownOnesOnlyWhenToldTo) {
  const Machine machine{"controller pci=1234:5678:1234:5678"};
  EXPECT_EQ(discovered().size(), 0);
  // This is a static member and would stay set for the tests that follow, so it is reset below.
  // The check in between doesn't end the test when it fails, so the reset is still reached.
  bool& any = Interface::StorageMod::GlobalCapabilityMaskClass::m_EnableGenericControllerSupport;
  any = true;
  EXPECT_EQ(found(names::ATTR_NAME_CONTROLLER_NAME), names::ATTR_VALUE_CONTROLLER_NAME_GENERIC);
  any = false;
}

}  // namespace
