#include "storage/command/concrete_devices.hpp"

#include <gtest/gtest.h>

#include "base/text.hpp"
#include "simulator/scsi_device.hpp"
#include "storage/command/ata_commands.hpp"
#include "storage/command/controller_command.hpp"
#include "storage/command/firmware_commands.hpp"
#include "storage/command/scsi_commands.hpp"
#include "tests/support/device_handle.hpp"
#include "tests/support/machine.hpp"

namespace {

using simulator::Bytes;
using simulator::Fault;

std::string behind_controller(const std::string& address, const std::string& type = "PHYSICAL_DRIVE") {
  return device_handle(Core::SysMod::Protocol::ESXnQNKA, "0", address, type, "CISS:0000000000000000");
}

const std::string controller_handle = behind_controller("CISS:0000000000000000", "ARRAY_CONTROLLER");
const std::string first_drive = behind_controller("CISS:0000000000000001");

TEST(ConcreteDevices, IdentifyThemselves) {
  const Machine machine{"controller", "sata-drive model=XY100 serial=77"};
  ConcreteBMICDevice controller(controller_handle, 64, 256);
  SenseControllerCommand<IdentifyControllerTrait> identify;
  ASSERT_TRUE(identify(controller));
  EXPECT_EQ(trimmed(field_text(identify.result()->sProductID)), "Kestro Array 8i");

  machine->traffic.disturb(Fault::refused, simulator::any_command());
  EXPECT_FALSE(identify(controller));
  EXPECT_EQ(field_text(identify.result()->sProductID), "") << "a failed command has no reply";

  ConcreteSCSIDevice drive(first_drive);
  SCSIIdentify inquiry;
  ASSERT_TRUE(inquiry(drive));
  EXPECT_EQ(trimmed(field_text(inquiry.result()->product)), "XY100");
  VPDPage80 serial;
  ASSERT_TRUE(serial(drive));
  EXPECT_EQ(serial.serialNumber(), "77");

  ConcreteATADevice sata(first_drive);
  ATAIdentify ata;
  ASSERT_TRUE(ata(sata));
  EXPECT_EQ(trimmed(field_text(ata.result()->model)), "XY100");
}

TEST(ConcreteDevices, TakeFirmware) {
  const Machine machine{"controller", "sas-drive", "sata-drive"};
  const auto running = [&](const char* device) {
    return machine->device<simulator::ScsiDevice>(device).firmware().running();
  };
  ConcreteSCSIDevice sas(first_drive), sata(behind_controller("CISS:0000000000000101"));

  const Bytes sas_image = simulator::firmware_image("sas-drive", "SA02", 70000);
  machine->traffic.disturb(Fault::timed_out, simulator::scsi(0x3B));
  EXPECT_FALSE(FlashPhysicalDriveFirmware(14, sas_image, 32768)(sas));
  EXPECT_FALSE(FlashPhysicalDriveFirmware(15)(sas)) << "there is nothing to activate";
  EXPECT_TRUE(FlashPhysicalDriveFirmware(14, sas_image, 32768)(sas));
  EXPECT_EQ(running("sas-drive"), "SA01");
  EXPECT_TRUE(FlashPhysicalDriveFirmware(15)(sas));
  EXPECT_EQ(running("sas-drive"), "SA02");

  const Bytes sata_image = simulator::firmware_image("sata-drive", "SB02", 70144);
  EXPECT_TRUE(FlashATAPhysicalDriveFirmware(3, sata_image, 32768)(sata));
  EXPECT_EQ(running("sata-drive"), "SB02");
}

TEST(ConcreteDevices, AreResetByTheLegacyDriverOnly) {
  const Machine machine{"controller driver=legacy", "controller"};
  ConcreteSCSIDevice legacy(device_handle(Core::SysMod::Protocol::CISS, "/dev/qnka0", "CISS:0000000000000000")),
      native(controller_handle);
  EXPECT_TRUE(legacy.sendControllerResetCommand(1));
  EXPECT_FALSE(native.sendControllerResetCommand(1));
  ASSERT_EQ(machine->traffic.log().size(), 1);
  EXPECT_EQ(machine->traffic.log().front().device, "controller");
}

}  // namespace
