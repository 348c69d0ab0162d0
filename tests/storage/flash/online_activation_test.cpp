// New firmware that a controller takes over while it works.
#include "tests/storage/flash/flashable.hpp"

namespace {

using namespace names;
using Texts = std::vector<std::string>;

constexpr auto validate = ATTR_VALUE_CMD_OFA_VALIDATE, initiate = ATTR_VALUE_CMD_OFA_INITIATE,
               abort_it = ATTR_VALUE_CMD_OFA_ABORT, reset = ATTR_VALUE_CMD_OFA_SOFT_RESET,
               flash = ATTR_VALUE_CMD_SIMPLE_FLASH;

struct OnlineActivation : testing::Test {
  OnlineActivation() {
    for (const auto ability : {ATTR_NAME_CONTROLLER_OFA_SUPPORTED, ATTR_NAME_CONTROLLER_OFA_ENABLED,
                               ATTR_NAME_CONTROLLER_OFA_SOFT_RESET_SUPPORTED})
      controller.PublishFlag(ability, true);
  }
  Core::OperationReturn run(std::string_view command, Flashable::Arguments arguments = {}) const {
    arguments.emplace_back(ATTR_NAME_CMD, command);
    return found.perform(controller, OPERATION_WRITE_FLASH_ARRAY_CONTROLLER_FIRMWARE, arguments);
  }

