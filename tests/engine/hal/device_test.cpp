#include <gtest/gtest.h>

#include "engine/hal/device_finder.hpp"
#include "tests/support/hardware.hpp"

using namespace hal;

namespace {

using S = AttributeSymbols;

TEST(Device, TellsItsNamesAsPeopleAndImageFilesHaveThem) {
  const struct {
    Symbol type;
    std::vector<std::pair<Symbol, const char*>> attributes;
    std::string (DeviceBase::*text)() const;
    const char* expected;
  } cases[] = {
      {&S::PhysicalDriveAttrNameType, {{&S::PhysicalDriveAttrSerialNumber, "S1"}}, &DeviceBase::title, "Drive S1"},
      {&S::PhysicalDriveAttrNameType,
       {{&S::PhysicalDriveAttrBay, "3\x1B\xE9"}},
       &DeviceBase::title,
       "Drive ::3<27><-23>"},
      {&S::PhysicalDriveAttrNameType, {{&S::PhysicalDriveAttrModel, "ACME  X1 B "}}, &DeviceBase::model, "X1 B"},
      {&S::PhysicalDriveAttrNameType, {{&S::PhysicalDriveAttrModel, "X1"}}, &DeviceBase::flashModel, "X1"},
      {&S::CtrlAttrNameType, {{&S::CtrlAttrSubSystemIdHex, " 0A1B2C3D "}}, &DeviceBase::flashModel, "2C3D0A1B"},
      {&S::CtrlAttrNameType, {{&S::CtrlAttrSubSystemIdHex, "0A1B2C3"}}, &DeviceBase::flashModel, "0A1B2C3"},
      {&S::HbaAttrNameType, {{&S::HbaAttrPciDeviceID, "00E6"}}, &DeviceBase::flashModel, "00E6"},
  };
  for (const auto& each : cases) {
    Hardware hardware;
    Hardware::Attributes attributes;
    for (const auto& [symbol, value] : each.attributes) attributes[hardware.*symbol] = value;
    hardware.add("device", hardware.*each.type, attributes);
    EXPECT_EQ((DeviceBase("device", &hardware).*each.text)(), each.expected);
  }
}

TEST(Device, ShowsWhatADriveLacksInItsInventory) {
  Hardware hardware;
  hardware.add("drive", hardware.PhysicalDriveAttrNameType,
               {{hardware.PhysicalDriveAttrVendor, hardware.PhysicalDriveAttrVendorValueQN},
                {hardware.PhysicalDriveAttrSuppWrBufModes, "27"}});
  const std::string text = DeviceBase("drive", &hardware).toStr();
  for (const char* line : {"Pending Firmware: N/A\n", "Vendor:           QNV\n", "FFWDL/TFWDL:      0/0\n",
                           "SuppWrBufModes:   0x1b\n", "Controller:       UNKNOWN\n", "Ctrl Immediate:   UNKNOWN\n"})
    EXPECT_NE(text.find(line), text.npos) << line << text;
}

TEST(Device, TellsWhetherItAndItsRelativesAreWell) {
  Hardware hardware;
  const auto add = [&](const char* id, const std::string& type, const std::string& attribute,
                       const std::string& status) {
    hardware.add(id, type, {{attribute, status}});
  };
  add("ctrl", hardware.CtrlAttrNameType, hardware.CtrlAttrStatus, " ");
  add("array", hardware.ArrayAttrNameType, hardware.ArrayAttrStatus, hardware.ArrayAttrStatusValueOk);
  add("lun", hardware.LunAttrNameType, hardware.LunAttrStatus, "degraded");
  add("port", hardware.PortAttrNameType, hardware.PortAttrMode, "x");
  add("drive", hardware.PhysicalDriveAttrNameType, hardware.PhysicalDriveAttrStatus,
      hardware.PhysicalDriveAttrStatusValuePredictiveFailure);
  add("neighbour", hardware.PhysicalDriveAttrNameType, hardware.PhysicalDriveAttrStatus, "failed");
  add("riddle", "?", "", "");
  DeviceBase root("", nullptr), ctrl("ctrl", &hardware), array("array", &hardware), lun("lun", &hardware),
      port("port", &hardware), drive("drive", &hardware), neighbour("neighbour", &hardware);
  root.addChild(ctrl).addChild(drive);
  ctrl.addChild(neighbour);
  ctrl.addChild(array);
  drive.addAssociate(port).addAssociate(neighbour);
  EXPECT_TRUE(drive.isOk());
  EXPECT_TRUE(drive.areParentsOk());
  EXPECT_TRUE(drive.areAssociatesOk());
  EXPECT_TRUE(drive.areAcquaintancesOk());  // it only shares a port with the failed neighbour

  drive.addAssociate(array).addChild(lun);
  EXPECT_TRUE(drive.areAssociatesOk());
  EXPECT_EQ(drive.areAcquaintancesOk().status, "degraded");

  hardware.devices["ctrl"].attributes = {{hardware.AttrType, hardware.CtrlAttrNameType},
                                         {hardware.CtrlAttrStatus, "bad"},
                                         {hardware.CtrlAttrState, "cache"}};
  EXPECT_EQ(drive.areParentsOk().status, "bad\nState:              cache\nCache Status:       \nCache State:");
  EXPECT_FALSE(drive.areParentsOk());
  EXPECT_FALSE(root.isOk());
  EXPECT_EQ(DeviceBase("riddle", &hardware).isOk().status, "UNKNOWN DEVICE");
  EXPECT_TRUE(DeviceBase("riddle", &hardware).isOk());
}

TEST(DeviceFinder, FindsDevicesByAllOrAnyOfTheirValues) {
  Hardware hardware;
  const auto name = [&](Symbol symbol) { return hardware.*symbol; };
  const std::string interface = name(&S::PhysicalDriveAttrInterface);
  hardware.add("a", "drive", {{interface, "SAS"}});
  hardware.add("b", "drive", {{interface, "SATA"}});
  hardware.add("c", "other");
  DeviceBase a("a", &hardware), b("b", &hardware), c("c", &hardware);
  a.addChild(b).addChild(c);

  DeviceBase::AndDeviceFinder both;
  EXPECT_THROW(a.find(both), DeviceBase::DeviceFinder::EmptyMatcherListException);
  both.add(interface, "sas", false);
  both.add(hardware.AttrType, "drive", true);
  EXPECT_THROW(both.add(hardware.AttrType, "other", true), DeviceBase::DeviceFinder::DuplicateMatcherException);
  EXPECT_EQ(a.find(both), DeviceBase::Devices{&a});

  DeviceBase::OrDeviceFinder either;
  either.add(interface, "SATA", true);
  either.add(interface, "sas", true);
  either.add(interface, "", true);
  EXPECT_EQ(a.find(either), (DeviceBase::Devices{&b, &c}));
}

}  // namespace
