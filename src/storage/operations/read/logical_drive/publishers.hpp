// What the read of a logical drive publishes, topic by topic, in the order in which one builds on another.
#pragma once

#include "storage/operations/operation.hpp"
#include "storage/schema/array.hpp"

namespace Operations {

using Configuration = payload::LOGICAL_DRIVE_CONFIG;
using Status = payload::LOGICAL_DRIVE_STATUS;

// What it is (identity.cpp), how large it is and how its data is laid out (layout.cpp).
void publishIdentity(Schema::LogicalDrive& drive, const Configuration& configuration);
void publishSizeInfo(Schema::LogicalDrive& drive, const Configuration& configuration);
void publishStripeInfo(Schema::LogicalDrive& drive, const Configuration& configuration);

// What makes it faster: a cache, or solid-state drives (accelerator.cpp). Its status builds on that.
void publishAcceleratorInfo(Schema::LogicalDrive& drive, const Configuration& configuration);

// How it is, and how far a rebuild, an expansion or an encryption has come (status.cpp), with its spares (spares.cpp).
void publishStatusInfo(Schema::LogicalDrive& drive, const Reply<Status>& status);
void publishSpareInfo(Schema::LogicalDrive& drive, const Status& status);
/// Only its status, and the progress of a rebuild or an expansion, which is returned as well.
Core::AttributeSource publishProgress(Schema::LogicalDrive& drive, const Reply<Status>& status);
/// Nothing when the total isn't known. With more left than that there is no progress so far.
std::optional<double> percentDone(std::uint64_t total, std::uint64_t left);

// How far an erase of it is (erase.cpp). Its status says that there is one.
void publishEraseProgress(Schema::LogicalDrive& drive);

// How the controller looks it over, and whether it holds the keys of its drives (surface.cpp).
void publishSurfaceInfo(Schema::LogicalDrive& drive, const Reply<payload::SURFACE_STATUS>& surface);
void publishManagedSEDVolumeInfo(Schema::LogicalDrive& drive, const Status& status);

/// Whether it holds data, caches others, or is one half of a mirror that was split (mirror.cpp). This needs all logical
/// drives of the controller read.
void publishLogicalDriveType(Schema::LogicalDrive& drive);
/// The other half of a mirror that was split; null when there is none.
std::shared_ptr<Schema::LogicalDrive> mirrorPeerLogicalDriveFinder(Schema::LogicalDrive& drive);
/// Whether two logical drives of the controller are still the halves of one mirror.
bool isSplitMirrorSibling(const Core::AttributeSource& controller, const Schema::LogicalDrive& drive,
                          const Schema::LogicalDrive& other);

}  // namespace Operations
