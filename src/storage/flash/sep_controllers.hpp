// Which controllers and host bus adapters hand firmware on to the enclosure processors behind them.
#pragma once

#include "storage/flash/flash_filters.hpp"

namespace Operations {

/// A line of controllers that does.
struct ControllerFamily {
  std::string_view name;
  float firmware;  ///< that its controllers need for it
  bool scans;      ///< they look for their devices only when told to
};
/// Null for another controller.
const ControllerFamily* familyForProcessors(const Core::AttributeSource& controller);

// For filters of operations on processors.
bool hasUnfitAdapter(Core::Device& device);
bool hasUnfitController(Core::Device& device);

inline const Core::Filter processorsInReach =
    Core::Filter{{hasUnfitAdapter, names::ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE}} +
    Schema::notDuringOrBeforeActivation + controllerStatus;
inline const Core::Filter notWithOldController = {
    {hasUnfitController, names::ATTR_VALUE_UNAVAILABLE_REASON_REQUIRE_CONTROLLER_FIRMWARE_UPGRADE}};

}  // namespace Operations
