// The boxes of drive bays behind a RAID controller. It is asked for each by an index, and the indexes have gaps.
#pragma once

#include "storage/operations/operation.hpp"
#include "storage/schema/enclosure.hpp"

namespace Operations {

struct Box {
  std::uint8_t index;
  Reply<payload::SENSE_BUS_PARAMETERS> reply;  ///< false for a box that the controller told nothing about
  Schema::DriveMap drives;
};

/// Whether it is what a controller tells of a box, and not of an index without one.
inline bool is_box(const payload::SENSE_BUS_PARAMETERS& told) {
  return told.bInquiryValid || told.bBayCount || told.bExpanderCount;
}

/// None when the controller doesn't say how many there are.
std::vector<Box> find_boxes(Schema::ArrayController& controller);

}  // namespace Operations
