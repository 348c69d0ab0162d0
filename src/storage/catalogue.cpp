#include "storage/catalogue.hpp"

#include "storage/command/scsi_status.hpp"
#include "storage/core/operation_registry.hpp"
#include "storage/flash/write_background_activity.hpp"
#include "storage/flash/write_flash_array_controller_firmware.hpp"
#include "storage/operations/discover/discover_array_controller.hpp"
#include "storage/operations/read/controller/read_array_controller_info.hpp"
#include "storage/operations/read/controller/read_ofa_status.hpp"
#include "storage/operations/send/pass_through.hpp"
#include "storage/operations/settings/write_allowed_controller_discovery.hpp"
#include "storage/operations/settings/write_bus_rescan_type.hpp"
#include "storage/operations/settings/write_set_capability_mask.hpp"

void Interface::StorageMod::InitializeModule() {
  using namespace Operations;
  Core::RegisterOperations<DiscoverArrayController>(names::ATTR_VALUE_TYPE_MOD_ROOT);
  Core::DeclareOperations<WriteAllowedControllerDiscovery, WriteBusRescanType, WriteSetCapabilityMask>(
      names::ATTR_VALUE_TYPE_MOD_ROOT);
  Core::RegisterOperations<ReadArrayControllerInfo>(names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER);
  Core::DeclareOperations<ReadBMICCommand, WriteBMICCommand, ReadSCSICommand, WriteSCSICommand,
                          WriteFlashArrayControllerFirmware, WriteBackgroundActivity, ReadOFAStatus>(
      names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER);
  for (const std::string_view drive :
       {names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE, names::ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE})
    Core::DeclareOperations<ReadSCSICommand, WriteSCSICommand>(drive);
  SCSIStatus::AddStatusDescription(0xFF, 2, 5, 0x24, 0xFF, names::ATTR_VALUE_STATUS_INVALID_FIELD_IN_CDB);
  SCSIStatus::AddStatusDescription(0xFF, 2, 5, 0x26, 0xFF, names::ATTR_VALUE_STATUS_INVALID_FIELD_IN_PARAMETER_LIST);
  SCSIStatus::AddStatusDescription(0xFF, 2, 5, 0x2C, 0xFF, names::ATTR_VALUE_STATUS_DEVICE_FLASH_ERROR);
}
