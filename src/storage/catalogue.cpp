#include "storage/catalogue.hpp"

#include "base/attribute_names.hpp"
#include "storage/command/scsi_status.hpp"
#include "storage/core/operation_registry.hpp"

namespace {

using namespace names;

enum State { active, declared };

/// A type's operations run in this order. A declared one waits until it is switched on, and runs after all others then.
constexpr struct {
  std::string_view type, operation;
  State state;
} catalogue[] = {
    {ATTR_VALUE_TYPE_MOD_ROOT, OPERATION_DISCOVER_ARRAY_CONTROLLERS, active},
    {ATTR_VALUE_TYPE_MOD_ROOT, OPERATION_WRITE_ALLOWED_CONTROLLER_DISCOVERY, declared},
    {ATTR_VALUE_TYPE_MOD_ROOT, OPERATION_WRITE_BUS_RESCAN_TYPE, declared},
    {ATTR_VALUE_TYPE_MOD_ROOT, OPERATION_WRITE_SET_CAPABILITY_MASK, declared},

    {ATTR_VALUE_TYPE_ARRAY_CONTROLLER, OPERATION_READ_ARRAY_CONTROLLER_INFO, active},
    {ATTR_VALUE_TYPE_ARRAY_CONTROLLER, OPERATION_DISCOVER_PHYSICAL_DRIVES, active},
    {ATTR_VALUE_TYPE_ARRAY_CONTROLLER, OPERATION_READ_BMIC_COMMAND, declared},
    {ATTR_VALUE_TYPE_ARRAY_CONTROLLER, OPERATION_READ_SCSI_COMMAND, declared},
    {ATTR_VALUE_TYPE_ARRAY_CONTROLLER, OPERATION_WRITE_SCSI_COMMAND, declared},
    {ATTR_VALUE_TYPE_ARRAY_CONTROLLER, OPERATION_WRITE_BMIC_COMMAND, declared},
    {ATTR_VALUE_TYPE_ARRAY_CONTROLLER, OPERATION_READ_CONTROLLER_OFA_STATUS, declared},
    {ATTR_VALUE_TYPE_ARRAY_CONTROLLER, OPERATION_WRITE_FLASH_ARRAY_CONTROLLER_FIRMWARE, declared},
    {ATTR_VALUE_TYPE_ARRAY_CONTROLLER, OPERATION_WRITE_SET_BACKGROUND_ACTIVITY_STATE, declared},

    {ATTR_VALUE_TYPE_PHYSICAL_DRIVE, OPERATION_READ_PHYSICAL_DRIVE_INFO, active},
    {ATTR_VALUE_TYPE_PHYSICAL_DRIVE, OPERATION_READ_EXTENDED_INFO, declared},
    {ATTR_VALUE_TYPE_PHYSICAL_DRIVE, OPERATION_READ_SCSI_COMMAND, declared},
    {ATTR_VALUE_TYPE_PHYSICAL_DRIVE, OPERATION_WRITE_SCSI_COMMAND, declared},

    {ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE, OPERATION_READ_SCSI_COMMAND, declared},
    {ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE, OPERATION_WRITE_SCSI_COMMAND, declared},
};

}  // namespace

void Interface::StorageMod::InitializeModule() {
  for (const auto& [type, operation, state] : catalogue)
    Core::DeclareOperation(type, Core::operation(operation), state == active);
  SCSIStatus::AddStatusDescription(0xFF, 2, 5, 0x24, 0xFF, ATTR_VALUE_STATUS_INVALID_FIELD_IN_CDB);
  SCSIStatus::AddStatusDescription(0xFF, 2, 5, 0x26, 0xFF, ATTR_VALUE_STATUS_INVALID_FIELD_IN_PARAMETER_LIST);
  SCSIStatus::AddStatusDescription(0xFF, 2, 5, 0x2C, 0xFF, ATTR_VALUE_STATUS_DEVICE_FLASH_ERROR);
}
