// The boxes of drive bays behind a RAID controller. It is asked for each by an index, and the indexes have gaps.
#pragma once

#include "base/text.hpp"
#include "storage/operations/connectors.hpp"
#include "storage/operations/operation.hpp"
#include "storage/schema/enclosure.hpp"

namespace Operations {

using BoxStatus = payload::SENSE_BUS_PARAMETERS;

struct Box {
  std::uint8_t index;
  Reply<BoxStatus> reply;  ///< false for a box that the controller told nothing about
  Schema::DriveMap drives;
};

/// Whether it is what a controller tells of a box, and not of an index without one.
inline bool is_box(const BoxStatus& told) { return told.bInquiryValid || told.bBayCount || told.bExpanderCount; }

/// Which of its paths work, and which there are, a bit each.
struct Paths {
  std::uint8_t active, present;
};
inline Paths paths_of(const BoxStatus& told) {
  const bool tells_connectors = told.dwFixedStructureLength > offsetof(BoxStatus, bConnectorMap);
  Paths paths{.active = path_bit(told.bActivePathNumber)};
  paths.present = paths.active | told.bRedundantPathPresentMap | told.bRedundantPathFailureMap;
  if (tells_connectors) {
    paths.active |= told.bActiveConnectorMap;
    paths.present |= told.bConnectorMap;
  }
  return paths;
}

inline bool has_inquiry(const BoxStatus& told) { return told.bInquiryValid; }
/// For the box and for its cage.
inline constexpr Core::Rule<BoxStatus> inquiry_rules[] = {
    {names::ATTR_NAME_PRODUCT_ID, [](const BoxStatus& b) { return field_text(b.boxInquiryData.sProductID); },
     has_inquiry},
    {names::ATTR_NAME_VENDOR_ID, [](const BoxStatus& b) { return field_text(b.boxInquiryData.sVendorID); },
     has_inquiry},
    {names::ATTR_NAME_FIRMWARE_REVISION,
     [](const BoxStatus& b) { return field_text(b.boxInquiryData.sProductRevision); }, has_inquiry},
};

/// None when the controller doesn't say how many there are.
std::vector<Box> find_boxes(Schema::ArrayController& controller);

/// The sets of all cages below the device together, or that of the device if it is one: `set_of(location)` is a cage's.
/// What is in none of a controller's cages hangs on the controller.
template <class SetOf>
Schema::DriveMap in_cages(Core::Device& device, SetOf set_of) {
  if (const auto* const cage = dynamic_cast<Schema::DriveCage*>(&device)) return std::invoke(set_of, cage->location());
  Schema::DriveMap drives;
  for (const auto& enclosure : Core::findDown<Schema::StorageEnclosure>(device))
    for (const auto& location : enclosure->driveCageLocationList()) drives |= std::invoke(set_of, location);
  return drives;
}

}  // namespace Operations
