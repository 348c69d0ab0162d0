// The boxes of drive bays behind a RAID controller. It is asked for each by an index, and the indexes have gaps.
#pragma once

#include "storage/operations/operation.hpp"

namespace Operations {

struct Box {
  std::uint8_t index;
  Reply<payload::SENSE_BUS_PARAMETERS> reply;
};

/// Those that it tells about. None when it doesn't say how many there are.
std::vector<Box> find_boxes(Core::Device& device);

}  // namespace Operations
