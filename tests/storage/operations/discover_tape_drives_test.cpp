/*
 * Checks how tape drives behind a simulated controller are found and described. A few lines of
 * text make up the machine, reading it builds the device tree, and the tests compare the tree's
 * attributes and parents with fixed values. Two tests change what is told, one through a hook on
 * the tape drive and one through the controller's identity data.
 */
#include "simulator/scsi_device.hpp"
#include "storage/core/relatives.hpp"
#include "storage/schema/physical_drive.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;
using namespace told;

TEST(DiscoverTapeDrives, TellsWhatATapeIs) {
  check({{.expected = {{ATTR_NAME_PRODUCT_ID, "TAPE6           "},
                       {ATTR_NAME_VENDOR_ID, "ZORNAK  "},
                       {ATTR_NAME_REVISION_LEVEL, "ST01"},
                       {ATTR_NAME_SERIAL_NUMBER, "T7"},
                       {ATTR_NAME_PORT, "2I"},
                       {ATTR_NAME_BOX, "1"},
                       {ATTR_NAME_BAY, "3"},
                       {ATTR_NAME_OBDR_MODE, "SUPPORTED_DISABLED"},
                       {ATTR_NAME_STATUS, "OK"}},
          .device = "TD:0",
          .behind = "enclosure port=2I\ntape-drive serial=T7 bay=3"},
         {.expected = {{ATTR_NAME_OBDR_MODE, "SUPPORTED_ENABLED"}, {ATTR_NAME_STATUS, "OK_OBDR_MODE"}},
          .device = "TD:0",
          .behind = "tape-drive recovery=on"}});
}

TEST(DiscoverTapeDrives, TellsItsPathsByTheirNumbers) {
  const Machine machine{"controller", "tape-drive bay=3"};
  machine->device<simulator::Device>("tape-drive").tells = [](payload::PHYSICAL_DRIVE_STATUS& status) {
    // Bit n of a map stands for path n: paths 0 and 2 are present and path 1 has failed. Path 1
    // has no bit in the present map, yet it must still be listed, as PATH_FAILURE.
    status.bRedundantPathPresentMap = 0b101;
    status.bRedundantPathFailureMap = 0b010;
    status.bActivePathNumber = 2;
    for (std::uint8_t path = 0; path < 3; ++path) status.bMultiPathBox[path] = static_cast<std::uint8_t>(path + 5);
  };
  const auto root = read(machine, [](KestroArray& c) {
    // One bit is added to the flags that the simulator set, so the others keep their values.
    identity(c).dwYetMoreControllerFlags = identity(c).dwYetMoreControllerFlags | 1 << 17;
  });
  const auto tape = Core::findDown<Schema::TapeDrive>(*root).at(0);
  std::string paths;
  for (const auto& each :
       tape->getPublicValueFor(ATTR_NAME_MULTI_DOMAIN_PATHS).get<std::vector<Core::AttributeValue>>()) {
    const auto path = each.get<Core::AttributeSource>();
    paths += value_of(path, ATTR_NAME_BOX) + "/" + value_of(path, ATTR_NAME_BAY) + " " +
             value_of(path, ATTR_NAME_MULTI_DOMAIN_STATUS) + " " + value_of(path, ATTR_NAME_IS_PATH_ACTIVE) + "\n";
  }
  EXPECT_EQ(paths, "5/3 OK FALSE\n6/3 PATH_FAILURE FALSE\n7/3 OK TRUE\n");
}

/// Wherever the controller says that tapes sit.
TEST(DiscoverTapeDrives, FindsEachTapeOnceAndNoDisk) {
  const Machine machine{"controller", "tape-drive\nsas-drive\nenclosure\ntape-drive\nsas-drive\nenclosure\ntape-drive"};
  const auto root = read(machine);
  struct Place {
    std::string_view type;
    std::size_t drives;
  };
  const std::string_view controller = ATTR_VALUE_TYPE_ARRAY_CONTROLLER, cage = ATTR_VALUE_TYPE_DRIVE_CAGE;
  const struct {
    std::uint8_t drives_per_bus;
    std::vector<std::string_view> parents;
  } cases[] = {{0x00, {cage, cage, controller}}, {0x10, {cage, cage, cage}}};
  // Both rounds use one tree. With 0x00 the third tape hangs directly below the controller; with
  // 0x10 it is in a cage.
  for (const auto& [drives_per_bus, parents] : cases) {
    identity(machine->device<KestroArray>("controller")).bDrivesPerBus = drives_per_bus;
    // A tape kept from the round before would make `found` longer than three.
    root->Reenumerate();
    std::vector<std::string_view> found;
    for (const auto& tape : Core::findDown<Schema::TapeDrive>(*root)) found.push_back(tape->pParent()->type());
    EXPECT_EQ(found, parents) << int{drives_per_bus};
    // The machine has two sas-drive lines, so a tape counted as a physical drive would make this
    // more than 2.
    EXPECT_EQ(Core::findDown<Schema::PhysicalDrive>(*root).size(), 2);
  }
}

}  // namespace
