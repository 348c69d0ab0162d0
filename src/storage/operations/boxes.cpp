#include "storage/operations/boxes.hpp"

#include "storage/system/device_handle.hpp"

namespace Operations {

namespace {

constexpr std::uint8_t most_boxes = 16;

/// Those that the controller counts, but gave no whole answer about. The drives in them know where they sit.
void find_silent_boxes(Schema::ArrayController& controller, std::vector<Box>& boxes) {
  for (const std::string& handle : controller.physicalDevices().ofType(PHYSICAL_DRIVE)) {
    const std::uint16_t drive = Core::SysMod::getDeviceIndex(handle);
    if (std::ranges::any_of(boxes, [&](const Box& box) { return box.drives.contains(drive); })) continue;
    const auto status = ask<IdentifyPhysicalDriveTrait>(controller, drive);
    if (!status || status->bBoxIndex >= most_boxes) continue;
    if (ask<SenseBusParametersTrait>(controller, status->bBoxIndex)->dwTotalStructureLength != 0) continue;
    auto box = std::ranges::find(boxes, status->bBoxIndex, &Box::index);
    if (box == boxes.end()) box = boxes.insert(box, {status->bBoxIndex, {}, {}});
    box->drives.insert(drive);
  }
}

}  // namespace

std::vector<Box> find_boxes(Schema::ArrayController& controller) {
  const std::size_t count = ask<IdentifyControllerTrait>(controller)->bEnclosureCount;
  std::vector<Box> boxes;
  for (std::uint8_t index = 0; index < most_boxes && boxes.size() < count; ++index) {
    const auto reply = ask<SenseBusParametersTrait>(controller, index);
    if (is_box(*reply))
      boxes.push_back(
          {index, reply,
           Schema::driveMap<&BoxStatus::pbBigInstalledDriveMap, &BoxStatus::wOffsetToExtendedInstalledDriveMap>(
               reply, controller.maxPhysicalUnits())});
  }
  if (boxes.size() < count) find_silent_boxes(controller, boxes);
  return boxes;
}

}  // namespace Operations
