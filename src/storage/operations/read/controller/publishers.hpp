// What the read of a RAID controller publishes, topic by topic. None of this changes the result of the read, also when
// a publisher asks the controller for more.
#pragma once

#include "storage/operations/read/controller/controller_replies.hpp"

namespace Operations {

// What the controller is (identity.cpp).
void publishIdentifyInfo(const ControllerReplies& replies);

// What it can do (features.cpp), with its power modes (power_mode.cpp), the ways to it that don't lead through the host
// (out_of_band.cpp) and the drives whose keys it holds (managed_drives.cpp).
void publishControllerFeatureInfo(const ControllerReplies& replies);
void publishPowerMode(const ControllerReplies& replies);
void publishOOBSupport(const ControllerReplies& replies);
void publishOOBInfo(Schema::ArrayController& controller);
void publishManagedSEDInfo(const ControllerReplies& replies);

// Encryption by the controller (encryption.cpp), with what it has to be asked for (encryption_queries.cpp).
void publishEncryptionInfo(const ControllerReplies& replies);
void publishEncryptionQueries(const ControllerReplies& replies);

// Whether it makes arrays of its drives or passes them on (controller_mode.cpp). On a controller that can do both, its
// ports decide.
void publishControllerAndHBAModeInfo(const ControllerReplies& replies);
void publishPortModeInfo(Schema::ArrayController& controller, const payload::SUBSYSTEM_PARAMETERS& subsystem);

// Its cache: state and batteries (cache_status.cpp), with the sizes (cache_size.cpp); what backs it (backup_power.cpp).
// `usable`: the controller has a cache and can work with it.
void publishAcceleratorInfo(const ControllerReplies& replies, const payload::CACHE_CONFIG_STATUS& cache,
                            const payload::SUBSYSTEM_PARAMETERS& subsystem);
void publishCacheSizeInfo(const ControllerReplies& replies, const payload::CACHE_CONFIG_STATUS& cache, bool usable);
void publishGreenBackupInfo(const ControllerReplies& replies, const payload::CACHE_CONFIG_STATUS& cache);

// How it is set up (parameters.cpp).
void publishParameterInfo(const ControllerReplies& replies, const payload::CONTROLLER_PARAMETERS& parameters,
                          const payload::SUBSYSTEM_PARAMETERS& subsystem);

}  // namespace Operations
