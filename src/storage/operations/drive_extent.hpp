// Where the data of a logical drive lies on each of its drives.
#pragma once

#include "base/payloads.hpp"
#include "storage/schema/storage_system.hpp"

namespace Operations {

/// The number of blocks in a field of 32 bits. One that doesn't fit stands in a longer field, if the device has that.
constexpr std::uint64_t blocks_in(le32 field, le64 longer, bool hasLonger = true) {
  return hasLonger && field == 0xFFFFFFFF ? longer.value() : field.value();
}

/// In blocks.
struct DriveExtent {
  std::uint64_t offset, length;
};

inline DriveExtent extent_on_each_drive(Core::Device& belowController,
                                        const payload::LOGICAL_DRIVE_CONFIG& configuration) {
  const bool extended =
      Schema::controllerHas(belowController, names::ATTR_NAME_GREATER_THAN_2TIB_PHYSICAL_DRIVES_SUPPORTED);
  return {blocks_in(configuration.dwDataOffset, configuration.qwExtendedOffsetToData, extended),
          blocks_in(configuration.dwBlocksPerDrive, configuration.qwExtendedBlocksPerDrive, extended)};
}

}  // namespace Operations
