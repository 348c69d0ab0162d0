/*
 * Checks the text handle by which a device is passed around. A property table is turned into
 * lines, one for each field, and can be read back whole or field by field. Other functions derive
 * addresses, phy, bus and type from the fields, compare two handles, or describe the device's
 * place in words. Input that is empty or too short gives empty values instead of an error.
 */
#include "storage/system/device_handle.hpp"

#include <gtest/gtest.h>

#include "tests/support/device_handle.hpp"

namespace {

using namespace Core::SysMod;

TEST(DeviceHandle, KeepsItsFields) {
  PropertyTable table;
  table[DeviceField::pci_id] = "9005028F";
  table[DeviceField::node] = "/dev/qnka0";
  const std::string handle = toDeviceInfo(table);
  // The number of lines doesn't depend on how many fields are set; here it's two.
  EXPECT_EQ(std::ranges::count(handle, '\n'), 27);
  EXPECT_EQ(toPropertyTable(handle), table);
  // Text after the last field is ignored.
  EXPECT_EQ(toPropertyTable(handle + "\r\nmore\r\nand more"), table);
  EXPECT_EQ(toPropertyTable(""), PropertyTable());
  EXPECT_EQ(device_field(handle, DeviceField::node), "/dev/qnka0");
  EXPECT_EQ(device_field("short", DeviceField::node), "");
  // A line break within a value would push the fields after it onto wrong lines, so it mustn't
  // reach the handle as one.
  table[DeviceField::pci_id] = "a driver's\r\ntext";
  EXPECT_EQ(device_field(toDeviceInfo(table), DeviceField::node), "/dev/qnka0");
}

TEST(DeviceHandle, TellsTheAddressesOfADevice) {
  const struct {
    std::string address, sas_address;
    int phy, bus;
  } cases[] = {
      {"CSMI:3:500605B001234567", "500605B001234567", 3, 0},
      {"CSMI:500605B001234567", "", 0, 0},
      {"CISS:0000074100000000", "0000074100000000", 0, 1},
      {"BMIC:3", "", 0, 0},
      {"", "", 0, 0},
  };
  // A CSMI address needs both phy and SAS address: without the phy in the second row, nothing is
  // taken from it.
  for (const auto& [address, sas_address, phy, bus] : cases) {
    const std::string handle = device_handle(Protocol::CSMI, "", address);
    EXPECT_EQ(getSasAddress(handle), sas_address) << address;
    EXPECT_EQ(getPhyIdentifier(handle), phy) << address;
    EXPECT_EQ(getDeviceBusIndex(handle), bus) << address;
  }
  // The last argument is the address of the parent, which has a phy of its own, 4, beside the
  // device's 3.
  const std::string attached = device_handle(Protocol::CSMI, "", cases[0].address, "SEP", "CSMI:4:500605B00000000A");
  EXPECT_EQ(getSasAddressBytes(attached), (SasAddress{0x50, 0x06, 0x05, 0xB0, 0x01, 0x23, 0x45, 0x67}));
  EXPECT_EQ(getParentSasAddress(attached), "500605B00000000A");
  EXPECT_EQ(getParentPhyIdentifier(attached), 4);
  EXPECT_EQ(getDeviceType(attached), 6);
  // The address that gave bus 1 above gives 7 for a logical device, so the type counts as well.
  EXPECT_EQ(getDeviceBusIndex(device_handle(Protocol::CISS, "", cases[2].address, "LOCAL_LOGICAL_DEVICE")), 7);
  // 258 is 0x0102, stored low byte first as 2, 1; the fourth byte is 0x40.
  EXPECT_EQ(lun_address("BMIC:258"), (LunAddress{2, 1, 0, 0x40}));
}

TEST(DeviceHandle, NamesOneDeviceByKeyAndAddress) {
  const std::string one = device_handle(Protocol::CISS, "a", "CISS:1", "SEP");
  // The type may differ; key and address decide.
  EXPECT_TRUE(isSameDevice(one, device_handle(Protocol::CISS, "a", "CISS:1", "EXPANDER")));
  EXPECT_FALSE(isSameDevice(one, device_handle(Protocol::CISS, "a", "CISS:2", "SEP")));
  EXPECT_FALSE(isSameDevice(one, device_handle(Protocol::CISS, "b", "CISS:1", "SEP")));
}

TEST(DeviceHandle, TellsAPersonWhereToLook) {
  PropertyTable table;
  table[DeviceField::unique_key] = "npqi1";
  table[DeviceField::device_type] = "ARRAY_CONTROLLER";
  EXPECT_EQ(place_in_words(toDeviceInfo(table)), "the controller npqi1");
  // The digits are split into domain 0001, bus 0b, device 0a and function 02, which is written as
  // 2.
  table[DeviceField::pci_location] = "00010B0A02";
  table[DeviceField::device_type] = "PHYSICAL_DRIVE";
  table[DeviceField::address] = "CISS:0000000000000101";
  EXPECT_EQ(place_in_words(toDeviceInfo(table)),
            "the device at CISS:0000000000000101 behind the controller npqi1 at PCI address 0001:0b:0a.2");

  PropertyTable adapter;
  adapter[DeviceField::device_type] = "CSMI_HBA";
  adapter[DeviceField::node] = "/dev/mpt2ctl:0";
  // Without a unique key the adapter is named by its node.
  EXPECT_EQ(place_in_words(toDeviceInfo(adapter)), "the adapter /dev/mpt2ctl:0");
  adapter[DeviceField::device_type] = "PHYSICAL_DRIVE";
  adapter[DeviceField::protocol] = "3";
  // The words give just the SAS address and leave out the phy, 1.
  adapter[DeviceField::address] = "CSMI:1:5000510000000001";
  EXPECT_EQ(place_in_words(toDeviceInfo(adapter)),
            "the device with SAS address 5000510000000001 behind the adapter /dev/mpt2ctl:0");
}

}  // namespace
