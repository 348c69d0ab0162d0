// What a controller refuses to have done to it while it isn't fit for it, and what reaches it otherwise.
#include <gtest/gtest.h>

#include "simulator/kestro_array.hpp"
#include "storage/core/operation_registry.hpp"
#include "storage/schema/array_controller.hpp"
#include "storage/schema/host_bus_adapter.hpp"
#include "storage/schema/mod_root.hpp"
#include "storage/schema/non_kestroarray_physical_drive.hpp"
#include "tests/storage/flash/flashable.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/roads.hpp"

namespace {

constexpr std::string_view flashing = names::OPERATION_WRITE_FLASH_ARRAY_CONTROLLER_FIRMWARE,
                           pausing = names::OPERATION_WRITE_SET_BACKGROUND_ACTIVITY_STATE;

class ControllerOperations : public testing::Test {
 protected:
  ControllerOperations() {
    root->receive(controller);
    controller->Publish(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK);
  }

  /// The bytes 2 to 6 of the command blocks that were sent: the index and the opcode.
  std::vector<std::string> sent() const {
    std::vector<std::string> commands;
    for (const auto& passage : machine->traffic.log()) {
      char text[16];
      const auto& block = passage.block;
      std::snprintf(text, sizeof text, "%02X%02X%02X%02X %02X", block[2], block[3], block[4], block[5], block.at(6));
      commands.push_back(text);
    }
    return commands;
  }

