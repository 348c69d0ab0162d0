// Where the data of a logical drive lies on each of its drives.
#pragma once

#include "base/payloads.hpp"
#include "storage/schema/storage_system.hpp"

namespace Operations {

/// In blocks.
struct DriveExtent {
  std::uint64_t offset, length;
};

/// The fields have 32 bits. Controllers that know larger drives have longer ones for what doesn't fit.
inline DriveExtent extent_on_each_drive(Core::Device& belowController,
                                        const payload::LOGICAL_DRIVE_CONFIG& configuration) {
  constexpr std::uint32_t too_large = 0xFFFFFFFF;
  const bool extended =
      Schema::controllerHas(belowController, names::ATTR_NAME_GREATER_THAN_2TIB_PHYSICAL_DRIVES_SUPPORTED);
  const auto blocks = [&](le32 value, le64 longer) {
    return extended && value == too_large ? longer.value() : std::uint64_t{value};
  };
  return {blocks(configuration.dwDataOffset, configuration.qwExtendedOffsetToData),
          blocks(configuration.dwBlocksPerDrive, configuration.qwExtendedBlocksPerDrive)};
}

}  // namespace Operations
