#include "storage/operations/boxes.hpp"

namespace Operations {

std::vector<Box> find_boxes(Core::Device& device) {
  constexpr std::uint8_t most = 16;
  const std::size_t count = ask<IdentifyControllerTrait>(device)->bEnclosureCount;
  std::vector<Box> boxes;
  for (std::uint8_t index = 0; index < most && boxes.size() < count; ++index) {
    const auto reply = ask<SenseBusParametersTrait>(device, index);
    if (reply->bInquiryValid || reply->bBayCount || reply->bExpanderCount) boxes.push_back({index, reply});
  }
  return boxes;
}

}  // namespace Operations