  const Machine machine{"controller"};
  const std::shared_ptr<Schema::ModRoot> root = std::make_shared<Schema::ModRoot>();
  const std::shared_ptr<Schema::ArrayController> controller = std::make_shared<Schema::ArrayController>(
      roads_to_controllers()[0].to(controller_address, "ARRAY_CONTROLLER"), std::uint16_t{32}, std::uint16_t{128}, "1");
};

TEST_F(ControllerOperations, AreRefusedForAReason) {
  constexpr std::string_view is_set = "";
  const struct {
    std::string_view attribute, value, flash, pause;
  } cases[] = {
      {names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK, "", ""},
      {names::ATTR_NAME_OFA_STATUS, names::ATTR_VALUE_OFA_STATUS_INITIATE_PENDING, "",
       names::ATTR_VALUE_UNAVAILABLE_REASON_OFA_ACTIVE},
      {names::ATTR_NAME_CONTROLLER_MANAGED_SED_WAITING_ON_CONTROLLER_PASSWORD, is_set, "",
       names::ATTR_VALUE_UNAVAILABLE_REASON_MANAGED_SED_WAITING_ON_CONTROLLER_PASSWORD},
      {names::ATTR_NAME_ENCRYPTION_CONTROLLER_LOCKED, is_set, "",
       names::ATTR_VALUE_UNAVAILABLE_REASON_ENCRYPTION_CONTROLLER_LOCKED},
      {names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_NOT_OK, "",
       names::ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK},
      {names::ATTR_NAME_ENCRYPTION_FW_LOCKED, is_set, names::ATTR_VALUE_UNAVAILABLE_REASON_ENCRYPTION_FW_LOCKED,
       names::ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK},
  };
  const auto reason = [&](std::string_view operation) {
    const auto refusal = Core::operation(operation).filter.refusal(*controller);
    return refusal ? refusal->getValueFor(names::ATTR_NAME_UNAVAILABLE_REASON) : "";
  };
  for (const auto& [attribute, value, flash, pause] : cases) {  // each adds to those before it
    if (value == is_set)
      controller->PublishFlag(attribute, true);
    else
      controller->Publish(attribute, value);
    EXPECT_EQ(reason(flashing), flash) << attribute;
    EXPECT_EQ(reason(pausing), pause) << attribute;
  }
}

TEST_F(ControllerOperations, DoNotDisturbAnActivation) {
  const simulator::Bytes image = simulator::firmware_image("controller", "5.10", 1000);
  for (const std::string_view state :
       {names::ATTR_VALUE_OFA_STATUS_INITIATE_PENDING, names::ATTR_VALUE_OFA_STATUS_FLUSHING,
        names::ATTR_VALUE_OFA_STATUS_INITIATE_DELAYING}) {
    controller->Publish(names::ATTR_NAME_OFA_STATUS, state);
    Core::DeviceOperation flash(flashing);
    flash.SetArgument(names::ATTR_NAME_BUFFER_ADDRESS, host::ConstBytes(image));
    EXPECT_EQ(controller->perform(flash).getValueFor(names::ATTR_NAME_OPERATION_FAILURE_REASON),
              names::ATTR_VALUE_OPERATION_FAILURE_REASON_OFA_RUNNING)
        << state;
  }
  EXPECT_TRUE(machine->traffic.log().empty());
}

TEST_F(ControllerOperations, NumberTheSegmentsOfAnImage) {
  using Texts = std::vector<std::string>;
  constexpr std::size_t segment = 16384;
  const auto flash = [&](Core::AttributeValue image, std::string_view option = "") {
    Core::DeviceOperation operation(flashing);
    operation.SetArgument(names::ATTR_NAME_BUFFER_ADDRESS, image);
    if (!option.empty()) operation.SetArgument(names::ATTR_NAME_TOFU, option);
    return controller->perform(operation).getValueFor(names::ATTR_NAME_STATUS);
  };
  EXPECT_EQ(flash(host::ConstBytes()), names::ATTR_VALUE_STATUS_ARGUMENT_INVALID) << "nothing would be flashed";
  EXPECT_EQ(flash("a text"), names::ATTR_VALUE_STATUS_ARGUMENT_INVALID);
  const simulator::Bytes image = simulator::firmware_image("controller", "5.10", 299 * segment + 1);
  EXPECT_EQ(flash(host::ConstBytes(image.data(), 0xFFFF * segment + 1)), names::ATTR_VALUE_STATUS_ARGUMENT_INVALID);
  EXPECT_EQ(sent(), Texts());

  EXPECT_EQ(flash(host::ConstBytes(image), names::ATTR_VALUE_TOFU_ENABLE), names::ATTR_VALUE_STATUS_SUCCESS);
  const Texts commands = sent();
  ASSERT_EQ(commands.size(), 304);
  EXPECT_EQ(commands[0], "00000000 98");
  EXPECT_EQ(commands[1], "00000000 D3");
  EXPECT_EQ(commands[2], "01002C01 D2");
  EXPECT_EQ(commands[258], "01012C01 D2");
  EXPECT_EQ(commands[301], "01012C2C D2");
  EXPECT_EQ(commands[302], "00000002 F7");
  EXPECT_EQ(machine->traffic.log()[302].timeout, 240);
  EXPECT_EQ(commands[303], "00000000 99");
}

TEST_F(ControllerOperations, PauseAndResumeWorkInTheBackground) {
  const auto run = [&](std::string_view state, std::string_view hotplug) {
    Core::DeviceOperation operation(pausing);
    if (!state.empty()) operation.SetArgument(names::ATTR_NAME_BACKGROUND_ACTIVITY_STATE, state);
    if (!hotplug.empty()) operation.SetArgument(names::ATTR_NAME_DISABLE_HOTPLUG_EVENTS, hotplug);
    return controller->perform(operation).getValueFor(names::ATTR_NAME_STATUS);
  };
  const auto pause = names::ATTR_VALUE_BACKGROUND_ACTIVITY_STATE_DISABLE,
             resume = names::ATTR_VALUE_BACKGROUND_ACTIVITY_STATE_ENABLE, success = names::ATTR_VALUE_STATUS_SUCCESS;
  EXPECT_EQ(run("", ""), names::ATTR_VALUE_STATUS_ARGUMENT_MISSING);
  EXPECT_EQ(run(pause, ""), success);
  EXPECT_EQ(run(pause, names::ATTR_VALUE_DISABLE_HOTPLUG_EVENTS_FALSE), success);
  machine->traffic.disturb(simulator::Fault::failed, simulator::bmic(0x99));
  EXPECT_EQ(run(resume, names::ATTR_VALUE_DISABLE_HOTPLUG_EVENTS_TRUE), success) << "although it was refused";
  EXPECT_EQ(sent(), (std::vector<std::string>{"00000001 98", "00000000 98", "00000001 99"}));
}

TEST(BackgroundActivity, PausesOnOneDeviceBehindAnAdapter) {
  const Flashable found("host-bus-adapter\nexpander\nenclosure-processor\nsas-drive");
  const auto state = names::ATTR_NAME_BACKGROUND_ACTIVITY_STATE,
             resume = names::ATTR_VALUE_BACKGROUND_ACTIVITY_STATE_ENABLE,
             not_applicable = names::ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE;
  const std::vector<std::string> commands = {"host-bus-adapter CC 77 00 31", "host-bus-adapter CC 77 00 32"};
  Core::Device &processor = found.the<Schema::SEP>(), &drive = found.the<Schema::NonKestroArrayPhysicalDrive>();
  for (Core::Device* const device : {&processor, &drive}) {
    EXPECT_EQ(refusal(*device, pausing), "");
    EXPECT_EQ(Core::DeviceOperation(pausing).getCapability(*device).children().size(), 1);
    const std::size_t before = found.sent().size();
    EXPECT_FALSE(found.perform(*device, pausing));
    EXPECT_TRUE(found.perform(*device, pausing, {{state, names::ATTR_VALUE_BACKGROUND_ACTIVITY_STATE_DISABLE}}));
    EXPECT_TRUE(found.perform(*device, pausing, {{state, resume}}));
    const auto sent = found.sent();
    EXPECT_EQ(std::vector(sent.begin() + static_cast<std::ptrdiff_t>(before), sent.end()), commands);
  }
  found.the<Schema::HostBusAdapter>().Publish(names::ATTR_NAME_ADAPTER_TYPE,
                                              names::ATTR_VALUE_ADAPTER_TYPE_GENERIC_HBA);
  EXPECT_EQ(refusal(drive, pausing), not_applicable);
  const Flashable behind_controller;
  EXPECT_EQ(refusal(behind_controller.the<Schema::SEP>(), pausing), not_applicable);
}

}  // namespace
