// Values in a controller's reply, one for each drive. The first drives have theirs in a field of the reply. A
// controller with more has them all behind the reply's fixed part, where they can be wider, and another field says
// where:
//
//   constexpr DriveTable<&Surface::pbBigSurfaceAnalysisStatus, &Surface::dwOffsetToExtendedSurfaceAnalysisStatus, le16>
//       states;
//   if (const auto state = states.of(logicalDriveNumber, reply)) ...
//
// A table that stands only there has a null pointer in the field's place.
#pragma once

#include <optional>
#include <type_traits>

#include "base/reply.hpp"

namespace Schema {

template <auto Field, auto ExtendedOffset, MadeOfBytes ExtendedEntry>
struct DriveTable {
  /// For replies that say themselves how far they go. Nothing for a drive that the table doesn't reach.
  template <class Payload>
  std::optional<std::uint32_t> of(std::uint16_t drive, const Reply<Payload>& reply,
                                  le16 Payload::*count = &Payload::wMaximumLogicalDevicesSupported) const {
    const bool extended = reply->dwFixedStructureLength > reply.template place<ExtendedOffset>();
    return entry(drive, reply, extended, (*reply).*count);
  }

  /// For replies whose form follows from the number of physical drives that the controller can have.
  template <class Payload>
  std::optional<std::uint32_t> of(std::uint16_t drive, const Reply<Payload>& reply,
                                  std::uint16_t maxPhysicalUnits) const {
    return entry(drive, reply, maxPhysicalUnits > 128, maxPhysicalUnits);
  }

 private:
  template <class Payload>
  static std::optional<std::uint32_t> entry(std::size_t drive, const Reply<Payload>& reply, bool extended,
                                            std::size_t count) {
    if (extended) {
      const std::size_t start = ((*reply).*ExtendedOffset).value();
      return start == 0 || drive >= count ? std::nullopt : value<ExtendedEntry>(reply, start, drive);
    }
    if constexpr (!std::is_null_pointer_v<decltype(Field)>) {
      using Entries = std::remove_reference_t<decltype((*reply).*Field)>;
      if (drive < std::extent_v<Entries>)
        return value<std::remove_cv_t<std::remove_extent_t<Entries>>>(reply, reply.template place<Field>(), drive);
    }
    return std::nullopt;
  }

  template <MadeOfBytes Entry, class Payload>
  static std::optional<std::uint32_t> value(const Reply<Payload>& reply, std::size_t start, std::size_t drive) {
    const std::size_t place = start + drive * sizeof(Entry);
    if (place + sizeof(Entry) > reply.bytes().size()) return std::nullopt;
    return reply.template part<Entry>(place);
  }
};

/// For a reply that goes back to the controller with changes: whether a table of this length, in bytes, lies in it as a
/// whole, and behind the fields that it always has.
template <class Payload>
bool holdsTable(const Reply<Payload>& reply, std::uint64_t start, std::uint64_t length) {
  return start >= reply.template place<&Payload::reserved>() && start + length <= reply.bytes().size();
}

}  // namespace Schema
