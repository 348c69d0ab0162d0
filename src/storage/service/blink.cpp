// Makes drives behind a RAID controller blink, so that somebody finds them. Whoever wants that names one device: the
// drive itself, what it sits in, what is made of it, or its controller.
#include <algorithm>

#include "storage/operations/boxes.hpp"
#include "storage/schema/array.hpp"
#include "storage/schema/parts.hpp"
#include "storage/schema/physical_drive.hpp"
#include "storage/service/maintenance.hpp"

namespace Operations {

namespace {

using namespace names;
using Schema::ArrayController;
using Schema::DriveMap;
using Schema::PhysicalDrive;

bool is_in_hba_mode(const std::shared_ptr<Core::Device>& port) {
  return port->hasAttributeAndIs(ATTR_NAME_PORT_MODE, ATTR_VALUE_PORT_MODE_HBA);
}

/// What a port hands on to the host, only some controllers can make blink.
DriveMap out_of_reach(Core::Device& device) {
  DriveMap drives;
  const auto controller = Core::findUp<ArrayController>(device);
  if (!controller || controller->hasAttributeAndIsTrue(ATTR_NAME_HBA_MODE_LED_SUPPORT) ||
      !controller->hasAttributeAndIsTrue(ATTR_NAME_HBA_MIXED_MODE_SUPPORTED))
    return drives;
  for (const auto& drive : Core::findDown<PhysicalDrive>(*controller))
    if (std::ranges::any_of(drive->getAssociation(ASSOCIATION_PORT_DEVICE), is_in_hba_mode))
      drives.insert(drive->physicalDriveNumber());
  return drives;
}

OperationReturn blink_all(ArrayController& controller, const DeviceOperation& operation) {
  // They get the number 0 as well, whether there is such a drive or not.
  constexpr std::string_view with_zero[] = {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_SAS,
                                            ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_TAVIREK,
                                            ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_BALMORVEN};
  DriveMap drives;
  for (const auto& drive : Core::findDown<PhysicalDrive>(controller)) drives.insert(drive->physicalDriveNumber());
  drives -= out_of_reach(controller);
  if (std::ranges::count(with_zero, controller.getValueFor(ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY)) != 0)
    drives.insert(0);
  return blinkDevices(controller, drives, operation);
}

OperationReturn blink_array(Schema::Array& array, const DeviceOperation& operation) {
  DriveMap drives = array.drives().data;
  drives |= array.drives().spare;
  return blinkDevices(array, drives, operation);
}

OperationReturn blink_logical_drive(Schema::LogicalDrive& logical, const DeviceOperation& operation) {
  const auto array = Core::findUp<Schema::Array>(logical);
  if (!array) return OperationReturn(ATTR_VALUE_STATUS_FAILURE);
  const bool has_spares =
      logical.hasAttribute(ATTR_NAME_RAID) && !logical.hasAttributeAndIs(ATTR_NAME_RAID, ATTR_VALUE_RAID_0);
  DriveMap drives = array->drives().data;
  if (has_spares) drives |= array->drives().spare;
  return blinkDevices(logical, drives, operation);
}

OperationReturn blink_drive(PhysicalDrive& drive, const DeviceOperation& operation) {
  DriveMap drives;
  drives.insert(drive.physicalDriveNumber());
  drives -= out_of_reach(drive);
  return blinkDevices(drive, drives, operation);
}

template <class Box>
OperationReturn blink_box(Box& box, const DeviceOperation& operation) {
  DriveMap drives = in_cages(box, &Schema::DriveCageLocation::installedDrives);
  drives -= out_of_reach(box);
  return blinkDevices(box, drives, operation);
}

Core::Capability choices(Core::Device&) {
  Core::Capability root;
  Core::Capability& interval = root.Subscribe(
      Core::CapabilityClass(ATTR_NAME_BLINK_INTERVAL, ATTR_VALUE_INSTANCE_TYPE_TIME, ATTR_VALUE_CARDINALITY_SINGLE,
                            ATTR_VALUE_ACTION_ABSOLUTE, ATTR_VALUE_INSTANCE_RANGE_OPEN));
  interval.Publish(ATTR_NAME_MAXIMUM_VALUE, 86400);
  interval.Publish(ATTR_NAME_MINIMUM_VALUE, 0);
  interval.Subscribe(Core::CapabilityInstance("0", true));
  Core::Capability& concatenate = root.Subscribe(Core::CapabilityClass(ATTR_NAME_CONCATENATE));
  concatenate.Subscribe(Core::CapabilityInstance(ATTR_VALUE_CONCATENATE_FALSE, true));
  concatenate.Subscribe(Core::CapabilityInstance(ATTR_VALUE_CONCATENATE_TRUE));
  return root;
}

/// A reason that only counts where the controller can't make drives blink that it hands on to the host.
template <class Condition>
auto without_led_support(Condition holds) {
  return [=](Core::Device& device) {
    const auto controller = Core::findUp<ArrayController>(device);
    return controller && !controller->hasAttributeAndIsTrue(ATTR_NAME_HBA_MODE_LED_SUPPORT) &&
           holds(device, *controller);
  };
}

auto controller_has(std::string_view attribute, std::string_view value) {
  return [=](Core::Device&, ArrayController& controller) { return controller.hasAttributeAndIs(attribute, value); };
}

bool is_no_kestro_adapter(Core::Device&, ArrayController& controller) {
  const std::string& type = controller.getValueFor(ATTR_NAME_ADAPTER_TYPE);
  return type != ATTR_VALUE_ADAPTER_TYPE_KESTRO_ARRAY && type != ATTR_VALUE_ADAPTER_TYPE_KESTRO_HBA;
}

bool mixes(const ArrayController& controller) {
  return controller.hasAttributeAndIsTrue(ATTR_NAME_HBA_MIXED_MODE_SUPPORTED);
}

bool has_no_raid_port(Core::Device&, ArrayController& controller) {
  const auto makes_arrays = [](const auto& port) {
    return port->hasAttributeAndIs(ATTR_NAME_PORT_MODE, ATTR_VALUE_PORT_MODE_KESTROARRAY) ||
           port->hasAttributeAndIs(ATTR_NAME_PORT_MODE, ATTR_VALUE_PORT_MODE_MIXED);
  };
  return mixes(controller) && std::ranges::none_of(Core::findDown<Schema::Port>(controller), makes_arrays);
}

bool hangs_on_a_port(const Core::Device& device) {
  return device.type() == ATTR_VALUE_TYPE_PHYSICAL_DRIVE || device.type() == ATTR_VALUE_TYPE_STORAGE_ENCLOSURE ||
         device.type() == ATTR_VALUE_TYPE_DRIVE_CAGE;
}

bool has_unknown_port(Core::Device& device, ArrayController& controller) {
  return mixes(controller) && hangs_on_a_port(device) && !device.hasAssociation(ASSOCIATION_PORT_DEVICE);
}

bool has_hba_port(Core::Device& device, ArrayController& controller) {
  return mixes(controller) && hangs_on_a_port(device) &&
         std::ranges::any_of(device.getAssociation(ASSOCIATION_PORT_DEVICE), is_in_hba_mode);
}

const Core::Filter where_leds_work = {
    {without_led_support(is_no_kestro_adapter), ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE,
     "Top level device must be a Kestro RAID/HBA controller or support HBA mode blinking."},
    {without_led_support(controller_has(ATTR_NAME_CONTROLLER_MODE, ATTR_VALUE_CONTROLLER_MODE_HBA)),
     ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_IN_HBA_MODE, "Cannot blink LEDs in HBA mode"},
    {without_led_support(controller_has(ATTR_NAME_PENDING_CONTROLLER_MODE, ATTR_VALUE_PENDING_CONTROLLER_MODE_HBA)),
     ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_IN_PENDING_HBA_MODE,
     "Cannot blink LEDs if the controller is scheduled to be in HBA mode after the next reboot"},
    {without_led_support(has_no_raid_port), ATTR_VALUE_UNAVAILABLE_REASON_ALL_PORTS_IN_HBA_MODE,
     "Cannot blink LEDs if all ports are in HBA mode"},
    {without_led_support(has_unknown_port), ATTR_VALUE_UNAVAILABLE_REASON_UNKNOWN_PORT_MODE,
     "Cannot determine mode for associated port."},
    {without_led_support(has_hba_port), ATTR_VALUE_UNAVAILABLE_REASON_PORT_IN_HBA_MODE,
     "Device is connected to HBA mode port"}};

const Core::OperationRows rows = {{names::OPERATION_WRITE_DEVICE_BLINK, Kind::write,
                                   on<blink_all, blink_array, blink_logical_drive, blink_drive,
                                      blink_box<Schema::DriveCage>, blink_box<Schema::StorageEnclosure>>,
                                   Schema::onlyBehindArrayController + Schema::notDuringActivation + where_leds_work,
                                   choices}};

}  // namespace

}  // namespace Operations
