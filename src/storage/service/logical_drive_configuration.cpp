#include "storage/service/logical_drive_configuration.hpp"

#include <algorithm>
#include <numeric>

#include "storage/schema/raid_layout.hpp"
#include "storage/schema/storage_system.hpp"

namespace Schema {

namespace {

using Configuration = payload::LOGICAL_DRIVE_CONFIG;

constexpr std::uint32_t MAX_LOGICAL_DRIVE_BOUNDARY = 0xFFFFFFFF;  ///< the most blocks that 32 bits can count
constexpr std::uint16_t MAX_CYLINDERS = 0xFFFF;
constexpr unsigned most_heads = 255;

/// Whether the data takes more of a drive than 32 bits can address.
bool isGreaterThan2TiBPDDriveRequired(const Configuration& configuration, const DriveMap& drives) {
  const unsigned data_drives =
      CalcTransformationStripeMultiplier({.level = std::string(faultTolerance(configuration)),
                                          .drives = static_cast<unsigned>(drives.size()),
                                          .parityGroups = configuration.bNumberOfParityGroups});
  if (data_drives == 0) return false;
  if (configuration.qwExtendedOffsetToData > MAX_LOGICAL_DRIVE_BOUNDARY) return true;
  const std::uint64_t strip = configuration.wDistributionBlocks, full_stripe = strip * data_drives;
  if (strip == 0) return false;
  const payload::DRIVE_PARAM_TABLE& geometry = configuration.logicalDriveParamTable;
  const std::uint64_t blocks =
      geometry.wMaxCylinders < MAX_CYLINDERS
          ? std::uint64_t{geometry.wMaxCylinders} * geometry.bMaxHeads * geometry.bSectorsPerTrack
          : configuration.qwBigBlocksInLogicalDrive.value();
  const std::uint64_t rest = blocks / strip % data_drives != 0 ? strip : blocks % strip;
  return blocks / full_stripe * strip + rest > MAX_LOGICAL_DRIVE_BOUNDARY;
}

/// How new a reader has to be. What the controller can do decides first.
std::uint8_t feature_level(const ArrayController& controller, const Configuration& configuration) {
  constexpr std::pair<std::string_view, std::uint8_t> features[] = {
      {names::ATTR_NAME_DRIVE_WRITE_CACHE_POLICY_SUPPORT, 20},
      {names::ATTR_NAME_SSD_CACHING_CONFIG_CACHE_LINE_SUPPORTED, 19},
      {names::ATTR_NAME_CONTROLLER_SUPPORTS_NVME_CONFIGURATION, 18},
      {names::ATTR_NAME_4K_RAID_SUPPORTED, 17},
  };
  for (const auto& [feature, level] : features)
    if (controller.hasAttributeAndIsTrue(feature)) return level;

  const Reply<Configuration> record(bytes_of(configuration));
  const std::uint16_t units = controller.maxPhysicalUnits();
  const DriveMap drives =
      driveMap<&Configuration::pbBigDriveAssignmentMap, &Configuration::wOffsetToExtendedDriveAssignmentMap>(record,
                                                                                                             units);
  const DriveMap spares =
      driveMap<&Configuration::pbBigSpareAssignmentMap, &Configuration::wOffsetToExtendedSpareAssignmentMap>(record,
                                                                                                             units);
  const std::uint64_t blocks = configuration.qwBigBlocksInLogicalDrive;
  const unsigned properties = configuration.bKVTScratchPadLogicalDriveProperty, flags = configuration.bMoreUnitFlags;
  const payload::DRIVE_PARAM_TABLE& geometry = configuration.logicalDriveParamTable;
  if (configuration.bLUCacheWritePolicy == 3) return 16;
  if (configuration.bKVTScratchPadVolumeAlignExponent != 0) return 15;
  if (controller.hasAttributeAndIsTrue(names::ATTR_NAME_ENCRYPTION_SUPPORTED)) return 15;
  if (flags & 0x08) return 14;
  if (properties & 0x04 || flags & 0x01) return 13;
  if (properties & 0x02 || configuration.bFastParityInitialization & 0x01) return 11;
  if (isGreaterThan2TiBPDDriveRequired(configuration, drives)) return 10;
  if (blocks > MAX_LOGICAL_DRIVE_BOUNDARY) return 9;
  if (blocks != 0 && geometry.bSectorsPerTrack == 32 && geometry.wMaxCylinders == MAX_CYLINDERS) return 8;
  if (spares.size() > 1) return 7;
  return blocks != 0 ? 5 : 4;
}

}  // namespace

std::uint64_t MaxUserSize(const UserSize& size) {
  if (size.divisor == 0 || size.granule == 0 || size.sectorsPerTrack == 0) return 0;
  const std::uint64_t on_each = size.totalBlocks / size.divisor, rest = on_each % size.granule,
                      cylinder = std::uint64_t{size.sectorsPerTrack} * most_heads,
                      boot_boundary = cylinder * MAX_CYLINDERS;
  const bool can_boot = size.sectorsPerTrack == 32 || size.sectorsPerTrack == 63;
  std::uint64_t blocks = (on_each - rest) * size.multiplier + rest;
  if (can_boot && blocks < boot_boundary) blocks -= blocks % cylinder;
  if (size.isUncapped) return blocks;
  blocks = std::min<std::uint64_t>(blocks, MAX_LOGICAL_DRIVE_BOUNDARY);
  const bool is_clamped = !size.isBootLimited || (can_boot && size.clampToBoot);
  return is_clamped ? std::min(blocks, boot_boundary) : blocks;
}

void SetDriveParameterTable(payload::DRIVE_PARAM_TABLE& table, std::uint8_t heads, std::uint8_t sectorsPerTrack,
                            std::uint16_t cylinders) {
  table.wMaxCylinders = table.wLandingZone = cylinders;
  table.bMaxHeads = heads;
  table.bSectorsPerTrack = sectorsPerTrack;
  table.bDriveControl = heads > 8 ? 8 : 0;
  table.wPreCompCylinder = 0xFFFF;
  table.bChecksum = 0;  // with it, the bytes add up to 0
  const auto bytes = bytes_of(table);
  table.bChecksum = static_cast<std::uint8_t>(-std::accumulate(bytes.begin(), bytes.end(), 0));
}

bool SetDataOffset(Core::Device& belowController, Configuration& configuration, std::uint64_t offset) {
  constexpr std::uint32_t too_large = 0xFFFFFFFF;
  const bool extended = controllerHas(belowController, names::ATTR_NAME_GREATER_THAN_2TIB_PHYSICAL_DRIVES_SUPPORTED);
  if (offset > too_large && !extended) return false;
  configuration.dwDataOffset = static_cast<std::uint32_t>(std::min<std::uint64_t>(offset, too_large));
  if (offset >= too_large && extended) configuration.qwExtendedOffsetToData = offset;
  return true;
}

void Stamp(const ArrayController& controller, Configuration& configuration) {
  configuration.bKVTScratchPadGUIMajorVer = 0;
  configuration.bKVTScratchPadGUIMinorVer = 0;
  configuration.bKVTScratchPadGUIOptions = 8;
  configuration.bKVTScratchPadConfigModMajorVer = feature_level(controller, configuration);
}

std::uint32_t GenerateSignature(std::uint16_t number, const std::tm& now) {
  if (now.tm_mday == 0) return 0;
  return (number & 0x3Fu) << 26 | now.tm_mon << 22 | now.tm_mday << 17 | now.tm_hour << 12 | now.tm_min << 6 |
         now.tm_sec;
}

std::uint32_t GenerateBackupTimestamp(const std::tm& now) {
  if (now.tm_mday == 0) return 0;
  return (now.tm_year + 1900u) << 20 | (now.tm_mon + 1) << 16 | now.tm_mday << 11 | now.tm_hour << 6 | now.tm_min;
}

bool isLogicalDriveInUse(const LogicalDrive& drive) {
  return std::ranges::any_of(drive.getAssociation(names::ASSOCIATION_STORAGE_VOLUME_DEVICE), [](const auto& volume) {
    return volume->hasAttributeAndIsTrue(names::ATTR_NAME_VOLUME_IN_USE);
  });
}

}  // namespace Schema
