#include "storage/operations/boxes.hpp"

namespace Operations {

namespace {

using Identify = payload::IDENTIFY_CONTROLLER;
using Refusal = Schema::ArrayController::Refusal;

constexpr std::uint8_t most_boxes = 16;

/// Drives know themselves where they sit. That counts for those that no box lists, and it shows the boxes that the
/// controller counts, but gave no whole answer about.
void ask_drives(Schema::ArrayController& controller, const Reply<Identify>& identify, std::vector<Box>& boxes) {
  const std::uint16_t units = controller.maxPhysicalUnits();
  const auto present =
      Schema::driveMap<&Identify::pbBigDrivePresentMap, &Identify::wOffsetToExtendedDrivePresentMap>(identify, units);
  for (std::uint16_t drive = 0; drive < std::max<std::uint16_t>(units, 128); ++drive) {
    const auto lists_it = [&](const Box& box) { return box.drives.contains(drive); };
    if (!present.contains(drive) || std::ranges::any_of(boxes, lists_it)) continue;
    const auto status = ask<IdentifyPhysicalDriveTrait>(controller, drive);
    if (!status || status->bBoxIndex >= most_boxes) continue;
    auto box = std::ranges::find(boxes, status->bBoxIndex, &Box::index);
    if (box == boxes.end()) {
      if (boxes.size() >= identify->bEnclosureCount) continue;
      if (ask<SenseBusParametersTrait>(controller, status->bBoxIndex)->dwTotalStructureLength != 0) continue;
      box = boxes.insert(box, {status->bBoxIndex, {}, {}});
    }
    box->drives.insert(drive);
  }
}

}  // namespace

std::vector<Box> find_boxes(Schema::ArrayController& controller) {
  const auto identify = ask<IdentifyControllerTrait>(controller);
  const std::size_t count = identify->bEnclosureCount;
  std::vector<Box> boxes;
  bool is_open = false;
  for (std::uint8_t index = 0; index < most_boxes && boxes.size() < count; ++index) {
    const auto& question = controller.asked<SenseBusParametersTrait>(index, Refusal::is_an_answer);
    const auto& reply = question.result();
    is_open = is_open || !question.isAnswered();
    if (is_box(*reply))
      boxes.push_back(
          {index, reply,
           Schema::driveMap<&BoxStatus::pbBigInstalledDriveMap, &BoxStatus::wOffsetToExtendedInstalledDriveMap>(
               reply, controller.maxPhysicalUnits())});
  }
  if (is_open && boxes.size() < count) controller.miss<SenseBusParametersTrait>({});
  if (count != 0) ask_drives(controller, identify, boxes);
  return boxes;
}

}  // namespace Operations
