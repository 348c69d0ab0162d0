// Brings new firmware to a RAID controller. The controller collects the image in segments, and runs it after a reboot,
// or takes it over while it works.
#include <algorithm>

#include "storage/common/debug_logger.hpp"
#include "storage/flash/flash_arguments.hpp"
#include "storage/flash/flash_choices.hpp"
#include "storage/flash/online_activation.hpp"
#include "storage/operations/operation.hpp"
#include "storage/schema/array_controller.hpp"

namespace Operations {

using Schema::ArrayController;

namespace {

const Core::Filter filter = {
    {[](Core::Device& device) { return device.type() != names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER; },
     names::ATTR_VALUE_UNAVAILABLE_REASON_OPERATION_NOT_APPLICABLE},
    {[](Core::Device& device) { return device.hasAttributeAndIsTrue(names::ATTR_NAME_ENCRYPTION_FW_LOCKED); },
     names::ATTR_VALUE_UNAVAILABLE_REASON_ENCRYPTION_FW_LOCKED}};

constexpr std::size_t segment_size = sizeof(payload::COLLECT_BUFFER_PAYLOAD);

/// Hands the image over, segment by segment.
void collect(ArrayController& controller, host::ConstBytes image, OperationReturn& result) {
  const std::size_t count = (image.size() + segment_size - 1) / segment_size;
  for (std::size_t number = 1; number <= count && result; ++number) {
    const std::size_t offset = (number - 1) * segment_size;
    const host::ConstBytes segment = image.subspan(offset, std::min(segment_size, image.size() - offset));
    const auto place =
        static_cast<std::uint32_t>((number & 0xFF) | (count & 0xFF) << 8 | (number >> 8) << 16 | (count >> 8) << 24);
    const bool sent = executeCommand(SetControllerCommand<CollectBufferTrait>(segment, place), controller, result);
    Common::DebugLogger::Log(2, "Firmware segment (%zu B) %zu/%zu %s", segment.size(), number, count,
                             sent ? "transferred" : "failed to transfer");
    if (!sent)
      result.Publish(names::ATTR_NAME_COMMAND_NAME,
                     "Collect Buffer, segment " + std::to_string(number) + " of " + std::to_string(count));
  }
}

/// Has the controller write what it collected.
void write(ArrayController& controller, const DeviceOperation& operation, OperationReturn& result) {
  const bool option = operation.getArgValue(names::ATTR_NAME_TOFU) == names::ATTR_VALUE_TOFU_ENABLE;
  const bool written =
      option ? executeCommand(NoTransferControllerCommand<FlashControllerFirmwareTofuTrait>(), controller, result)
             : executeCommand(NoTransferControllerCommand<FlashControllerFirmwareTrait>(), controller, result);
  if (!written) result.Publish(names::ATTR_NAME_COMMAND_NAME, "Flash Controller Firmware");
}

void flash_image(ArrayController& controller, const DeviceOperation& operation, OperationReturn& result) {
  const ImageArgument image(operation, result, 0xFFFF * segment_size);
  if (!result) return;
  const ActivityPause pause(controller);
  NoTransferControllerCommand<FreeCollectedBufferTrait>()(controller);
  collect(controller, image.bytes(), result);
  if (result) write(controller, operation, result);
  if (image.is_file()) NoTransferControllerCommand<FreeCollectedBufferTrait>()(controller);
}

// --- What it can be told to do

enum Until : std::uint8_t { always, it_begins, it_is_due };

struct Command {
  std::string_view name;
  Until until;  ///< how long the controller takes it before it activates firmware
  void (*run)(ArrayController& controller, const DeviceOperation& operation, OperationReturn& result);
};
constexpr Command commands[] = {{names::ATTR_VALUE_CMD_OFA_ABORT, always, DoOFAAbort},
                                {names::ATTR_VALUE_CMD_OFA_VALIDATE, it_begins, DoOFAValidate},
                                {names::ATTR_VALUE_CMD_SIMPLE_FLASH, it_is_due, flash_image},
                                {names::ATTR_VALUE_CMD_OFA_INITIATE, it_is_due, DoOFAInitiate},
                                {names::ATTR_VALUE_CMD_OFA_SOFT_RESET, it_is_due, DoOFASoftReset}};

bool is_in_time(const Command& command, const Core::Device& controller) {
  return command.until == always ||
         (!ArrayController::IsOFARunning(controller) &&
          (command.until == it_begins || !ArrayController::IsOFADelayedOrPending(controller)));
}

OperationReturn perform(ArrayController& controller, const DeviceOperation& operation) {
  OperationReturn result;
  const std::string& name = operation.getArgValue(names::ATTR_NAME_CMD);
  const auto command =
      std::ranges::find(commands, name.empty() ? names::ATTR_VALUE_CMD_SIMPLE_FLASH : name, &Command::name);
  if (command == std::end(commands))
    result.Fail(names::ATTR_VALUE_STATUS_NOT_SUPPORTED);
  else if (!is_in_time(*command, controller))
    result.Fail(names::ATTR_VALUE_STATUS_FAILED,
                {{names::ATTR_NAME_OPERATION_FAILURE_REASON, names::ATTR_VALUE_OPERATION_FAILURE_REASON_OFA_RUNNING}});
  else
    command->run(controller, operation, result);
  return result;
}

// --- What it accepts

bool is_offered(const Command& command, const Core::Device& controller) {
  const auto can = [&](std::string_view ability) { return controller.hasAttributeAndIsTrue(ability); };
  if (!can(names::ATTR_NAME_CONTROLLER_OFA_SUPPORTED) || !can(names::ATTR_NAME_CONTROLLER_OFA_ENABLED))
    return command.name == names::ATTR_VALUE_CMD_SIMPLE_FLASH;
  if (command.name == names::ATTR_VALUE_CMD_OFA_ABORT) return ArrayController::IsOFADelayedOrPending(controller);
  return is_in_time(command, controller) && (command.name != names::ATTR_VALUE_CMD_OFA_SOFT_RESET ||
                                             can(names::ATTR_NAME_CONTROLLER_OFA_SOFT_RESET_SUPPORTED));
}

void offer_delay(Core::Capability& parent) {
  Core::Capability& minutes =
      parent.Subscribe(openArgument(names::ATTR_NAME_OFA_INITIATE_DELAY, names::ATTR_VALUE_INSTANCE_TYPE_BLOCK));
  minutes.Subscribe(Core::CapabilityInstance(0, true));
  minutes.Receive(names::ATTR_NAME_MINIMUM_VALUE, 0);
  minutes.Receive(names::ATTR_NAME_MAXIMUM_VALUE, 0xFFFF);
}

Core::Capability choices(Core::Device& device) {
  using Core::CapabilityClass, Core::CapabilityInstance;
  Core::Capability root;
  if (!ArrayController::IsOFARunning(device)) {
    offerImage(root);
    offerImageFile(root);
  }
  if (device.hasAttributeAndIs(names::ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY,
                               names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_MKA_GORVEL) &&
      device.hasAttributeAndIsTrue(names::ATTR_NAME_IS_TOFU_SUPPORTED)) {
    Core::Capability& option = root.Subscribe(CapabilityClass(names::ATTR_NAME_TOFU));
    option.Subscribe(CapabilityInstance(names::ATTR_VALUE_TOFU_ENABLE));
    option.Subscribe(CapabilityInstance(names::ATTR_VALUE_TOFU_DISABLE, true, true));
  }
  Core::Capability& choice = root.Subscribe(CapabilityClass(names::ATTR_NAME_CMD));
  for (const Command& command : commands) {
    if (!is_offered(command, device)) continue;
    const bool is_flash = command.name == names::ATTR_VALUE_CMD_SIMPLE_FLASH;
    Core::Capability& chosen = choice.Subscribe(CapabilityInstance(command.name, is_flash));
    if (is_flash) {
      offerImageFile(chosen);
      offerImage(chosen);
    } else if (command.name == names::ATTR_VALUE_CMD_OFA_INITIATE) {
      offer_delay(chosen);
    }
  }
  return root;
}

const Core::OperationRows rows = {
    {names::OPERATION_WRITE_FLASH_ARRAY_CONTROLLER_FIRMWARE, Kind::write, on<perform>, filter, choices}};

}  // namespace

}  // namespace Operations
