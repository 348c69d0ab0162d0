#include "storage/operations/discover/discover_array_controller.hpp"

#include <gtest/gtest.h>

#include "storage/core/capability_mask.hpp"
#include "storage/operations/settings/write_allowed_controller_discovery.hpp"
#include "tests/support/machine.hpp"

namespace {

using namespace Operations;
using Core::Device;

Device::Devices discovered() {
  const auto root = std::make_shared<Schema::ModRoot>();
  DiscoverArrayController discover;
  EXPECT_TRUE(root->perform(discover));
  return root->children();
}

/// What the one controller says of itself; nothing when there is none.
std::string found(std::string_view attribute) {
  const Device::Devices controllers = discovered();
  EXPECT_LE(controllers.size(), 1);
  return controllers.empty() ? "" : controllers.front()->getValueFor(attribute);
}

TEST(DiscoverArrayController, FindsControllersBehindEachDriver) {
  const Machine machine{"controller driver=legacy",     "controller driver=legacy", "controller driver=native",
                        "controller driver=native-pqi", "controller driver=native", "controller driver=legacy-zciss"};
  const struct {
    std::string_view driver, version, bus;
  } expected[] = {{"", "3.4.0.99", "11"},  // its entries tell nothing of the driver
                  {"Simulated RAID", "3.4.99", "11"},
                  {"Simulated RAID", "3.4.99", "11"},
                  {"nqnka", "70.4000.0.100", "11"},
                  {"nqnka", "70.4000.0.100", "12"},
                  {"smartpqi", "70.4000.0.100", "11"}};
  const Device::Devices controllers = discovered();
  ASSERT_EQ(controllers.size(), std::size(expected));
  for (std::size_t i = 0; i < controllers.size(); ++i) {
    const Device& controller = *controllers[i];
    EXPECT_EQ(controller.type(), names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER) << i;
    EXPECT_EQ(controller.getValueFor(names::ATTR_NAME_DRIVER_NAME), expected[i].driver) << i;
    EXPECT_EQ(controller.getValueFor(names::ATTR_NAME_DRIVER_VERSION), expected[i].version) << i;
    EXPECT_EQ(controller.getValueFor(names::ATTR_NAME_PCI_BUS), expected[i].bus) << i;
    EXPECT_EQ(controller.getValueFor(names::ATTR_NAME_DEVICE_ID_HEX), "9005028F") << i;
    EXPECT_EQ(controller.getValueFor(names::ATTR_NAME_MARKETING_NAME), "Kestro Array ZANTRO 0800") << i;
  }
}

TEST(DiscoverArrayController, LosesNoneButThoseWhoseEntriesAreWrong) {
  const std::string board = "Board ID: 0x08009005\n", device = "PCI ID: 0x028F9005\n";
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
    machine->entries["/proc/driver/qnka/qnka0"] = [&] { return entry; };
    machine->entries["/proc/driver/qnka/qnka7"] = [&] { return board + device; };  // without a node
    const Device::Devices controllers = discovered();
    ASSERT_EQ(controllers.size(), is_found ? 2 : 1) << entry;
    if (!is_found) continue;
    EXPECT_EQ(controllers.front()->getValueFor(names::ATTR_NAME_DRIVER_NAME), driver) << entry;
    EXPECT_EQ(controllers.front()->getValueFor(names::ATTR_NAME_DRIVER_VERSION), version) << entry;
  }
}

TEST(DiscoverArrayController, TakesFromThePciListWhatAnEntryLacks) {
  const Machine machine{"controller driver=legacy"};
  machine->entries["/proc/driver/qnka/qnka0"] = [] { return "Board ID: 0x02F11590\n"; };
  machine->entries["/proc/bus/pci/devices"] = [] {
    return "00000a\t00\t1022ffff\t0\tqnka\n"  // has no configuration
           "00000b\t00\t10220000\t0\tother\n"
           "nonsense qnka\n"
           "00000b\t08\t10227916\t0\tqnka\n";
  };
  for (const std::string function : {"00.0", "01.0"})
    machine->entries["/proc/bus/pci/0b/" + function] = [] {
      return std::string(0x2C, '\0') + "\x90\x15\xF1\x02" + std::string(16, '\0');
    };
  EXPECT_EQ(found(names::ATTR_NAME_DEVICE_ID_HEX), "10227916");
  EXPECT_EQ(found(names::ATTR_NAME_SLOT), "0b") << "as all of its family";
}

TEST(DiscoverArrayController, AsksOnlyControllersThatAreAllowed) {
  const Machine machine{"controller driver=legacy", "controller pci=9005:028F:9005:0801"};
  const std::string listed = "ATTR_VALUE_CONTROLLER_NAME_ZANTRO_9005_028F_9005_0800";
  const auto root = std::make_shared<Schema::ModRoot>();
  const auto allow = [&](std::string_view mask, std::string_view controller) {
    WriteAllowedControllerDiscovery operation;
    if (!mask.empty()) operation.SetArgument(names::ATTR_NAME_MASK_TYPE, mask);
    if (!controller.empty()) operation.SetArgument(names::ATTR_NAME_CONTROLLER_NAME, controller);
    EXPECT_TRUE(root->perform(operation));
  };
  allow(names::ATTR_VALUE_MASK_TYPE_DISABLED, listed);
  EXPECT_EQ(found(names::ATTR_NAME_SUBSYSTEM_ID_HEX), "90050801");
  for (const auto& passage : machine->traffic.log()) EXPECT_EQ(passage.device, "controller-2");
  allow(names::ATTR_VALUE_MASK_TYPE_ENABLED, listed);
  EXPECT_EQ(found(names::ATTR_NAME_SUBSYSTEM_ID_HEX), "90050800");
  allow("", "");
  EXPECT_EQ(discovered().size(), 0);
  allow(names::ATTR_VALUE_MASK_TYPE_DISABLED, "");
  EXPECT_EQ(discovered().size(), 2);
}

TEST(DiscoverArrayController, FindsUnknownOnesOnlyWhenToldTo) {
  const Machine machine{"controller pci=1234:5678:1234:5678"};
  EXPECT_EQ(discovered().size(), 0);
  bool& any = Interface::StorageMod::GlobalCapabilityMaskClass::m_EnableGenericControllerSupport;
  any = true;
  EXPECT_EQ(found(names::ATTR_NAME_CONTROLLER_NAME), names::ATTR_VALUE_CONTROLLER_NAME_GENERIC);
  any = false;
}

}  // namespace
