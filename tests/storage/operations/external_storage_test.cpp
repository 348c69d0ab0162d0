/*
 * Checks how external array controllers behind a controller, and the volumes they offer, are
 * found, identified and linked. Machines are made from text, read into a tree and compared by
 * short ids, which end in the device number followed by the box number: 22 is device 2 in box 2.
 * Two tests enumerate the same tree again, to see that devices with equal ids stay apart and that
 * a failed question ends the search.
 */
#include "storage/schema/external_storage.hpp"

#include "storage/core/relatives.hpp"
#include "storage/schema/array_controller.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;
using namespace told;
using Status = payload::PHYSICAL_DRIVE_STATUS;

/// Without the id of the machine's controller.
std::string short_id(const Core::Device& device) { return device.toString().substr(device.toString().find(',') + 1); }

TEST(ExternalStorage, IsFoundWithWhatItsControllersTell) {
  constexpr char behind[] = "sas-drive\nexternal-controller serial=A\nexternal-controller box=2 serial=B firmware=7.10";
  check({{.expected = {{ATTR_NAME_DEVICE_NUMBER, "1"},
                       {ATTR_NAME_VENDOR_ID, "SIM FAR "},
                       {ATTR_NAME_PRODUCT_ID, "FARBOX          "},
                       {ATTR_NAME_CONTROLLER_PORT, "1I"},
                       {ATTR_NAME_WWID, "5000510000000003"},
                       {ATTR_NAME_ACTIVE_PORT, "1I"},
                       {ATTR_NAME_TBM_ADDRESS, "10.0.0.1"},
                       {ATTR_NAME_ENCLOSURE_ADDRESS, "5000510000000001"},
                       {ATTR_NAME_REMOTE_ENCLOSURE_BOX_INDEX, "1"}},
          .device = "EAC:11",
          .behind = behind},
         {.expected = {{ATTR_NAME_FIRMWARE_REVISION, "7.10    "}, {ATTR_NAME_TBM_ADDRESS, "10.0.0.2"}},
          .device = "EAC:22",
          .behind = behind}});

  const Machine machine{"controller", behind};
  const auto root = read(machine);
  const auto volumes = Core::findDown<Schema::RemoteVolume>(*root);
  ASSERT_EQ(volumes.size(), 2);
  const Core::Device& volume = *volumes.back();
  // The serial B is byte 0x42, filled up with zeros to 16 bytes; this shows that the last volume
  // came from the second controller.
  EXPECT_EQ(volume.toString(), "RV:42000000000000000000000000000000,V:0");
  EXPECT_EQ(value_of(volume, ATTR_NAME_VOLUME_UNIQUE_IDENTIFIER), "42000000000000000000000000000000");
  EXPECT_EQ(value_of(volume, ATTR_NAME_VOLUME_NUMBER), "0");
  const auto controllers = volume.getAssociation(ASSOCIATION_REMOTE_VOLUME_EXTERNAL_CONTROLLER);
  ASSERT_EQ(controllers.size(), 1);
  EXPECT_EQ(short_id(*controllers[0]), "EAC:22");
  // The link goes both ways: the controller leads back to one volume.
  EXPECT_EQ(controllers[0]->getAssociation(ASSOCIATION_REMOTE_VOLUME_EXTERNAL_CONTROLLER).size(), 1);
}

TEST(ExternalStorage, HasIdentifiersThatOneBoardReverses) {
  const Machine machine{"controller", "sas-drive\nlogical-drive\nexternal-controller serial=ABCDEFGH"};
  const auto root = read(machine);
  const auto controller = Core::findDown<Schema::ArrayController>(*root).at(0);
  const std::string& board = controller->getValueFor(ATTR_NAME_SUBSYSTEM_ID_HEX);
  const auto identifier = [](std::string_view handle) {
    return device_field(handle, Core::SysMod::DeviceField::volume_id);
  };
  Core::SysMod::Patience patience;
  // Two iterators ask the same controller but are given different board ids. With the machine's
  // own board id each group of four bytes is turned round, so ABCD, 41424344, becomes 44434241;
  // zeros look the same either way.
  const LogicalDeviceIterator plain(controller->handle(), patience, "90050000"),
      reversed(controller->handle(), patience, board);
  EXPECT_EQ(identifier(plain.external().at(0)), "41424344454647480000000000000000");
  EXPECT_EQ(identifier(reversed.external().at(0)), "44434241484746450000000000000000");
  EXPECT_EQ(identifier(reversed.find(0)), identifier(plain.find(0))) << "it is the controller's own";
}

