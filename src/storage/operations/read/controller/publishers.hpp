// What the read of a RAID controller publishes, topic by topic. None of this changes the result of the read, also when
// a publisher asks the controller for more.
#pragma once

#include "storage/operations/read/controller/controller_replies.hpp"

namespace Operations {

// What the controller is (identity.cpp), with its place in the machine and its temperatures (subsystem.cpp).
void publishModelInfo(Schema::ArrayController& controller);
void publishFirmwareVersion(const ControllerReplies& replies);
void publishIdentifyInfo(const ControllerReplies& replies);
void publishProductInfo(const ControllerReplies& replies);
void publishSubsystemSystemInfo(const ControllerReplies& replies, const payload::SUBSYSTEM_PARAMETERS& subsystem);
void publishBackupPowerType(const ControllerReplies& replies, const payload::CACHE_CONFIG_STATUS& cache,
                            const payload::SUBSYSTEM_PARAMETERS& subsystem);

// Whether it is fit for use (health.cpp). False when it is in a state in which nothing more can be said of it.
bool publishHealth(const ControllerReplies& replies);

// Why the host has to be rebooted (reboot.cpp).
void publishRebootStatus(const ControllerReplies& replies);

// What it can do (features.cpp), with its power modes (power_mode.cpp), the ways to it that don't lead through the host
// (out_of_band.cpp), firmware that it takes over while it works (activation.cpp), the drives whose keys it holds
// (managed_drives.cpp) and its wiring (connectivity.cpp).
void publishExpansionAbility(const ControllerReplies& replies);
void publishControllerFeatureInfo(const ControllerReplies& replies);
void publishPowerMode(const ControllerReplies& replies);
void publishOOBSupport(const ControllerReplies& replies);
void publishOOBInfo(Schema::ArrayController& controller);
void publishOFAStatusInfo(const ControllerReplies& replies);
void publishManagedSEDInfo(const ControllerReplies& replies);
void publishConnectivityInfo(const ControllerReplies& replies);

// Encryption by the controller (encryption.cpp), with what it has to be asked for (encryption_queries.cpp).
void publishEncryptionInfo(const ControllerReplies& replies);
void publishEncryptionQueries(const ControllerReplies& replies);

// What it can tell of its drives and do with them (drive_support.cpp), which arrays it makes of them (raid_support.cpp)
// and what it does with both beside its work (background.cpp).
void publishPhysicalDriveInfo(const ControllerReplies& replies);
void publishRAIDSupport(const ControllerReplies& replies);
void publishBackgroundInfo(const ControllerReplies& replies);

// Whether it makes arrays of its drives or passes them on (controller_mode.cpp). On a controller that can do both, its
// ports decide.
void publishControllerAndHBAModeInfo(const ControllerReplies& replies);
/// Whether its settings tell what it will be after the next reboot.
bool hasNextMode(const Schema::ArrayController& controller);
void publishNextModeInfo(const ControllerReplies& replies, const payload::CONTROLLER_PARAMETERS& parameters);
void publishPortModeInfo(Schema::ArrayController& controller, const payload::SUBSYSTEM_PARAMETERS& subsystem);

// Its cache: state and batteries (cache_status.cpp), with the sizes (cache_size.cpp); what backs it (backup_power.cpp);
// the solid-state drives that can add to it (ssd_caching.cpp).
// `usable`: the controller has a cache and can work with it.
void publishAcceleratorInfo(const ControllerReplies& replies, const payload::CACHE_CONFIG_STATUS& cache,
                            const payload::SUBSYSTEM_PARAMETERS& subsystem);
void publishCacheSizeInfo(const ControllerReplies& replies, const payload::CACHE_CONFIG_STATUS& cache, bool usable);
void publishLUCacheSupport(const ControllerReplies& replies);
void publishGreenBackupInfo(const ControllerReplies& replies, const payload::CACHE_CONFIG_STATUS& cache);

// How it is set up (parameters.cpp), with the write caches of its drives (drive_write_cache.cpp).
void publishParameterInfo(const ControllerReplies& replies, const payload::CONTROLLER_PARAMETERS& parameters,
                          const payload::SUBSYSTEM_PARAMETERS& subsystem);
void publishDriveWriteCache(const ControllerReplies& replies, const payload::CONTROLLER_PARAMETERS& parameters);

// How it looks for errors on its drives while they are idle (surface_analysis.cpp).
void publishSurfaceStatusInfo(const ControllerReplies& replies, const payload::SURFACE_STATUS& surface);
void publishMNPStatusInfo(const ControllerReplies& replies, const payload::MNP_STATUS& status);

// Which logical drives it makes (raid_levels.cpp).
/// RAID levels, and below each the sizes that a stripe can have. A controller that passes its drives on offers none.
Core::Capability getRaidCapability(Core::Device& device);

// What it has made of its drives (drive_counts.cpp). This needs all below it read.
void publishDriveTypeCounts(Schema::ArrayController& controller);

}  // namespace Operations
