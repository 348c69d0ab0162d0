// The commands of RAID controllers, a row each: the opcode, the payload, what the command is addressed to, the index
// that selects one of several commands with the same opcode, and the command's time limit.
#pragma once

#include <cstddef>
#include <optional>
#include <type_traits>

#include "base/payloads.hpp"
#include "base/search_gaps.hpp"

/// Where the number of what a command is about goes: the index fills the bytes 2 to 5 of the command block, the low
/// byte of the drive number byte 1 and its high byte byte 9.
struct BMICAddress {
  std::uint32_t index = 0;
  std::uint16_t driveNumber = 0;
};

struct ControllerAddress : BMICAddress {
  ControllerAddress(std::uint32_t parameter = 0) : BMICAddress{parameter, 0} {}
};
struct PhysicalDriveAddress : BMICAddress {
  /// The parameter has 24 bits.
  PhysicalDriveAddress(std::uint16_t drive, std::uint32_t parameter = 0)
      : BMICAddress{(drive & 0xFFu) << 24 | parameter, static_cast<std::uint16_t>(drive & 0xFF00)} {}

  unsigned number() const { return driveNumber | index >> 24; }
};
struct LogicalDriveAddress : BMICAddress {
  LogicalDriveAddress(std::uint16_t drive) : BMICAddress{0, drive} {}
};
/// The part of the cache that solid-state drives lend the controller, and a logical drive in it.
struct DriveCacheAddress : BMICAddress {
  DriveCacheAddress() : BMICAddress{0, 1} {}
};
struct CachedDriveAddress : BMICAddress {
  /// The parameter goes into the upper 16 bits of the index.
  CachedDriveAddress(std::uint16_t drive, std::uint16_t parameter = 0)
      : BMICAddress{std::uint32_t{parameter} << 16 | drive, 1} {}
};

/// 0 leaves the limit to the driver: 30 seconds for the older ones, none that is known for the native ones.
struct Seconds {
  std::uint32_t count = 0;
};

template <std::uint8_t Opcode, MadeOfBytes T, class Target = ControllerAddress, std::uint32_t Index = 0,
          Seconds TimeLimit = Seconds{}>
struct BMICTrait {
  using Payload = T;
  using Address = Target;
  static constexpr std::uint8_t opcode = Opcode;
  static constexpr std::uint32_t index = Index;
  static constexpr Seconds timeLimit = TimeLimit;
};

template <std::uint8_t Opcode, class T = payload::NO_PAYLOAD, std::uint32_t Index = 0, Seconds TimeLimit = Seconds{}>
using ControllerTrait = BMICTrait<Opcode, T, ControllerAddress, Index, TimeLimit>;
template <std::uint8_t Opcode, class T, std::uint32_t Index = 0, Seconds TimeLimit = Seconds{}>
using PhysicalDriveTrait = BMICTrait<Opcode, T, PhysicalDriveAddress, Index, TimeLimit>;
template <std::uint8_t Opcode, class T, std::uint32_t Index = 0, Seconds TimeLimit = Seconds{}>
using LogicalDriveTrait = BMICTrait<Opcode, T, LogicalDriveAddress, Index, TimeLimit>;
template <std::uint8_t Opcode, class T, std::uint32_t Index = 0, Seconds TimeLimit = Seconds{}>
using CachedDriveTrait = BMICTrait<Opcode, T, CachedDriveAddress, Index, TimeLimit>;

