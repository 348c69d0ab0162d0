// What a drive that no RAID controller stands before tells of itself.
#pragma once

#include "storage/schema/non_kestroarray_physical_drive.hpp"

namespace Operations {

// Each is false when the drive can't be said to be there.

/// By SCSI commands, which SATA drives behind SAS adapters understand too.
bool readSasDrive(Schema::NonKestroArrayPhysicalDrive& drive);
bool readSataDrive(Schema::NonKestroArrayPhysicalDrive& drive);
/// The adapter, which is the drive's own, learns by which road the drive answers.
bool readNvmeDrive(Core::Device& adapter, Schema::NonKestroArrayPhysicalDrive& drive);

}  // namespace Operations
