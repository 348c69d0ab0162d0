// Makes a RAID controller look again at a device behind it, or at all of them.
#include "storage/operations/operation.hpp"
#include "storage/schema/storage_system.hpp"

namespace Operations {

namespace {

OperationReturn requery(Core::Device& device) {
  constexpr std::uint32_t look_again = 1, all = 0xFFFFFFFF;
  const auto controller = Core::findUp<Schema::ArrayController>(device);
  if (!controller) return OperationReturn(names::ATTR_VALUE_STATUS_FAILURE);
  const auto number = number_in<std::uint32_t>(device.getValueFor(names::ATTR_NAME_DEVICE_NUMBER));
  OperationReturn result;
  executeCommand(SetControllerCommand<PerformDeviceManagementTrait>({look_again, number.value_or(all)}), *controller,
                 result);
  return result;
}

const Core::Filter where_supported = {
    {[](Core::Device& device) { return !Schema::controllerHas(device, names::ATTR_NAME_REQUERY_COMMAND_SUPPORTED); },
     names::ATTR_VALUE_UNAVAILABLE_REASON_COMMAND_UNSUPPORTED}};

const Core::OperationRows rows = {{names::OPERATION_REQUERY_PHYSICAL_DEVICE, Kind::write, on<requery>,
                                   Schema::notDuringActivation + where_supported}};

}  // namespace

}  // namespace Operations
