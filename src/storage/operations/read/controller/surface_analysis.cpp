// How a RAID controller looks for errors on its drives while they are idle.
#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

namespace {

using Surface = payload::SURFACE_STATUS;

/// The drives are looked over one by one, or several at a time.
bool is_parallel(const Surface& s) {
  return s.dwFixedStructureLength > offsetof(Surface, bCurrentParallelScanLimit) && s.bMaxParallelScanLimit > 1;
}

constexpr Core::Rule<Surface> rules[] = {
    {names::ATTR_NAME_SURFACE_ANALYSIS_DELAY, [](const Surface& s) { return s.wSurfaceDelay / 10; }},
    {names::ATTR_NAME_SURFACE_ANALYSIS_DELAY_EXTENDED, Core::as_number<&Surface::wSurfaceDelay>},
    {names::ATTR_NAME_SURFACE_ANALYSIS_MODE_AGGRESSIVE, [](const Surface& s) { return s.wSurfaceDelay == 1; }},
    {names::ATTR_NAME_PARALLEL_SURFACE_SCAN_SUPPORTED, [](const Surface& s) { return is_parallel(s); }},
    {names::ATTR_NAME_CURRENT_PARALLEL_SURFACE_SCAN_COUNT, Core::as_number<&Surface::bCurrentParallelScanLimit>,
     is_parallel},
    {names::ATTR_NAME_MAX_PARALLEL_SURFACE_SCAN_COUNT, Core::as_number<&Surface::bMaxParallelScanLimit>, is_parallel},
};

}  // namespace

void publishSurfaceStatusInfo(const ControllerReplies& replies, const Surface& surface) {
  Core::clear(replies.controller, rules);
  if (!Core::bit<&Identify::dwYetMoreControllerFlags, 11>(replies.identify))  // it has another way of delaying them
    Core::publish(replies.controller, surface, rules);
}

void publishMNPStatusInfo(const ControllerReplies& replies, const payload::MNP_STATUS& status) {
  constexpr std::uint16_t MNP_DEFAULT = 60;
  Schema::ArrayController& controller = replies.controller;
  controller.Clear(names::ATTR_NAME_MNP_DELAY);
  if (controller.hasAttributeAndIsTrue(names::ATTR_NAME_IS_SOFTWARE_RAID) ||
      controller.hasAttributeAndIsTrue(names::ATTR_NAME_VOD_SUPPORTED))
    controller.Publish(names::ATTR_NAME_MNP_DELAY,
                       replies.logicalDriveCount() != 0 ? status.wMNPDelay.value() : MNP_DEFAULT);
}

}  // namespace Operations
