// Sets of drives, physical or logical ones, by their numbers. A controller's replies have a bit for each drive. One
// that numbers more than 128 physical drives has the set behind the reply's fixed part, and a field says where:
//
//   const DriveMap present = driveMap<&Identify::pbBigDrivePresentMap, &Identify::wOffsetToExtendedDrivePresentMap>(
//       reply, controller.maxPhysicalUnits());
//   if (present.contains(17)) ...
//   for (const std::uint16_t drive : present.numbers()) ...
#pragma once

#include <algorithm>
#include <set>
#include <vector>

#include "base/reply.hpp"

namespace Schema {

class DriveMap {
 public:
  bool contains(std::size_t drive) const { return drives_.contains(drive); }
  bool empty() const { return drives_.empty(); }
  std::size_t size() const { return drives_.size(); }
  /// In ascending order.
  std::vector<std::uint16_t> numbers() const { return {drives_.begin(), drives_.end()}; }

  /// Whether both have a drive in common.
  bool overlaps(const DriveMap& other) const {
    return std::ranges::any_of(drives_, [&](std::size_t drive) { return other.contains(drive); });
  }
  bool operator==(const DriveMap& other) const = default;

  void insert(std::size_t drive) { drives_.insert(drive); }
  DriveMap& operator|=(const DriveMap& other) {
    drives_.insert(other.drives_.begin(), other.drives_.end());
    return *this;
  }
  DriveMap& operator-=(const DriveMap& other) {
    std::erase_if(drives_, [&](std::size_t drive) { return other.contains(drive); });
    return *this;
  }

 private:
  std::set<std::size_t> drives_;
};

/// The drives of a set that begins at `start`. Those that the reply doesn't reach aren't in it.
inline DriveMap drivesAt(std::size_t start, std::size_t count, std::span<const std::uint8_t> reply) {
  DriveMap drives;
  for (std::size_t drive = 0; drive < count && start + drive / 8 < reply.size(); ++drive)
    if (reply[start + drive / 8] >> drive % 8 & 1) drives.insert(drive);
  return drives;
}

/// Without an offset there are none.
template <auto Map, auto ExtendedOffset, class Payload>
DriveMap driveMap(const Reply<Payload>& reply, std::uint16_t maxPhysicalUnits) {
  constexpr std::uint16_t least = 128;
  if (maxPhysicalUnits <= least) return drivesAt(reply.template place<Map>(), least, reply.bytes());
  const std::size_t start = ((*reply).*ExtendedOffset).value();
  return start == 0 ? DriveMap() : drivesAt(start, maxPhysicalUnits, reply.bytes());
}

/// The same for logical drives, in a reply that says itself how far it goes.
template <auto Map, auto ExtendedOffset, class Payload>
DriveMap logicalDriveMap(const Reply<Payload>& reply) {
  if (reply->dwFixedStructureLength <= reply.template place<ExtendedOffset>())
    return drivesAt(reply.template place<Map>(), 8 * sizeof((*reply).*Map), reply.bytes());
  const std::size_t start = ((*reply).*ExtendedOffset).value();
  return start == 0 ? DriveMap() : drivesAt(start, reply->wMaximumLogicalDevicesSupported, reply.bytes());
}

}  // namespace Schema
