// A controller from its discovery to its new firmware, on the simulated host.
#include "storage/schema/array_controller.hpp"

#include <gtest/gtest.h>

#include "base/text.hpp"
#include "simulator/kestro_array.hpp"
#include "storage/catalogue.hpp"
#include "storage/core/relatives.hpp"
#include "storage/operations/operation.hpp"
#include "storage/schema/mod_root.hpp"
#include "storage/schema/physical_drive.hpp"
#include "tests/support/machine.hpp"

namespace {

using Core::Device;
using simulator::Fault;

std::shared_ptr<Schema::ModRoot> discovered() {
  Interface::StorageMod::InitializeModule();
  auto root = std::make_shared<Schema::ModRoot>();
  root->Reenumerate();
  return root;
}

std::vector<std::uint8_t> opcodes(const Machine& machine) {
  std::vector<std::uint8_t> found;
  for (const auto& passage : machine->traffic.log()) found.push_back(passage.block.at(6));
  return found;
}

TEST(ArrayController, IsDiscoveredAndRead) {
  const Machine machine{"controller firmware=5.00", "sas-drive"};
  const auto root = discovered();
  ASSERT_EQ(root->children().size(), 1);
  const Device& controller = *root->children().front();
  const std::pair<std::string_view, std::string_view> expected[] = {
      {names::ATTR_NAME_TYPE, names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER},
      {names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK},
      {names::ATTR_NAME_FIRMWARE_VERSION, "5.00"},
      {names::ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY, names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_ZANTRO},
      {names::ATTR_NAME_DRIVER_NAME, "nqnka"},
      {names::ATTR_NAME_PCI_BUS, "11"},
      {names::ATTR_NAME_SLOT, "1"},
      {names::ATTR_NAME_DEVICE_ID_HEX, "9005028F"},
      {names::ATTR_NAME_HARDWARE_REVISION, names::ATTR_VALUE_HARDWARE_REVISION_UNKNOWN},
      {names::ATTR_NAME_REQUERY_COMMAND_SUPPORTED, names::ATTR_VALUE_REQUERY_COMMAND_SUPPORTED_FALSE},
      {names::ATTR_NAME_CONTROLLER_DISABLED_CONFIG_STATUS, names::ATTR_VALUE_CONTROLLER_DISABLED_CONFIG_STATUS_OK},
  };
  for (const auto& [name, value] : expected) EXPECT_EQ(controller.getValueFor(name), value) << name;
}

TEST(ArrayController, ThatDoesNotAnswerIsAFailedOne) {
  const Machine machine{"controller firmware=5.00"};
  machine->traffic.disturb(Fault::refused, simulator::bmic(0x11), 2);
  const auto root = discovered();
  ASSERT_EQ(root->children().size(), 1);
  EXPECT_EQ(root->children().front()->type(), names::ATTR_VALUE_TYPE_FAILED_ARRAY_CONTROLLER);
  EXPECT_EQ(root->children().front()->getValueFor(names::ATTR_NAME_STATUS),
            names::ATTR_VALUE_STATUS_COMMUNICATION_FAILED);

  root->Reenumerate();  // it answers again
  ASSERT_EQ(root->children().size(), 1);
  EXPECT_EQ(root->children().front()->type(), names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER);
}

TEST(ArrayController, TakesNewFirmware) {
  const Machine machine{"controller firmware=5.00"};
  const auto root = discovered();
  const auto controller = root->children().front();
  const auto flash = controller->getOperation(names::OPERATION_WRITE_FLASH_ARRAY_CONTROLLER_FIRMWARE);
  ASSERT_TRUE(flash);
  const simulator::Bytes image = simulator::firmware_image("controller", "5.10", 40000);
  const auto run = [&] {
    flash->SetArgument(names::ATTR_NAME_BUFFER_ADDRESS, host::ConstBytes(image));
    return controller->perform(*flash);
  };

  machine->traffic.disturb(Fault::failed, simulator::bmic(0xD2));
  const Core::OperationReturn failure = run();
  EXPECT_EQ(failure.getValueFor(names::ATTR_NAME_STATUS), names::ATTR_VALUE_STATUS_FAILURE);
  EXPECT_EQ(failure.getValueFor(names::ATTR_NAME_SCSI_SENSE_KEY), "4");
  EXPECT_EQ(opcodes(machine).back(), 0x99);

  for (const auto& [file, error] : {std::pair{"/no/such/file", ENOENT}, {"/", EISDIR}, {"/dev/null", ENOTSUP}}) {
    flash->SetArgument(names::ATTR_NAME_FIRMWARE_FILE_NAME, file);
    EXPECT_EQ(controller->perform(*flash).getValueFor(names::ATTR_NAME_OPERATION_FAILURE_REASON_ERRNO),
              std::to_string(error));
  }
  EXPECT_FALSE(controller->perform(*flash)) << "without an image";

  EXPECT_TRUE(run());
  for (const auto& passage : machine->traffic.log())
    if (passage.block.at(6) == 0xF7) {
      EXPECT_EQ(passage.timeout, 240);
    }
  root->Reenumerate();
  EXPECT_EQ(controller->getValueFor(names::ATTR_NAME_FIRMWARE_VERSION_PENDING), "5.10");
  machine->reboot();
  root->Reenumerate();
  EXPECT_EQ(controller->getValueFor(names::ATTR_NAME_FIRMWARE_VERSION), "5.10");
}

TEST(PhysicalDrive, IsAskedThroughItsController) {
  using Status = payload::PHYSICAL_DRIVE_STATUS;
  constexpr Core::Rule<Status> rules[] = {{names::ATTR_NAME_DRIVE_MODEL, Core::as_text<&Status::sDriveModel>}};
  using Operations::ask;
  const Machine machine{"controller", "sas-drive", "sata-drive model=\"XY 100\""};
  const auto root = discovered();
  const auto controller = root->children().front();
  const auto orphan = std::make_shared<Schema::PhysicalDrive>("", std::uint16_t{1}, Schema::PhysicalDrive::spare);
  const Core::OperationReturn unanswered = ask<IdentifyPhysicalDriveTrait>(*orphan, rules);
  EXPECT_EQ(unanswered.getValueFor(names::ATTR_NAME_STATUS), names::ATTR_VALUE_STATUS_FAILURE);

  const auto drive = root->find(controller->toString() + ",PD:1");
  ASSERT_TRUE(drive);
  auto& physical = dynamic_cast<Schema::PhysicalDrive&>(*drive);
  EXPECT_EQ(&controller->receive(orphan), drive.get());
  EXPECT_EQ(drive->getValueFor(names::ATTR_NAME_DRIVE_TYPE), names::ATTR_VALUE_DRIVE_TYPE_SPARE);
  EXPECT_TRUE(ask<IdentifyPhysicalDriveTrait>(physical, rules));
  EXPECT_EQ(trimmed(drive->getValueFor(names::ATTR_NAME_DRIVE_MODEL)), "ATA     XY 100");

  Core::OperationReturn result;
  ask<IdentifyPhysicalDriveTrait>(physical, rules, result);
  EXPECT_TRUE(drive->hasAttribute(names::ATTR_NAME_DRIVE_MODEL));
  machine->traffic.disturb(Fault::failed, simulator::bmic(0x15));
  for (const char* const reason : {"it doesn't answer", "none is sent after one that failed"}) {
    ask<IdentifyPhysicalDriveTrait>(physical, rules, result);
    EXPECT_FALSE(result || drive->hasAttribute(names::ATTR_NAME_DRIVE_MODEL)) << reason;
  }
}

}  // namespace
