// Brings new firmware to the parts that only a controller reaches: its own cache module, the carrier that a drive sits
// in, and the backplane of an enclosure. One command names the part and carries the whole image.
#include "base/text.hpp"
#include "storage/flash/flash_arguments.hpp"
#include "storage/flash/flash_choices.hpp"
#include "storage/flash/flash_filters.hpp"
#include "storage/operations/operation.hpp"
#include "storage/schema/enclosure.hpp"
#include "storage/schema/physical_drive.hpp"

namespace Operations {

using namespace names;
using Schema::ArrayController;

namespace {

bool has_other_family(Core::Device& device) {
  const auto controller = Core::findUp<ArrayController>(device);
  const std::string family = controller ? controller->getValueFor(ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY) : "";
  return family != ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_QUORTEL &&
         family != ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_VOSKEL;
}

auto lacks(std::string_view flag) {
  return [=](Core::Device& device) { return !device.hasAttributeAndIsTrue(flag); };
}

const Core::Filter for_cache_modules =
    controllerStatus + Schema::notDuringOrBeforeActivation +
    Core::Filter{{has_other_family, ATTR_VALUE_UNAVAILABLE_REASON_OPERATION_NOT_SUPPORTED},
                 {lacks(ATTR_NAME_QUORTEL_CACHE_SUPPORTED), ATTR_VALUE_UNAVAILABLE_REASON_WRITE_CACHE_NOT_SUPPORTED},
                 {lacks(ATTR_NAME_QUORTEL_CACHE_INSTALLED), ATTR_VALUE_UNAVAILABLE_REASON_WRITE_CACHE_NOT_INSTALLED}};
const Core::Filter for_carriers =
    Schema::notDuringOrBeforeActivation +
    Core::Filter{{has_other_family, ATTR_VALUE_UNAVAILABLE_REASON_OPERATION_NOT_SUPPORTED,
                  "The operation is only supported for FW families QUORTEL and VOSKEL"},
                 {[](Core::Device& drive) {
                    return !drive.hasAttributeAndIs(ATTR_NAME_CARRIER_AUTHENTICATION_STATUS,
                                                    ATTR_VALUE_CARRIER_AUTHENTICATION_STATUS_OK);
                  },
                  ATTR_VALUE_UNAVAILABLE_REASON_CARRIER_AUTHENTICATION_STATUS_NOT_OK,
                  "The carrier authentication status is not OK - pPhysicalDriveStatus->bDriveAuthenticati"}};
const Core::Filter for_backplanes =
    Schema::notDuringOrBeforeActivation +
    Core::Filter{{lacks(ATTR_NAME_BACKPLANE_PIC_PRESENT), ATTR_VALUE_UNAVAILABLE_REASON_OPERATION_NOT_APPLICABLE,
                  "The operation is only supported for when the backplane has PIC present."}};

template <class Trait>
OperationReturn flash(Core::Device& device, const typename Trait::Address& part, const DeviceOperation& operation) {
  constexpr std::size_t longest = 0xFFFF;  // what the command block can say
  OperationReturn result;
  const ImageArgument image(operation, result, longest);
  const auto controller = Core::findUp<ArrayController>(device);
  if (!controller) result.Fail(ATTR_VALUE_STATUS_FAILURE);
  if (result) executeCommand(SetControllerCommand<Trait>(image.bytes(), part), *controller, result);
  return result;
}

OperationReturn flash_cache_module(ArrayController& controller, const DeviceOperation& operation) {
  return flash<FlashFBWCTrait>(controller, {}, operation);
}

OperationReturn flash_carrier(Schema::PhysicalDrive& drive, const DeviceOperation& operation) {
  return flash<FlashDriveKestroCarrierTrait>(drive, drive, operation);
}

OperationReturn flash_backplane(Schema::StorageEnclosure& enclosure, const DeviceOperation& operation) {
  const auto box = number_in<std::uint8_t>(enclosure.getValueFor(ATTR_NAME_BOX_INDEX));
  if (!box) return OperationReturn(ATTR_VALUE_STATUS_FAILURE);
  return flash<FlashGreldBackplaneTrait>(enclosure, std::uint32_t{*box} << 24, operation);
}

Core::Capability file_choices(Core::Device&) {
  Core::Capability root;
  offerImageFile(root);
  return root;
}

Core::Capability memory_choices(Core::Device&) {
  Core::Capability root;
  offerImage(root);
  return root;
}

const Core::OperationRows rows = {
    {OPERATION_WRITE_FLASH_FBWC, Kind::write, on<flash_cache_module>, for_cache_modules, file_choices},
    {OPERATION_WRITE_FLASH_DRIVE_KESTRO_CARRIER, Kind::write, on<flash_carrier>, for_carriers, file_choices},
    {OPERATION_WRITE_FLASH_BACKPLANE_PIC, Kind::write, on<flash_backplane>, for_backplanes, memory_choices}};

}  // namespace

}  // namespace Operations