// The controller.
using IdentifyControllerTrait = ControllerTrait<0x11, payload::IDENTIFY_CONTROLLER>;
using SetMaintenanceTrait = ControllerTrait<0x16, payload::MAINTENANCE_OPERATION>;
using SenseMaintenanceTrait = ControllerTrait<0x17, payload::MAINTENANCE_OPERATION>;
using SenseEncryptionBootPasswordStatusTrait = ControllerTrait<0x1E, payload::ENCRYPTION_BOOT_PASSWORD_STATUS, 6>;
using SenseEncryptionBootStatusTrait = ControllerTrait<0x1E, payload::ENCRYPTION_BOOT_STATUS, 8>;
using SenseEncryptionFeaturesAttributesTrait = ControllerTrait<0x1E, payload::ENCRYPTION_AVAILABLE_FEATURES, 13>;
using SenseEncryptionIKEKStatusTrait = ControllerTrait<0x1E, payload::ENCRYPTION_IKEK_STATUS, 7>;
using SenseEncryptionKeyManagerStatusTrait = ControllerTrait<0x1E, payload::ENCRYPTION_KEY_MANAGER_STATUS, 10>;
using SenseEncryptionLocalKEKCacheAttributesTrait =
    ControllerTrait<0x1E, payload::ENCRYPTION_LOCAL_KEK_CACHE_ATTRIBUTES, 1>;
using SenseEncryptionPasswordStatusTrait = ControllerTrait<0x1E, payload::ENCRYPTION_PASSWORD_STATUS, 9>;
using SetEncryptionRecoveryParamsTrait = ControllerTrait<0x1E, payload::ENCRYPTION_PASSWORD_RECOVERY_PARAMS, 3>;
using ReadDeferredUpdateTrait = ControllerTrait<0x26, payload::ZEPHAL_DDFF_CHUNK>;
using SoftResetControllerTrait = ControllerTrait<0x40>;
using NVRAMPassThroughTrait = ControllerTrait<0x46, payload::NVRAM_PASS_THROUGH_PAYLOAD>;
using SenseExpansionAbilityTrait = ControllerTrait<0x59, payload::SENSE_EXPANSION_ABILITY>;
using SenseFeaturePagesTrait = ControllerTrait<0x61, payload::SENSE_FEATURE, 0xFFFF0000>;
using SetControllerParametersTrait = ControllerTrait<0x63, payload::CONTROLLER_PARAMETERS>;
using SenseControllerParametersTrait = ControllerTrait<0x64, payload::CONTROLLER_PARAMETERS>;
using SenseBusParametersTrait = ControllerTrait<0x65, payload::SENSE_BUS_PARAMETERS>;
using SenseSubsystemInformationTrait = ControllerTrait<0x66, payload::SUBSYSTEM_PARAMETERS>;
using FlashFBWCTrait = ControllerTrait<0x6C, payload::FLASH_FBWC_PAYLOAD>;
using FlashGreldBackplaneTrait = ControllerTrait<0x6C, payload::READ_WRITE_BUFFER, 0x20000>;
using SenseSurfaceStatusTrait = ControllerTrait<0x70, payload::SURFACE_STATUS>;
using SenseMNPStatusTrait = ControllerTrait<0x72, payload::MNP_STATUS>;
using SenseSensorInfoTrait = ControllerTrait<0x78, payload::SENSOR_INFO>;
using SenseI2CInfoTrait = ControllerTrait<0x80, payload::I2C_INFO, 0x10000>;
using SenseMCTPInfoTrait = ControllerTrait<0x80, payload::MCTP_INFO, 0x20000>;
using SenseOOBMessageInterfaceTrait = ControllerTrait<0x80, payload::OOB_MESSAGE_INTERFACE, 0x60000>;
using SenseBPDiscoveryProtocolGetCurrentTrait = ControllerTrait<0x83, payload::BP_DISCOVERY_PROTOCOL_DATA>;
using SenseBPDiscoveryProtocolGetNextRebootTrait = ControllerTrait<0x83, payload::BP_DISCOVERY_PROTOCOL_DATA, 1>;
using SenseBPDiscoveryProtocolGetDefaultsTrait = ControllerTrait<0x83, payload::BP_DISCOVERY_PROTOCOL_DATA, 3>;
using PauseBackgroundActivityTrait = ControllerTrait<0x98>;
using ResumeBackgroundActivityTrait = ControllerTrait<0x99>;
using PerformDeviceManagementTrait = ControllerTrait<0x9A, payload::PERFORM_DEVICE_MANAGEMENT_BUFFER>;
using SetControllerCacheConfigStatusTrait = ControllerTrait<0xC0, payload::CACHE_CONFIG_STATUS>;
using SenseControllerCacheConfigStatusTrait = ControllerTrait<0xC1, payload::CACHE_CONFIG_STATUS>;
using CollectBufferTrait = ControllerTrait<0xD2, payload::COLLECT_BUFFER_PAYLOAD>;
using FreeCollectedBufferTrait = ControllerTrait<0xD3>;
using SenseOFAInitiateStatusTrait = ControllerTrait<0xD4, payload::OFA_INITIATE_STATUS_DATA, 3>;
using SenseOFAValidateTrait = ControllerTrait<0xD4, payload::OFA_RESPONSE_DATA, 1>;
using SetOFAAbortTrait = ControllerTrait<0xD4, payload::OFA_ABORT_DATA, 4>;
using SetOFAInitiateTrait = ControllerTrait<0xD4, payload::OFA_INITIATE_DATA, 2>;
using SetOFASoftResetTrait = ControllerTrait<0xD4, payload::OFA_RESPONSE_DATA, 5>;
using EraseDriveTrait = ControllerTrait<0xE4, payload::ERASE_STATE>;
using SenseDriveEraseProgressTrait = ControllerTrait<0xE5, payload::ERASE_STATE>;
using SenseManagedSEDControllerPasswordTrait = ControllerTrait<0xE8, payload::SED_CONTROLLER_PASSWORD_STATUS, 1>;
using SenseManagedSEDManagedmentStatusTrait = ControllerTrait<0xE8, payload::SED_MANAGEMENT_STATUS, 2>;
using SenseManagedSEDMasterKeyIdentifierTrait = ControllerTrait<0xE8, payload::SED_MASTER_KEY_IDENTIFIER, 4>;
using GetTotalBoardPowerTrait = ControllerTrait<0xED, payload::TOTAL_BOARD_POWER>;
using GetDefaultPowerModeTrait = ControllerTrait<0xEE, payload::GET_DEFAULT_POWER_MODE, 3>;
using GetPowerModeTrait = ControllerTrait<0xEE, payload::GET_POWER_MODE, 1>;
using FlashControllerFirmwareTrait = ControllerTrait<0xF7, payload::NO_PAYLOAD, 0, Seconds{240}>;
using FlashControllerFirmwareTofuTrait = ControllerTrait<0xF7, payload::NO_PAYLOAD, 2, Seconds{240}>;
using ToggleActiveRomTrait = ControllerTrait<0xFC>;

