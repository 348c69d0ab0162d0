// Makes a controller or an enclosure processor run firmware that it has already, as an operation of its own. The reset
// that ends a processor's flash is in flash/sep_flash.hpp.
#include <algorithm>
#include <limits>

#include "storage/command/firmware_commands.hpp"
#include "storage/flash/sep_controllers.hpp"
#include "storage/flash/sep_products.hpp"
#include "storage/operations/operation.hpp"

namespace Operations {

using namespace names;
using Schema::ArrayController;

namespace {

/// The controller has two images, of which it runs one.
OperationReturn toggle_image(ArrayController& controller) {
  OperationReturn result;
  executeCommand(NoTransferControllerCommand<ToggleActiveRomTrait>(), controller, result);
  return result;
}

/// A controller that restarts may not get round to an answer: the driver gives the command up then.
bool lost_its_answer(const SCSIStatus& command) {
  constexpr std::uint16_t connection_lost = 0x07, aborted_by_controller = 0x0A, out_of_time = 0x0B;
  const std::uint16_t status = command.wCommandStatus();
  return command.i32LowLevelStatus() == 0 && command.bScsiStatus() == 0 &&
         (status == connection_lost || status == aborted_by_controller || status == out_of_time);
}

OperationReturn restart(ArrayController& controller) {
  OperationReturn result;
  NoTransferControllerCommand<SoftResetControllerTrait> command;
  if (!command(controller) && !lost_its_answer(command)) DeviceCommandReturn::recordFailure(command, result);
  return result;
}

OperationReturn activate_firmware(Schema::SEP& processor) {
  OperationReturn result;
  executeCommand(FlashSESFirmware(FirmwareMode::activate), processor, result);
  return result;
}

/// Some models need more for it than to hand firmware on.
bool has_older_model(Core::Device& device) {
  constexpr struct {
    std::string_view name;
    float firmware;
  } models[] = {{"ATTR_VALUE_CONTROLLER_NAME_KORBINAL_103C_3249", 2.49f},
                {"ATTR_VALUE_CONTROLLER_NAME_BALMORVEN_103C_323E", std::numeric_limits<float>::infinity()}};
  const auto controller = Core::findUp<ArrayController>(device);
  return controller && std::ranges::any_of(models, [&](const auto& model) {
           return controller->hasAttributeAndIs(ATTR_NAME_CONTROLLER_NAME, model.name) &&
                  version_number(*controller, ATTR_NAME_FIRMWARE_VERSION) < model.firmware;
         });
}

const Core::Filter with_second_image = {
    {[](Core::Device& controller) { return controller.hasAttributeAndIsFalse(ATTR_NAME_RECOVERY_ROM_SUPPORTED); },
     ATTR_VALUE_UNAVAILABLE_REASON_RECOVERY_ROM_NOT_SUPPORTED}};
const Core::Filter for_processors =
    Schema::notDuringOrBeforeActivation + controllerStatus +
    Core::Filter{{[](Core::Device& processor) { return !checkIsSEPModelResetable(processor); },
                  ATTR_VALUE_UNAVAILABLE_REASON_SEP_CANNOT_BE_RESET}} +
    notWithOldController +
    Core::Filter{{has_older_model, ATTR_VALUE_UNAVAILABLE_REASON_REQUIRE_CONTROLLER_FIRMWARE_UPGRADE}};

const Core::OperationRows rows = {
    {OPERATION_WRITE_TOGGLE_ACTIVE_ROM_IMAGE, Kind::write, on<toggle_image>,
     controllerStatus + Schema::notDuringOrBeforeActivation + with_second_image},
    {OPERATION_WRITE_SOFT_RESET_ARRAY_CONTROLLER, Kind::write, on<restart>, Schema::notDuringOrBeforeActivation},
    {OPERATION_WRITE_RESET_SEP, Kind::write, on<activate_firmware>, for_processors}};

}  // namespace

}  // namespace Operations
