// The record by which a controller is told to make a logical drive: what whoever fills it in has to heed.
#pragma once

#include "base/local_time.hpp"
#include "storage/schema/array.hpp"
#include "storage/schema/array_controller.hpp"

namespace Schema {

/// The largest size that a logical drive can have, in blocks.
struct UserSize {
  std::uint64_t totalBlocks;
  std::uint16_t divisor, multiplier;  ///< by drives: all of them, and those that hold data
  std::uint16_t granule;              ///< blocks by which the size on a drive grows
  std::uint8_t sectorsPerTrack;
  bool isUncapped, isBootLimited, clampToBoot;
};
std::uint64_t MaxUserSize(const UserSize& size);

void SetDriveParameterTable(payload::DRIVE_PARAM_TABLE& table, std::uint8_t heads, std::uint8_t sectorsPerTrack,
                            std::uint16_t cylinders);

/// Where the data begins on each drive, in blocks. False for an offset that the controller can't handle.
bool SetDataOffset(Core::Device& belowController, payload::LOGICAL_DRIVE_CONFIG& configuration, std::uint64_t offset);

/// Marks the record with what its reader has to know to understand it.
void Stamp(const ArrayController& controller, payload::LOGICAL_DRIVE_CONFIG& configuration);

// Of a new logical drive: its signature, and when it was made. Both are 0 when the machine can't tell the time.
std::uint32_t GenerateSignature(std::uint16_t number, const std::tm& now = local_time());
std::uint32_t GenerateBackupTimestamp(const std::tm& now = local_time());

/// Whether the host uses what it sees of the logical drive.
bool isLogicalDriveInUse(const LogicalDrive& drive);

}  // namespace Schema
