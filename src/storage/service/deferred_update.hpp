// Firmware for a drive that its controller keeps until the next reboot.
#pragma once

#include "storage/operations/operation.hpp"
#include "storage/schema/physical_drive.hpp"

namespace Operations {

/// Asks the controller which package it holds for the drive, and logs the answer.
OperationReturn verify(Schema::PhysicalDrive& drive);

}  // namespace Operations
