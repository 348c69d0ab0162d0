#include "storage/operations/boxes.hpp"

#include "storage/system/device_handle.hpp"

namespace Operations {

namespace {

constexpr std::uint8_t most_boxes = 16;

/// Drives know themselves where they sit. That counts for those that no box lists, and it shows the boxes that the
/// controller counts, but gave no whole answer about.
void ask_drives(Schema::ArrayController& controller, std::size_t count, std::vector<Box>& boxes) {
  for (const std::string& handle : controller.physicalDevices().ofType(PHYSICAL_DRIVE)) {
    const std::uint16_t drive = Core::SysMod::getDeviceIndex(handle);
    if (std::ranges::any_of(boxes, [&](const Box& box) { return box.drives.contains(drive); })) continue;
    const auto status = ask<IdentifyPhysicalDriveTrait>(controller, drive);
    if (!status || status->bBoxIndex >= most_boxes) continue;
    auto box = std::ranges::find(boxes, status->bBoxIndex, &Box::index);
    if (box == boxes.end()) {
      const bool is_told = ask<SenseBusParametersTrait>(controller, status->bBoxIndex)->dwTotalStructureLength != 0;
      if (is_told || boxes.size() >= count) continue;
      box = boxes.insert(box, {status->bBoxIndex, {}, {}});
    }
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
  if (count != 0) ask_drives(controller, count, boxes);
  return boxes;
}

}  // namespace Operations
