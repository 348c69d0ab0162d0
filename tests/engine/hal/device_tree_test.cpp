/*
 * Checks how the device tree is built from a Hardware object, printed and rebuilt after changes,
 * and which links it refuses. SystemInterface keeps its tree across calls of
 * refreshHardwareInventory, while DeviceTreeBuilder works on a root that the test owns. A rebuild
 * matches devices by id, so a node whose device stays keeps its address, log and flash type even
 * when its parent changes. Hardware also records calls made on it, which shows the order of a
 * refresh.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "engine/hal/device_tree_builder.hpp"
#include "engine/hal/flash_device.hpp"
#include "engine/hal/system_interface.hpp"
#include "tests/support/hardware.hpp"

using namespace hal;

namespace {

/// A host with a device of each kind, whose attributes hold their own names.
struct EveryKind : Hardware {
  EveryKind() {
    put("array-controller", names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER);
    put("array", names::ATTR_VALUE_TYPE_ARRAY, "array-controller");
    put("cage", names::ATTR_VALUE_TYPE_DRIVE_CAGE, "array-controller");
    put("drive", names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE, "array-controller");
    put("drive-4k", names::PhysicalDrive4knAttrNameType, "array-controller");
    put("enclosure", names::ATTR_VALUE_TYPE_STORAGE_ENCLOSURE, "array-controller");
    put("expander", names::ATTR_VALUE_TYPE_EXPANDER, "enclosure");
    put("sep", names::ATTR_VALUE_TYPE_SEP, "enclosure");
    put("lun", names::ATTR_VALUE_TYPE_LOGICAL_DRIVE, "array");
    put("mirror", names::ATTR_VALUE_TYPE_MIRROR_GROUP, "lun");
    put("parity", names::ATTR_VALUE_TYPE_PARITY_GROUP, "lun");
    put("port", names::ATTR_VALUE_TYPE_PORT, "array-controller");
    put("hba-csmi", names::ATTR_VALUE_ADAPTER_TYPE_CSMI_HBA);
    put("hba-generic", names::ATTR_VALUE_ADAPTER_TYPE_GENERIC_HBA);
    put("hba-nvme", names::ATTR_VALUE_ADAPTER_TYPE_NVME);
    put("hba-drive", names::ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE, "hba-csmi");
    put("riddle", "no such type");
    // Associates are named by id, so an entry may come later than its mention. No entry has the id
    // nowhere, so the drive's list is what leads to spare-array.
    devices["drive"].associates = {"array", "port", "spare-array"};
    put("spare-array", names::ATTR_VALUE_TYPE_ARRAY, "nowhere");
  }

  void put(const std::string& id, std::string_view type, const std::string& parent = "") {
    Attributes attributes{{names::ATTR_NAME_DRIVE_SED_SECURITY_STATUS, "DRIVE_SED_SECURITY_STATUS"}};
// The included definitions expand to an assignment for each SYMBOL or OWN entry. The search from
// position 5 skips the first underscore of a text like ATTR_NAME_BAY and finds the one at 9,
// leaving BAY. If there is none, npos + 1 wraps to 0 and the whole text stays.
#define SYMBOL(symbol, name) attributes[names::name] = names::name.substr(names::name.find('_', 5) + 1);
#define OWN(symbol) attributes[names::symbol] = #symbol;
#include "engine/hal/attribute_symbols.def"
#undef SYMBOL
#undef OWN
    add(id, type, std::move(attributes), parent);
  }
};

// A file that can't be opened gives empty text, so a comparison with it fails and shows what was
// printed.
std::string content(const std::string& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

TEST(DeviceTree, PrintsEveryKindAndKeepsTheNodesOfDevicesThatStay) {
  EveryKind hardware;
  SystemInterface system;
  system.refreshHardwareInventory(hardware);
  // SOURCE_FOLDER has to be a string literal, as it is joined with the path at compile time.
  EXPECT_EQ(system.getStorageInfo(), content(SOURCE_FOLDER "/tests/engine/hal/inventory.txt"));

  FlashDeviceBase& root = *system.getDeviceTree();
  auto* const drive = dynamic_cast<FlashDevice::Disk*>(root.findDevice("drive"));
  // Ends the test on a null pointer, because the lines below use it.
  ASSERT_TRUE(drive);
  *drive << "first\n" << 2;
  drive->setFlashType(FlashDeviceBase::FlashType::deferred, true);
  hardware.devices.erase("cage");
  hardware.put("new", names::ATTR_VALUE_TYPE_SEP, "enclosure");
  // The move and the shorter list of associates must change the links of the node that is already
  // there, which is compared by address below.
  hardware.devices["drive"].parent = "hba-nvme";
  hardware.devices["drive"].associates = {"array"};
  system.refreshHardwareInventory(hardware);
  EXPECT_FALSE(root.findDevice("cage"));
  EXPECT_TRUE(dynamic_cast<FlashDevice::SEP*>(root.findDevice("new")));
  EXPECT_EQ(root.findDevice("drive"), drive);
  EXPECT_EQ(drive->getPath(), "/hba-nvme/drive");
  EXPECT_EQ(drive->getCtrl(), root.findDevice("hba-nvme"));
  EXPECT_EQ(drive->getAssociates(), DeviceBase::Devices{root.findDevice("array")});
  EXPECT_EQ(root.findDevice("array")->getPath(), "/array-controller/array");
  EXPECT_EQ(drive->getFlashType(), FlashDeviceBase::FlashType::deferred);
  EXPECT_TRUE(drive->toStr().ends_with("CtrlAttrImmediate\n\tLog:\n\t  first\n\t  2\n"));

  hardware.devices.clear();
  system.refreshHardwareInventory(hardware);
  EXPECT_EQ(system.getStorageInfo(), "\n");
}

/// Two controllers that are wired to the same device.
struct Shared : Hardware {
  Shared() {
    add("a", names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER);
    add("b", names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER);
  }
  Identities getAttachedDevices(const std::string& id) override {
    // Answers for b with what hangs on a, so the builder meets the same device twice.
    return Hardware::getAttachedDevices(id == "b" ? "a" : id);
  }
};

TEST(DeviceTree, LinksAnEnclosureProcessorBelowTwoControllersButNothingElse) {
  Shared hardware;
  FlashDeviceBase root("", nullptr);
  hardware.add("device", names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE, {}, "a");
  try {
    DeviceTreeBuilder(hardware).build(root);
    FAIL();
  } catch (const DeviceTreeBuilder::DuplicateDeviceException& error) {
    EXPECT_STREQ(error.what(),
                 "Device appears more than once in tree\n\tDuplicate Device: /b/device already in tree @ /a/device");
  }
  // The same id now names an enclosure processor, and the root of the failed build is used again.
  // Both controllers then have one and the same node as their child.
  hardware.add("device", names::ATTR_VALUE_TYPE_SEP, {}, "a");
  DeviceTreeBuilder(hardware).build(root);
  for (const DeviceBase* controller : root.getChildren())
    EXPECT_EQ(controller->getChildren(), DeviceBase::Devices{root.findDevice("device")});
}

TEST(DeviceTree, RefusesLinksThatMakeNoTree) {
  Hardware hardware;
  hardware.add("ctrl", names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER);
  // twin is a second object with the id of drive, and the links below are refused for the id,
  // although the addresses differ.
  FlashDeviceBase root("", nullptr), controller("ctrl", &hardware), drive("drive", &hardware), twin("drive", &hardware);
  root.addChild(controller).addChild(drive);
  EXPECT_THROW(controller.addChild(twin), DeviceBase::DuplicateChildException);
  EXPECT_THROW(drive.addAssociate(twin), DeviceBase::RecursiveParentChildException);
  EXPECT_THROW(DeviceTreeBuilder(hardware).build(controller), DeviceBase::NonRootTreeDeleteException);
  // The refused links leave twin without a parent and drive in its old place.
  EXPECT_EQ(twin.getParent(), nullptr);
  EXPECT_EQ(drive.getPath(), "/ctrl/drive");
}

TEST(DeviceTree, HasADeviceLookedAtAgainWithAllThatHangsOnIt) {
  Hardware hardware;
  for (const char* id : {"ctrl", "lun", "spare", "drive"}) hardware.add(id, "");
  hardware.add("array", names::ATTR_VALUE_TYPE_ARRAY);
  FlashDeviceBase ctrl("ctrl", &hardware), array("array", &hardware), lun("lun", &hardware), spare("spare", &hardware),
      drive("drive", &hardware);
  ctrl.addChild(array).addChild(lun);
  array.addAssociate(spare);
  ctrl.addChild(drive).addAssociate(array);
  ctrl.refresh();
  // What hangs on a device comes before it, and array, which is reached both below ctrl and beside
  // drive, is refreshed once. The device that was asked is re-enumerated at the end instead of
  // refreshed.
  EXPECT_EQ(hardware.calls, (std::vector<std::string>{"refresh lun", "refresh spare", "refresh array", "refresh drive",
                                                      "reenumerate ctrl"}));
  hardware.calls.clear();
  drive.refresh();
  EXPECT_EQ(hardware.calls, (std::vector<std::string>{"refresh ctrl", "refresh spare", "refresh lun", "refresh array",
                                                      "reenumerate drive"}));
  hardware.calls.clear();
  // Devices that the hardware no longer has are passed over, even the one that was asked, so
  // nothing is re-enumerated.
  for (const char* id : {"lun", "drive"}) hardware.devices.erase(id);
  drive.refresh();
  EXPECT_EQ(hardware.calls, (std::vector<std::string>{"refresh ctrl", "refresh spare", "refresh array"}));
}

}  // namespace
