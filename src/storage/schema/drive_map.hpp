// Sets of drives, physical or logical ones, by their numbers. A controller's replies have a bit for each drive. One that
// numbers more than 128 physical drives has the set behind the reply's fixed part, and a field says where:
//
//   const DriveMap present = driveMap<&Identify::pbBigDrivePresentMap, &Identify::wOffsetToExtendedDrivePresentMap>(
//       reply, controller.maxPhysicalUnits());
//   if (present.contains(17)) ...
//   for (const std::uint16_t drive : present.numbers()) ...
#pragma once

#include <algorithm>
#include <vector>

#include "base/reply.hpp"

namespace Schema {

class DriveMap {
 public:
  bool contains(std::size_t drive) const { return drive < drives_.size() && drives_[drive]; }
  bool empty() const { return size() == 0; }

  /// How many drives are in the set.
  std::size_t size() const { return static_cast<std::size_t>(std::ranges::count(drives_, true)); }

  /// In ascending order.
  std::vector<std::uint16_t> numbers() const {
    std::vector<std::uint16_t> numbers;
    for (std::size_t drive = 0; drive < drives_.size(); ++drive)
      if (drives_[drive]) numbers.push_back(static_cast<std::uint16_t>(drive));
    return numbers;
  }

  /// Whether both have a drive in common.
  bool overlaps(const DriveMap& other) const {
    return std::ranges::any_of(numbers(), [&](std::uint16_t drive) { return other.contains(drive); });
  }
  bool operator==(const DriveMap& other) const { return numbers() == other.numbers(); }

  void insert(std::size_t drive) {
    drives_.resize(std::max(drives_.size(), drive + 1));
    drives_[drive] = true;
  }

  DriveMap& operator|=(const DriveMap& other) {
    for (const std::uint16_t drive : other.numbers()) insert(drive);
    return *this;
  }
  DriveMap& operator-=(const DriveMap& other) {
    for (const std::uint16_t drive : other.numbers())
      if (drive < drives_.size()) drives_[drive] = false;
    return *this;
  }

 private:
  std::vector<bool> drives_;
};

/// Drives that the reply doesn't reach aren't in the set, and without an offset there are none.
template <auto Map, auto ExtendedOffset, class Payload>
DriveMap driveMap(const Reply<Payload>& reply, std::uint16_t maxPhysicalUnits) {
  constexpr std::uint16_t least = 128;
  const std::size_t start =
      maxPhysicalUnits <= least ? reply.template place<Map>() : ((*reply).*ExtendedOffset).value();
  const std::span<const std::uint8_t> bytes = reply.bytes();
  DriveMap drives;
  for (std::size_t drive = 0; start != 0 && drive < std::max(maxPhysicalUnits, least); ++drive)
    if (start + drive / 8 < bytes.size() && (bytes[start + drive / 8] >> drive % 8 & 1)) drives.insert(drive);
  return drives;
}

}  // namespace Schema
