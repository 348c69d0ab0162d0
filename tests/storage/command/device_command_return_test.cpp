#include "storage/command/device_command_return.hpp"

#include <gtest/gtest.h>

#include "storage/command/controller_command.hpp"
#include "storage/command/firmware_commands.hpp"
#include "tests/support/scripted_device.hpp"

namespace {

using DeviceCommandReturn::executeCommand;
using Details = std::map<std::string, std::string>;

Details details_of(const Core::OperationReturn& result) {
  Details details;
  for (const auto& [name, value] : result.attributes()) details[name] = value.toString();
  return details;
}

TEST(DeviceCommandReturn, RecordsTheFirstFailureAndSendsNothingAfterIt) {
  ScriptedDevice controller;
  controller.answers = {{}, {.scsiStatus = 2, .sense = {5, 0x24, 0, {}}, .commandStatus = 1}};
  SenseControllerCommand<IdentifyControllerTrait> identify;
  Core::OperationReturn result;
  EXPECT_TRUE(executeCommand(identify, controller, result));
  EXPECT_EQ(details_of(result), (Details{{"ATTR_NAME_STATUS", "ATTR_VALUE_STATUS_SUCCESS"}}));
  EXPECT_FALSE(executeCommand(identify, controller, result));
  EXPECT_FALSE(executeCommand(identify, controller, result)) << "what was not sent has no reply";
  EXPECT_EQ(controller.sent.size(), 2);
  EXPECT_EQ(details_of(result), (Details{{"ATTR_NAME_STATUS", "ATTR_VALUE_STATUS_FAILURE"},
                                         {"ATTR_NAME_SCSI_COMMAND_STATUS", "1"},
                                         {"ATTR_NAME_SCSI_STATUS", "2"},
                                         {"ATTR_NAME_SCSI_SENSE_KEY", "5"},
                                         {"ATTR_NAME_SCSI_ASC", "36"},
                                         {"ATTR_NAME_SCSI_ASCQ", "0"}}));
}

TEST(DeviceCommandReturn, TellsACommandThatWasNotSentFromOneThatTheDriveRefused) {
  ScriptedDevice device;
  device.answers = {{.lowLevelStatus = -5, .sent = false}, {.commandStatus = 0x111}};
  Core::OperationReturn unsent, refused;
  EXPECT_FALSE(executeCommand(FlashPhysicalDriveFirmware(15), device, unsent));
  EXPECT_EQ(details_of(unsent), (Details{{"ATTR_NAME_STATUS", "ATTR_VALUE_STATUS_COMMUNICATION_ERROR"},
                                         {"ATTR_NAME_LOW_LEVEL_STATUS", "-5"}}));
  EXPECT_FALSE(executeCommand(NVMEFirmwareCommit(NVMEFirmwareCommit::replace, 0, 60), device, refused));
  EXPECT_EQ(details_of(refused), (Details{{"ATTR_NAME_STATUS", "ATTR_VALUE_STATUS_FAILURE"},
                                          {"ATTR_NAME_SCSI_COMMAND_STATUS", "273"},
                                          {"ATTR_NAME_NVME_COMMAND_STATUS", "273"}}));
}

}  // namespace
