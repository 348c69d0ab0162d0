// What a drive that no RAID controller stands before tells of itself.
#pragma once

#include "storage/command/scsi_commands.hpp"
#include "storage/schema/non_kestroarray_physical_drive.hpp"

namespace Operations {

/// Has a drive or processor answer what it is, without which it isn't found. False when it doesn't.
bool identify(ConcreteSCSIDevice& device, SCSIIdentify& inquiry);

// Each is false when the drive can't be said to be there.

/// By SCSI commands, which SATA drives behind SAS adapters understand too.
bool readSasDrive(Schema::NonKestroArrayPhysicalDrive& drive);
bool readSataDrive(Schema::NonKestroArrayPhysicalDrive& drive);
/// The adapter, which is the drive's own, learns by which road the drive answers.
bool readNvmeDrive(Core::Device& adapter, Schema::NonKestroArrayPhysicalDrive& drive);

}  // namespace Operations