  const Flashable found{"controller"};
  Schema::ArrayController& controller = found.controller();
  simulator::KestroArray& simulated = found.machine->device<simulator::KestroArray>("controller");
};

std::string objections_in(const Core::OperationReturn& result) {
  return told::value_of(result, ATTR_NAME_VALIDATE_FAILURE_REASON);
}

TEST_F(OnlineActivation, GoesStepByStep) {
  for (const auto command : {validate, initiate, abort_it, reset}) {
    const Core::OperationReturn result = run(command);
    EXPECT_TRUE(result) << command;
    EXPECT_FALSE(result.hasAttribute(ATTR_NAME_VALIDATE_FAILURE_REASON)) << command;
  }
  EXPECT_EQ(found.sent(),
            (Texts{"controller 26 00 00 00 00 01 D4 00 10 00", "controller 27 00 00 00 00 02 D4 00 10 00",
                   "controller 27 00 00 00 00 04 D4 00 10 00", "controller 27 00 00 00 00 05 D4 00 10 00"}));

  for (const auto& [text, minutes] : {std::pair("90", 90), {"70000", 0xFFFF}, {"0", 0}}) {
    EXPECT_TRUE(run(initiate, {{ATTR_NAME_OFA_INITIATE_DELAY, text}}));
    EXPECT_EQ(simulated.activation_delay, minutes);
  }
  const std::size_t before = found.sent().size();
  for (const char* const text : {"-1", "soon", ""})
    EXPECT_EQ(run(initiate, {{ATTR_NAME_OFA_INITIATE_DELAY, text}}).getValueFor(ATTR_NAME_STATUS),
              ATTR_VALUE_STATUS_ARGUMENT_INVALID);
  EXPECT_EQ(found.sent().size(), before) << "it would have begun at once";
}

TEST_F(OnlineActivation, HasNotBegunWhenTheControllerObjects) {
  const payload::OFA_RESPONSE_DATA objection{.bResponseCode = 1, .bFailureReason = {0x82, 0x04}};
  for (const std::uint32_t step : {1, 2, 5}) simulated.tells<payload::OFA_RESPONSE_DATA>(0xD4, step) = objection;
  for (const auto& [command, succeeds] : {std::pair(validate, true), {initiate, false}, {reset, false}}) {
    const Core::OperationReturn result = run(command);
    EXPECT_EQ(static_cast<bool>(result), succeeds) << command;
    EXPECT_EQ(objections_in(result), "UNSUPPORTED_PHYSICAL_CONFIG COMPONENT_REQUIRES_REBOOT OFA_RUNNING") << command;
  }
  simulated.tells<payload::OFA_RESPONSE_DATA>(0xD4, 1).bFailureReason[0] = 0;
  simulated.tells<payload::OFA_RESPONSE_DATA>(0xD4, 1).bFailureReason[1] = 0;
  EXPECT_TRUE(run(validate).hasAttribute(ATTR_NAME_VALIDATE_FAILURE_REASON)) << "an objection without a reason";

  auto& refusal = simulated.tells<payload::OFA_ABORT_DATA>(0xD4, 4);
  refusal.bResponseCode = 1;
  refusal.bFailureReason = 3;
  const Core::OperationReturn result = run(abort_it);
  EXPECT_FALSE(result);
  EXPECT_EQ(result.getValueFor(ATTR_NAME_ABORT_FAILURE_REASON), ATTR_VALUE_ABORT_FAILURE_REASON_CANNOT_ABORT);

  for (const auto command : {validate, initiate, abort_it, reset}) {
    found.machine->traffic.disturb(simulator::Fault::failed, simulator::bmic(0xD4));
    const Core::OperationReturn failed = run(command);
    EXPECT_EQ(failed.getValueFor(ATTR_NAME_STATUS), ATTR_VALUE_STATUS_FAILURE) << command;
    EXPECT_FALSE(failed.hasAttribute(ATTR_NAME_VALIDATE_FAILURE_REASON)) << command;
  }
}

TEST_F(OnlineActivation, IsAskedOnlyOfAControllerThatKnowsIt) {
  controller.PublishFlag(ATTR_NAME_CONTROLLER_OFA_SOFT_RESET_SUPPORTED, false);
  EXPECT_EQ(run(reset).getValueFor(ATTR_NAME_OPERATION_FAILURE_REASON),
            ATTR_VALUE_UNAVAILABLE_REASON_OPERATION_NOT_SUPPORTED);
  for (const auto& [ability, reason] : {std::pair(ATTR_NAME_CONTROLLER_OFA_ENABLED, "DRIVER_NOT_LOADED"),
                                        {ATTR_NAME_CONTROLLER_OFA_SUPPORTED, "OFA_NOT_SUPPORTED"}}) {
    controller.PublishFlag(ability, false);
    for (const auto command : {validate, initiate, reset}) EXPECT_EQ(objections_in(run(command)), reason) << command;
    EXPECT_FALSE(run(initiate));
  }
  EXPECT_EQ(found.sent(), Texts());
  EXPECT_TRUE(run(abort_it));
}

TEST_F(OnlineActivation, LeavesOpenWhatTheControllerTakesMeanwhile) {
  const auto offered = [&] {
    Texts commands;
    const auto tree = Core::DeviceOperation(OPERATION_WRITE_FLASH_ARRAY_CONTROLLER_FIRMWARE).getCapability(controller);
    for (const Core::Capability& command : tree.children().back().children())
      commands.push_back(command.getValueFor(ATTR_NAME_CMD).substr(sizeof "ATTR_VALUE_CMD_" - 1));
    return commands;
  };
  const struct {
    std::string_view state;
    Texts offered;
    std::vector<std::string_view> refused;
  } cases[] = {
      {ATTR_VALUE_OFA_STATUS_NOT_RUNNING, {"OFA_VALIDATE", "SIMPLE_FLASH", "OFA_INITIATE", "OFA_SOFT_RESET"}, {}},
      {ATTR_VALUE_OFA_STATUS_INITIATE_DELAYING, {"OFA_ABORT", "OFA_VALIDATE"}, {flash, initiate, reset}},
      {ATTR_VALUE_OFA_STATUS_INITIATE_PENDING, {"OFA_ABORT"}, {flash, initiate, reset, validate}},
      {ATTR_VALUE_OFA_STATUS_FLUSHING, {}, {flash, initiate, reset, validate, ""}}};
  for (const auto& [state, expected, refused] : cases) {
    controller.Publish(ATTR_NAME_OFA_STATUS, state);
    EXPECT_EQ(offered(), expected) << state;
    const std::size_t before = found.sent().size();
    for (const auto command : refused)
      EXPECT_EQ(run(command).getValueFor(ATTR_NAME_OPERATION_FAILURE_REASON),
                ATTR_VALUE_OPERATION_FAILURE_REASON_OFA_RUNNING)
          << state << " " << command;
    EXPECT_EQ(found.sent().size(), before);
    EXPECT_TRUE(run(abort_it)) << state;
  }
  controller.PublishFlag(ATTR_NAME_CONTROLLER_OFA_ENABLED, false);
  EXPECT_EQ(offered(), Texts{"SIMPLE_FLASH"});
}

}  // namespace
