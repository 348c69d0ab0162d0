// Brings new firmware to a RAID controller. The controller collects the image in segments, and runs it after a reboot.
#include <algorithm>

#include "storage/common/debug_logger.hpp"
#include "storage/flash/flash_arguments.hpp"
#include "storage/flash/flash_choices.hpp"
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
  Core::Capability& flash = root.Subscribe(CapabilityClass(names::ATTR_NAME_CMD))
                                .Subscribe(CapabilityInstance(names::ATTR_VALUE_CMD_SIMPLE_FLASH, true));
  offerImageFile(flash);
  offerImage(flash);
  return root;
}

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
  const ImageArgument image(operation, result);
  if (image.bytes().size() > 0xFFFF * segment_size)
    result.Fail(names::ATTR_VALUE_STATUS_ARGUMENT_INVALID,
                {{names::ATTR_NAME_ARGUMENT_NAME,
                  image.is_file() ? names::ATTR_NAME_FIRMWARE_FILE_NAME : names::ATTR_NAME_BUFFER_ADDRESS}});
  if (!result) return;
  const ActivityPause pause(controller);
  NoTransferControllerCommand<FreeCollectedBufferTrait>()(controller);
  collect(controller, image.bytes(), result);
  if (result) write(controller, operation, result);
  if (image.is_file()) NoTransferControllerCommand<FreeCollectedBufferTrait>()(controller);
}

OperationReturn flash(ArrayController& controller, const DeviceOperation& operation) {
  OperationReturn result;
  const std::string& command = operation.getArgValue(names::ATTR_NAME_CMD);
  if (ArrayController::IsOFARunning(controller) || ArrayController::IsOFADelayedOrPending(controller)) {
    result.Fail(names::ATTR_VALUE_STATUS_FAILED,
                {{names::ATTR_NAME_OPERATION_FAILURE_REASON, names::ATTR_VALUE_OPERATION_FAILURE_REASON_OFA_RUNNING}});
  } else if (!command.empty() && command != names::ATTR_VALUE_CMD_SIMPLE_FLASH) {
    result.Fail(names::ATTR_VALUE_STATUS_NOT_SUPPORTED);
  } else {
    flash_image(controller, operation, result);
  }
  return result;
}

const Core::OperationRows rows = {
    {names::OPERATION_WRITE_FLASH_ARRAY_CONTROLLER_FIRMWARE, Kind::write, on<flash>, filter, choices}};

}  // namespace

}  // namespace Operations
