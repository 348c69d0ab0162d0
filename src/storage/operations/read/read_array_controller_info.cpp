#include "storage/operations/read/read_array_controller_info.hpp"

#include <cstdlib>

#include "storage/command/device_command_return.hpp"
#include "storage/core/publisher.hpp"
#include "storage/schema/controller_model.hpp"

namespace Operations {

namespace {

using Identify = ReadArrayControllerInfo::Identify;
using Schema::getSenseFeaturePage;

constexpr unsigned commands = 0x0E;  // the feature page about single commands

bool bit(std::uint32_t word, unsigned number) { return word >> number & 1; }

/// Whether the firmware fills the reply so far.
bool reaches(const Identify& identify, std::size_t offset) { return identify.dwFixedStructureLength > offset; }

unsigned logical_drive_count(const Identify& identify) {
  return identify.bConfiguredLogicalDrives == 0xFF ? identify.wExtendedLogicalUnitCount.value()
                                                   : identify.bConfiguredLogicalDrives;
}

}  // namespace

bool ReadArrayControllerInfo::isEvenMoreControllerFlagsValid(const Identify& identify) {
  return bit(identify.dwYetMoreControllerFlags, 20) && reaches(identify, offsetof(Identify, dwEvenMoreControllerFlags));
}

bool ReadArrayControllerInfo::isExtraControllerFlagsValid(const Identify& identify) {
  return bit(identify.dwYetMoreControllerFlags, 20) && reaches(identify, offsetof(Identify, dwExtraControllerFlags));
}

bool ReadArrayControllerInfo::isSenseFeatureSupported(const Identify& identify) {
  return isEvenMoreControllerFlagsValid(identify) && bit(identify.dwEvenMoreControllerFlags, 31);
}

ReadArrayControllerInfo::ReadArrayControllerInfo()
    : OperationFor({.name = names::OPERATION_READ_ARRAY_CONTROLLER_INFO,
                    .kind = Kind::read,
                    .modifier = EnTypeModifier::twice,
                    .filter = Schema::notDuringActivation}) {}

Core::OperationReturn ReadArrayControllerInfo::visit(Schema::ArrayController& controller) {
  Core::OperationReturn result;
  SenseControllerCommand<IdentifyControllerTrait> identify;
  const bool identified = DeviceCommandReturn::executeCommand(identify, controller, result);
  SenseControllerCommand<SenseFeaturePagesTrait> features;
  const bool has_features = isSenseFeatureSupported(*identify.result());
  if (has_features) features(controller);
  const Source source{controller, identify.result(), features.result(), has_features};

  if (identified) publishFirmwareVersion(source);
  if (getOperationContext().isBottomUp) return result;

  controller.Publish(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK);
  controller.Clear(names::ATTR_NAME_CONTROLLER_STATE);
  classify(source);
  if (controller.support.isKestroArrayMode) publishDisabledConfigInfo(source);
  const unsigned count = logical_drive_count(*identify.result());
  checkForAbnormalLogicalDriveStatus(source, count);
  if (hasKnownLogicalDrives(source, count)) {
    publishIdentifyInfo(source);
    publishCommandInfo(source);
    publishIdentifyControllerSupportInfo(source);
    publishManufacturingDataInfo(source);
  } else {
    controller.SetControllerStatusNotOk(names::ATTR_VALUE_CONTROLLER_STATE_NEED_UPDATED_STORAGEMOD_VERSION);
  }
  if (!result) controller.SetControllerStatusNotOk(names::ATTR_VALUE_CONTROLLER_STATE_CONTROLLER_COMMUNICATION_ERROR);
  return result;
}

void ReadArrayControllerInfo::publishFirmwareVersion(const Source& source) {
  const Identify& identify = *source.identify;
  const bool tagged = bit(identify.dwExtraControllerFlags, 29);
  source.controller.Publish(names::ATTR_NAME_FIRMWARE_VERSION,
                            tagged ? trimmed(field_text(identify.sFWTag)) : field_text(identify.sRAMFirmwareRev));
  source.controller.Clear(names::ATTR_NAME_FIRMWARE_VERSION_PENDING);
  const bool long_pending = reaches(identify, offsetof(Identify, sPendingFirmwareVersion));
  source.controller.Publish(
      names::ATTR_NAME_FIRMWARE_VERSION_PENDING,
      trimmed(long_pending ? field_text(identify.sPendingFirmwareVersion) : field_text(identify.sROMFirmwareRev)));
}

void ReadArrayControllerInfo::classify(const Source& source) {
  const Schema::ControllerModel* const model =
      Schema::controllerModel(source.controller.getValueFor(names::ATTR_NAME_CONTROLLER_NAME));
  source.controller.Receive(names::ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY,
                            model ? model->family : names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_UNKNOWN);
  source.controller.Receive(names::ATTR_NAME_CONTROLLER_OEM_ID,
                            model ? model->oemId : names::ATTR_VALUE_CONTROLLER_OEM_ID_PMC);
  source.controller.Receive(
      names::ATTR_NAME_ADAPTER_TYPE,
      model ? names::ATTR_VALUE_ADAPTER_TYPE_KESTRO_ARRAY : names::ATTR_VALUE_ADAPTER_TYPE_GENERIC_ARRAY_CONTROLLER);
  if (bit(source.identify->dwExtraControllerFlags, 28))
    source.controller.SetControllerStatusNotOk(names::ATTR_VALUE_CONTROLLER_STATE_DIRTY_CACHE_NEEDS_FIRMWARE_DOWNGRADE);
  if (isEvenMoreControllerFlagsValid(*source.identify) && bit(source.identify->dwEvenMoreControllerFlags, 8))
    source.controller.SetControllerStatusNotOk(names::ATTR_VALUE_CONTROLLER_STATE_UNSUPPORTED_ZMR_MODE);
}

/// The last condition that holds counts.
void ReadArrayControllerInfo::publishDisabledConfigInfo(const Source& source) {
  const Identify& identify = *source.identify;
  const std::uint8_t cables = identify.bSwappedCableFlags, more = identify.bMoreSwappedCableFlags;
  struct Condition {
    bool holds;
    std::string_view status;
  };
  const Condition conditions[] = {
      {true, names::ATTR_VALUE_CONTROLLER_DISABLED_CONFIG_STATUS_OK},
      {bit(cables, 2), names::ATTR_VALUE_CONTROLLER_DISABLED_CONFIG_STATUS_HAS_UNSUPPORTED_CONFIG},
      {bit(cables, 7), names::ATTR_VALUE_CONTROLLER_DISABLED_CONFIG_STATUS_NOT_BACKWARDS_COMPATIBLE},
      {bit(cables, 6), names::ATTR_VALUE_CONTROLLER_DISABLED_CONFIG_STATUS_MAX_PDRIVES_REACHED},
      {bit(cables, 5), names::ATTR_VALUE_CONTROLLER_DISABLED_CONFIG_STATUS_MAX_VOLUMES_REACHED},
      {bit(more, 3) || bit(more, 4), names::ATTR_VALUE_CONTROLLER_DISABLED_CONFIG_STATUS_HAS_UNSUPPORTED_PARITY_RAID},
      {bit(more, 6), names::ATTR_VALUE_CONTROLLER_DISABLED_CONFIG_STATUS_REDUNDANT_PATHS_NOT_SUPPORTED},
      {bit(identify.wYetMoreSwappedCableFlags, 12),
       names::ATTR_VALUE_CONTROLLER_DISABLED_CONFIG_STATUS_HAS_UNFLUSHABLE_CACHE_FROM_LOCKED_SED},
  };
  for (const auto& [holds, status] : conditions)
    if (holds) source.controller.Publish(names::ATTR_NAME_CONTROLLER_DISABLED_CONFIG_STATUS, status);
}

void ReadArrayControllerInfo::checkForAbnormalLogicalDriveStatus(const Source& source, unsigned count) {
  constexpr std::uint8_t wrong_drive_replaced = 6, drive_not_connected = 7;
  bool abnormal =
      bit(source.identify->wYetMoreSwappedCableFlags, 11) || bit(source.identify->wYetMoreSwappedCableFlags, 12);
  for (std::uint16_t drive = 0; count != 0 && !abnormal && drive < source.controller.maxLogicalUnits(); ++drive) {
    SenseLogicalDriveCommand<SenseLogicalDriveStatusTrait> status(drive);
    abnormal = status(source.controller) && (status.result()->bUnitStatus == wrong_drive_replaced ||
                                             status.result()->bUnitStatus == drive_not_connected);
  }
  source.controller.Clear(names::ATTR_NAME_HAS_LOGICAL_DRIVE_WITH_ABNORMAL_STATE);
  if (abnormal) source.controller.PublishFlag(names::ATTR_NAME_HAS_LOGICAL_DRIVE_WITH_ABNORMAL_STATE, true);
}

/// False when a later version of the configuration tool made one of them.
bool ReadArrayControllerInfo::hasKnownLogicalDrives(const Source& source, unsigned count) {
  constexpr std::uint8_t first_unknown_version = 21;
  unsigned found = 0;
  for (std::uint16_t drive = 0; found < count && drive < source.controller.maxLogicalUnits(); ++drive) {
    SenseLogicalDriveCommand<SenseLogicalDriveConfigurationTrait> configuration(drive);
    if (!configuration(source.controller) || configuration.result()->wAssignedDrives == 0) continue;
    if (configuration.result()->bKVTScratchPadConfigModMajorVer >= first_unknown_version) return false;
    ++found;
  }
  return true;
}

void ReadArrayControllerInfo::publishCommandInfo(const Source& source) {
  using Page = payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_2_PERFORM_DEVICE_MGMT;
  const auto page = getSenseFeaturePage<Page>(source.senseFeature, commands, 2);
  bool supported = page.PageHeader.wPageLength >= 2 && bit(page.dwDetailBitsSupported, 0);
  if (!source.senseFeatureSupported) {
    const std::string& name = source.controller.getValueFor(names::ATTR_NAME_CONTROLLER_NAME);
    const std::string& family = source.controller.getValueFor(names::ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY);
    const std::string& version = source.controller.getValueFor(names::ATTR_NAME_FIRMWARE_VERSION);
    supported = name.find("ATTR_VALUE_CONTROLLER_NAME_KELMAR") != name.npos ||
                (family.find(names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_OKRALUN) != family.npos &&
                 std::strtof(version.c_str(), nullptr) >= 4.5f);
  }
  source.controller.PublishFlag(names::ATTR_NAME_REQUERY_COMMAND_SUPPORTED, supported);
}

void ReadArrayControllerInfo::publishIdentifyControllerSupportInfo(const Source& source) {
  using Page = payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_4_ID_CONTROLLER;
  const auto page = getSenseFeaturePage<Page>(source.senseFeature, commands, 4);
  constexpr Core::Rule<Page> rules[] = {
      {names::ATTR_NAME_CONTROLLER_SUPPORTS_REBOOT_REASONS, Core::as_flag<&Page::bFlags1, 1>},
      {names::ATTR_NAME_CONTROLLER_SUPPORTS_MARKETING_REV_MINOR_FIELD, Core::as_flag<&Page::bFlags1, 2>},
  };
  Core::publish(source.controller, page.PageHeader.wPageLength != 0 ? page : Page{}, rules);
}

void ReadArrayControllerInfo::publishManufacturingDataInfo(const Source& source) {
  using Page = payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_8_MANUFACTURING_DATA;
  const auto page = getSenseFeaturePage<Page>(source.senseFeature, commands, 8);
  source.controller.Publish(names::ATTR_NAME_CONTROLLER_MANUFACTURING_DATA_FORMAT,
                            page.bOEMID == 1 ? names::ATTR_VALUE_CONTROLLER_MANUFACTURING_DATA_FORMAT_OEM1
                                             : names::ATTR_VALUE_CONTROLLER_MANUFACTURING_DATA_FORMAT_DEFAULT);
}

}  // namespace Operations