// A physical drive.
using IdentifyPhysicalDriveTrait = PhysicalDriveTrait<0x15, payload::PHYSICAL_DRIVE_STATUS>;
using SenseDeferredUpdateStatusTrait = PhysicalDriveTrait<0x27, payload::SENSE_DEFERRED_UPDATE_STATUS>;
using WriteDeferredUpdateTrait = PhysicalDriveTrait<0x36, payload::ZEPHAL_DDFF_FIXED>;
using SetDeferredUpdateStatusTrait = PhysicalDriveTrait<0x37, le32>;
using FlashDriveKestroCarrierTrait = PhysicalDriveTrait<0x6C, payload::FLASH_DRIVE_KESTRO_CARRIER_PAYLOAD, 0x10000>;
using ExtendedDriveDataTrait = PhysicalDriveTrait<0x84, payload::EXTENDED_DRIVE_DATA, 1>;
using PassThroughSpecialInquiryTrait = PhysicalDriveTrait<0x92, payload::PASS_THROUGH_SPECIAL_INQUIRY>;
using SenseMNPStatisticsTrait = PhysicalDriveTrait<0xA0, payload::SENSE_MNP_STATISTICS, 0x200>;

// A logical drive.
using IdentifyLogicalDriveTrait = LogicalDriveTrait<0x10, payload::IDENTIFY_LOGICAL_DRIVE>;
using SenseLogicalDriveStatusTrait = LogicalDriveTrait<0x12, payload::LOGICAL_DRIVE_STATUS>;
/// The first block, `Block` being as long as the logical drive's blocks are.
template <class Block>
using ReadLogicalDriveTrait = LogicalDriveTrait<0x20, Block>;
template <class Block>
using WriteLogicalDriveTrait = LogicalDriveTrait<0x30, Block>;
using SenseLogicalDriveConfigurationTrait = LogicalDriveTrait<0x50, payload::LOGICAL_DRIVE_CONFIG>;
using SetLogicalDriveConfigurationTrait = LogicalDriveTrait<0x51, payload::LOGICAL_DRIVE_CONFIG>;
using SenseOriginalLogicalDriveConfigurationTrait = LogicalDriveTrait<0x55, payload::LOGICAL_DRIVE_CONFIG>;
using MirrorDrivePairInfoTrait = LogicalDriveTrait<0x5D, payload::MIRROR_DRIVE_PAIR_INFO>;

