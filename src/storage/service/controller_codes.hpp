// What a RAID controller means by its numbers, as far as no device has an attribute for it. The texts are values of
// base/attribute_names.def.
#pragma once

#include <cstdint>
#include <string_view>

namespace Schema {

// Of the controller.
std::string_view devicePathSelectionMethod(std::uint8_t code);
std::string_view forcedTransferMode(std::uint8_t code);
std::string_view forcedTransferWidth(std::uint8_t code);
/// Why its partner can't stand in for it. Empty when it can.
std::string_view redundancyFailReason(std::uint8_t code);

// Of a logical drive.
std::string_view dataDistributionMode(std::uint8_t code);
std::string_view expandFailureReason(std::uint8_t code);
/// Whether its layout can be changed. Empty for an obstacle that isn't known.
std::string_view transformationCapabilityStatus(std::uint8_t code);

/// Which drives an array can be made of.
std::string_view driveTypeMixing(std::uint8_t code);

}  // namespace Schema
