// Sets of physical drives in a controller's replies: a bit for each drive number. A controller that numbers more than
// 128 drives has the set behind the reply's fixed part, and a field says where:
//
//   const DriveMap present = driveMap<&Identify::pbBigDrivePresentMap, &Identify::wOffsetToExtendedDrivePresentMap>(
//       reply, controller.maxPhysicalUnits());
//   if (present.contains(17)) ...
#pragma once

#include <algorithm>
#include <vector>

#include "base/reply.hpp"

namespace Schema {

class DriveMap {
 public:
  bool contains(std::size_t drive) const { return drive < drives_.size() && drives_[drive]; }

  /// How many drives are in the set.
  std::size_t size() const { return static_cast<std::size_t>(std::ranges::count(drives_, true)); }

  void insert(std::size_t drive) {
    drives_.resize(std::max(drives_.size(), drive + 1));
    drives_[drive] = true;
  }

  DriveMap& operator|=(const DriveMap& other) {
    for (std::size_t drive = 0; drive < other.drives_.size(); ++drive)
      if (other.drives_[drive]) insert(drive);
    return *this;
  }

 private:
  std::vector<bool> drives_;
};

/// Drives that the reply doesn't reach aren't in the set, and without an offset there are none.
template <auto Map, auto ExtendedOffset, class Payload>
DriveMap driveMap(const Reply<Payload>& reply, std::uint16_t maxPhysicalUnits) {
  constexpr std::uint16_t least = 128;
  const auto* const fields = reinterpret_cast<const std::uint8_t*>(&*reply);
  const auto* const map = reinterpret_cast<const std::uint8_t*>(&((*reply).*Map));
  const std::size_t start =
      maxPhysicalUnits <= least ? static_cast<std::size_t>(map - fields) : ((*reply).*ExtendedOffset).value();
  const std::span<const std::uint8_t> bytes = reply.bytes();
  DriveMap drives;
  for (std::size_t drive = 0; start != 0 && drive < std::max(maxPhysicalUnits, least); ++drive)
    if (start + drive / 8 < bytes.size() && (bytes[start + drive / 8] >> drive % 8 & 1)) drives.insert(drive);
  return drives;
}

}  // namespace Schema