TEST(ExternalStorage, IsToldApartByItsAddress) {
  // Device 1 in box 11 and device 11 in box 1 both give the id EAC:111: one sas-drive stands
  // before the first, and nine more between them.
  std::string behind = "sas-drive\nexternal-controller box=11\n";
  for (int i = 0; i < 9; ++i) behind += "sas-drive\n";
  const Machine machine{"controller", behind + "external-controller box=1"};
  const auto root = read(machine);
  // The second look follows an enumeration of a tree that already has both, where matching by id
  // alone would confuse them.
  for (int look = 1; look <= 2; ++look) {
    const auto found = Core::findDown<Schema::ExternalArrayController>(*root);
    ASSERT_EQ(found.size(), 2) << "look " << look;
    for (const auto& each : found) EXPECT_EQ(short_id(*each), "EAC:111");
    EXPECT_EQ(value_of(*found[0], ATTR_NAME_REMOTE_ENCLOSURE_BOX_INDEX), "11");
    EXPECT_EQ(value_of(*found[1], ATTR_NAME_REMOTE_ENCLOSURE_BOX_INDEX), "1");
    root->Reenumerate();
  }
}

TEST(ExternalStorage, HasAPortOnlyWhereTheControllerNamesOne) {
  // Port and path are judged apart. A blank port has no name and one of question marks is UNKNOWN;
  // of these paths only 0 gives an active port, and 1, 8 and 255 leave it blank.
  const struct {
    const char* port;
    std::uint8_t path;
    std::string_view controller_port, active_port;
  } cases[] = {{"  ", 0, "", "1I"}, {"??", 1, "UNKNOWN", ""}, {"2E", 8, "2E", ""}, {"2E", 255, "2E", ""}};
  for (const auto& [port, path, controller_port, active_port] : cases) {
    const Machine machine{"controller", "external-controller"};
    machine->device<simulator::Device>("external-controller").tells = [&](Status& status) {
      simulator::put(status.sPhysicalPort, port);
      status.bActivePathNumber = path;
    };
    const auto root = read(machine);
    const auto external = Core::findDown<Schema::ExternalArrayController>(*root).at(0);
    EXPECT_EQ(value_of(*external, ATTR_NAME_CONTROLLER_PORT), controller_port) << port;
    EXPECT_EQ(value_of(*external, ATTR_NAME_ACTIVE_PORT), active_port) << int{path};
  }
}

TEST(ExternalStorage, IsLookedForUntilTheControllerDoesNotAnswer) {
  const Machine machine{"controller", "external-controller\nexternal-controller box=2\nexternal-controller box=3"};
  const auto root = read(machine);
  const auto ids = [&] {
    std::vector<std::string> found;
    for (const auto& external : Core::findDown<Schema::ExternalArrayController>(*root))
      found.push_back(short_id(*external));
    return found;
  };
  EXPECT_EQ(ids(), (std::vector<std::string>{"EAC:01", "EAC:12", "EAC:23"}));
  // Command 0x15 carries the device number in byte 2, so this matches only questions about the
  // second device.
  const auto second = [](const simulator::Passage& asked) {
    return simulator::bmic(0x15)(asked) && asked.block[2] == 1;
  };
  machine->traffic.disturb(simulator::Fault::failed, second, 1000);
  root->Reenumerate();
  // The third is not disturbed, but the search stops at the first failure, and devices found
  // earlier beyond it are gone from the tree.
  EXPECT_EQ(ids(), std::vector<std::string>{"EAC:01"});
}

}  // namespace
