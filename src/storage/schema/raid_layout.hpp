// How a logical drive spreads its data over its drives, and what follows from that.
#pragma once

#include "storage/schema/array.hpp"

namespace Schema {

struct RaidLayout {
  std::string level;  ///< a value of ATTR_NAME_RAID
  unsigned drives;
  unsigned parityGroups = 0;  ///< of RAID 50 and 60
};

/// The RAID level, by the codes of its controller. Empty when it isn't known.
std::string_view faultTolerance(const payload::LOGICAL_DRIVE_CONFIG& configuration);
/// Of a logical drive that has been read.
RaidLayout layoutOf(const LogicalDrive& drive);

bool isDriveCountValidFor(const RaidLayout& layout);

// How many stripes of one drive a full stripe has: with those that protect the data, without them, and without them
// over all parity groups, as the controller needs it in its memory to change the layout.
unsigned CalcFullStripeMultiplier(const RaidLayout& layout);
unsigned CalcUserFullStripeMultiplier(const RaidLayout& layout);
unsigned CalcTransformationStripeMultiplier(const RaidLayout& layout);

/// Whether the controller has the memory to change the logical drive to this layout. A stripe size of 0 keeps its own.
bool EnoughMemoryToTransform(LogicalDrive& drive, const RaidLayout& layout, std::uint64_t newStripeSizeKB);
/// The largest stripe that the device's controller takes, in blocks.
std::uint16_t maxStripeAlignment(Core::Device& device);

}  // namespace Schema
