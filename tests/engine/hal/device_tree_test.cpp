#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "engine/hal/device_tree_builder.hpp"
#include "engine/hal/flash_device.hpp"
#include "engine/runtime/system_interface.hpp"
#include "tests/support/hardware.hpp"

using namespace hal;

namespace {

/// A host with a device of each kind, whose attributes hold their own names.
struct EveryKind : Hardware {
  EveryKind() {
    put("array-controller", CtrlAttrNameType);
    put("array", ArrayAttrNameType, "array-controller");
    put("cage", DriveCageAttrNameType, "array-controller");
    put("drive", PhysicalDriveAttrNameType, "array-controller");
    put("drive-4k", PhysicalDrive4knAttrNameType, "array-controller");
    put("enclosure", EnclosureAttrNameType, "array-controller");
    put("expander", ExpanderAttrNameType, "enclosure");
    put("sep", SEPAttrNameType, "enclosure");
    put("lun", LunAttrNameType, "array");
    put("mirror", MirrorGroupAttrNameType, "lun");
    put("parity", ParityGroupAttrNameType, "lun");
    put("port", PortAttrNameType, "array-controller");
    put("hba-csmi", HbaAttrAdapterTypeValueCsmi);
    put("hba-generic", HbaAttrAdapterTypeValueGeneric);
    put("hba-nvme", HbaAttrAdapterTypeValueNVMe);
    put("hba-drive", NonKestroDriveAttrNameType, "hba-csmi");
    put("riddle", "no such type");
    devices["drive"].associates = {"array", "port", "spare-array"};
    put("spare-array", ArrayAttrNameType, "nowhere");
  }

  void put(const std::string& id, const std::string& type, const std::string& parent = "") {
    Attributes attributes;
    for (const auto& [symbol, name] : getAttributeSymbols()) attributes[name] = symbol;
    add(id, type, std::move(attributes), parent);
  }
};

std::string content(const std::string& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

TEST(DeviceTree, PrintsEveryKindAndKeepsTheNodesOfDevicesThatStay) {
  EveryKind hardware;
  SystemInterface system;
  system.refreshHardwareInventory(hardware);
  EXPECT_EQ(system.getStorageInfo(), content(SOURCE_FOLDER "/tests/engine/hal/inventory.txt"));

  FlashDeviceBase& root = *system.getDeviceTree();
  auto* const drive = dynamic_cast<FlashDevice::Disk*>(root.findDevice("drive"));
  ASSERT_TRUE(drive);
  *drive << "first\n" << 2;
  drive->setFlashType(FlashDeviceBase::FlashType::deferred, true);
  hardware.devices.erase("cage");
  hardware.put("new", hardware.SEPAttrNameType, "enclosure");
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
    add("a", CtrlAttrNameType);
    add("b", CtrlAttrNameType);
  }
  Identities getAttachedDevices(const std::string& id) override {
    return Hardware::getAttachedDevices(id == "b" ? "a" : id);
  }
};

TEST(DeviceTree, LinksAnEnclosureProcessorBelowTwoControllersButNothingElse) {
  Shared hardware;
  FlashDeviceBase root("", nullptr);
  hardware.add("device", hardware.PhysicalDriveAttrNameType, {}, "a");
  try {
    DeviceTreeBuilder(hardware).build(root);
    FAIL();
  } catch (const DeviceTreeBuilder::DuplicateDeviceException& error) {
    EXPECT_STREQ(error.what(),
                 "Device appears more than once in tree\n\tDuplicate Device: /b/device already in tree @ /a/device");
  }
  hardware.add("device", hardware.SEPAttrNameType, {}, "a");
  DeviceTreeBuilder(hardware).build(root);
  for (const DeviceBase* controller : root.getChildren())
    EXPECT_EQ(controller->getChildren(), DeviceBase::Devices{root.findDevice("device")});
}

TEST(DeviceTree, RefusesLinksThatMakeNoTree) {
  Hardware hardware;
  hardware.add("ctrl", hardware.CtrlAttrNameType);
  FlashDeviceBase root("", nullptr), controller("ctrl", &hardware), drive("drive", &hardware), twin("drive", &hardware);
  root.addChild(controller).addChild(drive);
  EXPECT_THROW(controller.addChild(twin), DeviceBase::DuplicateChildException);
  EXPECT_THROW(drive.addAssociate(twin), DeviceBase::RecursiveParentChildException);
  EXPECT_THROW(DeviceTreeBuilder(hardware).build(controller), DeviceBase::NonRootTreeDeleteException);
  EXPECT_EQ(twin.getParent(), nullptr);
  EXPECT_EQ(drive.getPath(), "/ctrl/drive");
}

TEST(DeviceTree, HasADeviceLookedAtAgainWithAllThatHangsOnIt) {
  Hardware hardware;
  FlashDeviceBase ctrl("ctrl", &hardware), array("array", &hardware), lun("lun", &hardware), port("port", &hardware),
      drive("drive", &hardware);
  ctrl.addChild(array).addChild(lun);
  array.addAssociate(port);
  ctrl.addChild(drive).addAssociate(array);
  ctrl.refresh();
  EXPECT_EQ(hardware.calls, (std::vector<std::string>{"refresh lun", "refresh port", "refresh array", "refresh drive",
                                                      "reenumerate ctrl"}));
  hardware.calls.clear();
  drive.refresh();
  EXPECT_EQ(hardware.calls, (std::vector<std::string>{"refresh lun", "refresh array", "reenumerate drive"}));
}

}  // namespace