// A logical drive in the cache, and the cache itself.
using SetSSDCacheLUNTrait = CachedDriveTrait<0xC0, payload::LU_CACHE_CREATE>;
using SenseControllerCacheConfigSettingsTrait = CachedDriveTrait<0xC1, payload::LU_CACHE_SENSE>;
using SenseControllerCacheConfigStatisticsTrait = CachedDriveTrait<0xC1, payload::LU_CACHE_STATS, 0x10000>;
using SenseControllerCacheRamInfoTrait = BMICTrait<0xC1, payload::LU_CACHE_RAM_INFO, DriveCacheAddress, 0x30000>;

template <class Trait, class... Others>
inline constexpr bool isOneOf = (std::is_same_v<Trait, Others> || ...);

/// How many bytes every such answer has, that of the oldest controller too: one that ends before them is none. It
/// reaches as far as the version that a controller runs and the length of what it tells, or the model, the firmware and
/// the state of a drive.
template <class Trait>
constexpr std::size_t leastAnswer() {
  if constexpr (isOneOf<Trait, IdentifyControllerTrait>)
    return offsetof(payload::IDENTIFY_CONTROLLER, sVendorID);
  else if constexpr (isOneOf<Trait, SenseFeaturePagesTrait>)
    return sizeof(payload::SENSE_FEATURE_STARTING_HEADER);
  else if constexpr (isOneOf<Trait, IdentifyPhysicalDriveTrait>)
    return offsetof(payload::PHYSICAL_DRIVE_STATUS, bSCSILun);
  else
    return 0;
}

/// How many bytes are asked for. The two questions about power modes, which have one opcode, ask for as many.
template <class Trait>
constexpr std::size_t wantedAnswer() {
  return isOneOf<Trait, GetDefaultPowerModeTrait> ? sizeof(GetPowerModeTrait::Payload)
                                                  : sizeof(typename Trait::Payload);
}

/// What the search for devices may miss while the controller leaves the question open. Nothing, where it is about a
/// detail.
template <class Trait>
constexpr std::optional<unsigned> hiddenWithout() {
  if constexpr (isOneOf<Trait, IdentifyControllerTrait, SenseSubsystemInformationTrait,
                        SenseControllerCacheConfigStatusTrait, SenseControllerParametersTrait, SenseSurfaceStatusTrait,
                        SenseMNPStatusTrait, SenseLogicalDriveStatusTrait, SenseLogicalDriveConfigurationTrait,
                        SenseOriginalLogicalDriveConfigurationTrait>)
    return unseen::all;
  else if constexpr (isOneOf<Trait, SenseBusParametersTrait>)
    return unseen::drives | unseen::processors;
  else if constexpr (isOneOf<Trait, IdentifyPhysicalDriveTrait, PassThroughSpecialInquiryTrait>)
    return unseen::only_itself;
  else
    return std::nullopt;
}
