// Devices that are told to run the firmware that they have.
#include "storage/flash/sep_products.hpp"
#include "tests/storage/flash/flashable.hpp"

namespace {

using namespace names;
using simulator::Fault;
using Texts = std::vector<std::string>;

constexpr std::string_view toggling = OPERATION_WRITE_TOGGLE_ACTIVE_ROM_IMAGE,
                           restarting = OPERATION_WRITE_SOFT_RESET_ARRAY_CONTROLLER,
                           activating = OPERATION_WRITE_RESET_SEP;

TEST(Resets, OfAControllerSucceedWhenItTookThem) {
  const auto success = ATTR_VALUE_STATUS_SUCCESS, failure = ATTR_VALUE_STATUS_FAILURE,
             not_sent = ATTR_VALUE_STATUS_COMMUNICATION_ERROR;
  const struct {
    std::optional<Fault> fault;
    std::string_view toggled, restarted;
  } cases[] = {{std::nullopt, success, success},
               {Fault::timed_out, failure, success},  // a controller that restarts can't answer
               {Fault::failed, failure, failure},
               {Fault::refused, not_sent, not_sent}};
  for (const auto& [fault, toggled, restarted] : cases)
    for (const auto& [operation, opcode, status] :
         {std::tuple(toggling, std::uint8_t{0xFC}, toggled), {restarting, std::uint8_t{0x40}, restarted}}) {
      const Flashable found("controller");
      found.machine->traffic.answer(simulator::bmic(opcode), {});
      if (fault) found.machine->traffic.disturb(*fault, simulator::bmic(opcode));
      EXPECT_EQ(found.perform(found.controller(), operation).getValueFor(ATTR_NAME_STATUS), status) << operation;
      char command[48];
      std::snprintf(command, sizeof command, "controller 27 00 00 00 00 00 %02X 00 00 00", opcode);
      EXPECT_EQ(found.sent(), Texts{command});
    }
}

TEST(Resets, OfAProcessorRunWhatItWasSent) {
  const Flashable found("controller\nenclosure\nenclosure-processor pending=2.00\nenclosure-processor pending=3.00");
  auto& processor = found.the<Schema::SEP>();
  EXPECT_TRUE(found.perform(processor, activating));
  EXPECT_EQ(found.sent(), Texts{"enclosure-processor 3B 0F 00 00 00 00 00 00 00 00"});
  EXPECT_EQ(found.machine->device<simulator::ScsiDevice>("enclosure-processor").firmware().running(), "2.00");
  EXPECT_FALSE(found.perform(processor, activating)) << "it has nothing more to run";
}

TEST(Resets, AreOfferedOnceTheyAreSwitchedOn) {
  const Flashable found("controller\nenclosure\nenclosure-processor pending=2.00");
  const std::tuple<Core::Device&, std::string_view> cases[] = {
      {found.controller(), toggling}, {found.controller(), restarting}, {found.the<Schema::SEP>(), activating}};
  for (const auto& [device, operation] : cases) {
    EXPECT_FALSE(device.hasOperation(operation)) << operation;
    Core::Device::RegisterOperation(device.type(), operation);
  }
  found.root->Reenumerate();
  for (const auto& [device, operation] : cases) EXPECT_TRUE(device.hasOperation(operation)) << operation;
  const auto activation = found.the<Schema::SEP>().getOperation(activating);
  ASSERT_TRUE(activation);
  EXPECT_TRUE(found.the<Schema::SEP>().perform(*activation));
}

TEST(Resets, AreRefusedForAReason) {
  const Flashable found;
  Core::Device &controller = found.controller(), &processor = found.the<Schema::SEP>();
  const auto activation = ATTR_VALUE_UNAVAILABLE_REASON_OFA_ACTIVE,
             old_controller = ATTR_VALUE_UNAVAILABLE_REASON_REQUIRE_CONTROLLER_FIRMWARE_UPGRADE,
             bad_controller = ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK,
             one_image = ATTR_VALUE_UNAVAILABLE_REASON_RECOVERY_ROM_NOT_SUPPORTED;
  const auto name = ATTR_NAME_CONTROLLER_NAME, version = ATTR_NAME_FIRMWARE_VERSION;
  const struct {
    std::string_view attribute, value, toggle, restart, activate;
  } cases[] = {
      // each adds to those before it
      {ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY, ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_KORBINAL, "", "", ""},
      {version, "1.53", "", "", old_controller},
      {version, "1.54", "", "", ""},
      {name, "ATTR_VALUE_CONTROLLER_NAME_KORBINAL_103C_3249", "", "", old_controller},
      {version, "2.49", "", "", ""},
      {name, "ATTR_VALUE_CONTROLLER_NAME_BALMORVEN_103C_323E", "", "", old_controller},
      {ATTR_NAME_RECOVERY_ROM_SUPPORTED, ATTR_VALUE_RECOVERY_ROM_SUPPORTED_FALSE, one_image, "", old_controller},
      {ATTR_NAME_STATUS, ATTR_VALUE_STATUS_NOT_OK, bad_controller, "", bad_controller},
      {ATTR_NAME_OFA_STATUS, ATTR_VALUE_OFA_STATUS_INITIATE_PENDING, bad_controller, activation, activation}};
  for (const auto& [attribute, value, toggle, restart, activate] : cases) {
    controller.Publish(attribute, value);
    EXPECT_EQ(refusal(controller, toggling), toggle) << value;
    EXPECT_EQ(refusal(controller, restarting), restart) << value;
    EXPECT_EQ(refusal(processor, activating), activate) << value;
  }

  const Flashable other("controller\nenclosure\nenclosure-processor");
  Core::Device& of_product = other.the<Schema::SEP>();
  for (const Operations::FlashProductInfo& product :
       {Operations::FlashProductInfo{.flashMode = Operations::FlashProductInfo::deferred}, {.minimumFirmware = 1.2f}}) {
    Operations::flashProducts().push_back(product);
    Operations::flashProducts().back().productId = "CAGE8           ";
    EXPECT_EQ(refusal(of_product, activating), ATTR_VALUE_UNAVAILABLE_REASON_SEP_CANNOT_BE_RESET);
    Operations::flashProducts().pop_back();
  }
}

}  // namespace
