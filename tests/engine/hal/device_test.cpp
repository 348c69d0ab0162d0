/*
 * Checks what DeviceBase tells about a device: its names, its inventory text, its own health and
 * that of its relatives, and which devices a finder picks. A test fills a Hardware object with
 * attributes under an id, and a DeviceBase with that id and a pointer to the object reads them.
 * Attributes changed later show in the next answer, so a test can edit them between checks.
 * Relations come from addChild and addAssociate on the nodes.
 */
#include <gtest/gtest.h>

#include "engine/hal/device_finder.hpp"
#include "tests/support/hardware.hpp"

using namespace hal;

namespace {

// Missing parts of a drive's place leave their colons, and bytes that can't be printed appear as
// signed numbers, so 0xE9 is shown as 233 - 256 = -23. A controller's eight hex digits swap
// halves, 0A1B2C3D to 2C3D0A1B, while seven digits stay as they are.
TEST(Device, TellsItsNamesAsPeopleAndImageFilesHaveThem) {
  const struct {
    std::string_view type;
    std::vector<std::pair<std::string_view, const char*>> attributes;
    // A pointer to a member function lets one table check title, model and flashModel.
    std::string (DeviceBase::*text)() const;
    const char* expected;
  } cases[] = {
      {names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE, {{names::ATTR_NAME_SERIAL_NUMBER, "S1"}}, &DeviceBase::title, "Drive S1"},
      {names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE,
       {{names::ATTR_NAME_BAY, "3\x1B\xE9"}},
       &DeviceBase::title,
       "Drive ::3<27><-23>"},
      {names::ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE,
       {{names::ATTR_NAME_WWID, "5000C5"}},
       &DeviceBase::title,
       "Drive 5000C5"},
      {names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE,
       {{names::ATTR_NAME_DRIVE_MODEL, "ACME  X1 B "}},
       &DeviceBase::model,
       "X1 B"},
      {names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE, {{names::ATTR_NAME_DRIVE_MODEL, "X1"}}, &DeviceBase::flashModel, "X1"},
      {names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER,
       {{names::ATTR_NAME_SUBSYSTEM_ID_HEX, " 0A1B2C3D "}},
       &DeviceBase::flashModel,
       "2C3D0A1B"},
      {names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER,
       {{names::ATTR_NAME_SUBSYSTEM_ID_HEX, "0A1B2C3"}},
       &DeviceBase::flashModel,
       "0A1B2C3"},
      {names::ATTR_VALUE_TYPE_HBA, {{names::ATTR_NAME_DEVICE_ID_HEX, "00E6"}}, &DeviceBase::flashModel, "00E6"},
  };
  for (const auto& each : cases) {
    Hardware hardware;
    Hardware::Attributes attributes;
    for (const auto& [symbol, value] : each.attributes) attributes[symbol] = value;
    hardware.add("device", each.type, attributes);
    EXPECT_EQ((DeviceBase("device", &hardware).*each.text)(), each.expected);
  }
}

TEST(Device, ShowsWhatADriveLacksInItsInventory) {
  Hardware hardware;
  hardware.add("drive", names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE,
               {{names::PhysicalDriveAttrVendor, names::PhysicalDriveAttrVendorValueQN},
                {names::PhysicalDriveAttrSuppWrBufModes, "27"}});
  // The mode mask is given in decimal and shown in hex, 27 = 0x1b. Attributes that the entry
  // lacks, and the controller of a drive without a parent, get a filler text.
  const std::string text = DeviceBase("drive", &hardware).toStr();
  for (const char* line : {"Pending Firmware: N/A\n", "Vendor:           QNV\n", "FFWDL/TFWDL:      0/0\n",
                           "SuppWrBufModes:   0x1b\n", "Controller:       UNKNOWN\n", "Ctrl Immediate:   UNKNOWN\n"})
    EXPECT_NE(text.find(line), text.npos) << line << text;
}

TEST(Device, TellsWhetherItAndItsRelativesAreWell) {
  Hardware hardware;
  const auto add = [&](const char* id, std::string_view type, std::string_view attribute, std::string_view status) {
    hardware.add(id, type, {{attribute, status}});
  };
  // A status of one blank counts as healthy, and so does a predictive failure, which is why the
  // drive and its parent pass the first checks.
  add("ctrl", names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER, names::ATTR_NAME_STATUS, " ");
  add("array", names::ATTR_VALUE_TYPE_ARRAY, names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK);
  add("lun", names::ATTR_VALUE_TYPE_LOGICAL_DRIVE, names::ATTR_NAME_STATUS, "degraded");
  add("port", names::ATTR_VALUE_TYPE_PORT, names::ATTR_NAME_PORT_MODE, "x");
  add("drive", names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE, names::ATTR_NAME_STATUS,
      names::ATTR_VALUE_STATUS_PREDICTIVE_FAILURE);
  add("neighbour", names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE, names::ATTR_NAME_STATUS, "failed");
  add("riddle", "?", "", "");
  DeviceBase root("", nullptr), ctrl("ctrl", &hardware), array("array", &hardware), lun("lun", &hardware),
      port("port", &hardware), drive("drive", &hardware), neighbour("neighbour", &hardware);
  // addChild and addAssociate return the device they were given, so each call in a chain goes one
  // step further: drive hangs below ctrl, and neighbour becomes an associate of port, not of
  // drive.
  root.addChild(ctrl).addChild(drive);
  ctrl.addChild(neighbour);
  ctrl.addChild(array);
  drive.addAssociate(port).addAssociate(neighbour);
  EXPECT_TRUE(drive.isOk());
  EXPECT_TRUE(drive.areParentsOk());
  EXPECT_TRUE(drive.areAssociatesOk());
  EXPECT_TRUE(drive.areAcquaintancesOk());  // it only shares a port with the failed neighbour

  hardware.devices["drive"].attributes[names::ATTR_NAME_DRIVE_TYPE] = names::ATTR_VALUE_DRIVE_TYPE_DATA;
  EXPECT_FALSE(drive.areAssociatesOk());  // nobody knows how its array is
  // The array itself is healthy, so the associates pass, but the degraded lun below it is reached
  // as an acquaintance.
  drive.addAssociate(array).addChild(lun);
  EXPECT_TRUE(drive.areAssociatesOk());
  EXPECT_EQ(drive.areAcquaintancesOk().status, "degraded");

  // This replaces the whole map, so the type has to be set again.
  hardware.devices["ctrl"].attributes = {{names::ATTR_NAME_TYPE, names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER},
                                         {names::ATTR_NAME_STATUS, "bad"},
                                         {names::ATTR_NAME_CONTROLLER_STATE, "cache"}};
  EXPECT_EQ(drive.areParentsOk().status, "bad\nState:              cache\nCache Status:       \nCache State:");
  EXPECT_FALSE(drive.areParentsOk());
  EXPECT_FALSE(root.isOk());
  // A device of unknown type counts as healthy, and the status text is what gives it away.
  EXPECT_EQ(DeviceBase("riddle", &hardware).isOk().status, "UNKNOWN DEVICE");
  EXPECT_TRUE(DeviceBase("riddle", &hardware).isOk());
}

TEST(DeviceFinder, FindsDevicesByAllOrAnyOfTheirValues) {
  Hardware hardware;
  const std::string_view interface = names::ATTR_NAME_INTERFACE;
  hardware.add("a", "drive", {{interface, "SAS"}});
  hardware.add("b", "drive", {{interface, "SATA"}});
  hardware.add("c", "other");
  DeviceBase a("a", &hardware), b("b", &hardware), c("c", &hardware);
  a.addChild(b).addChild(c);

  DeviceBase::AndDeviceFinder both;
  EXPECT_THROW(a.find(both), DeviceBase::DeviceFinder::EmptyMatcherListException);
  // The last argument asks for the same case: without it \"sas\" finds SAS, while the finder below
  // sets it and so leaves out a.
  both.add(interface, "sas", false);
  both.add(names::ATTR_NAME_TYPE, "drive", true);
  // The finder that wants all values refuses a second matcher for one attribute; the one that
  // wants any of them takes several.
  EXPECT_THROW(both.add(names::ATTR_NAME_TYPE, "other", true), DeviceBase::DeviceFinder::DuplicateMatcherException);
  EXPECT_EQ(a.find(both), DeviceBase::Devices{&a});

  DeviceBase::OrDeviceFinder either;
  either.add(interface, "SATA", true);
  either.add(interface, "sas", true);
  either.add(interface, "", true);
  EXPECT_EQ(a.find(either), (DeviceBase::Devices{&b, &c}));
}

}  // namespace
