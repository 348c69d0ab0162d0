// The arguments that several operations which flash something offer in their trees of choices.
#pragma once

#include "storage/core/capability.hpp"

namespace Operations {

/// An argument that takes other values than those of its instances, too.
Core::CapabilityClass openArgument(std::string_view name,
                                   std::string_view type = names::ATTR_VALUE_INSTANCE_TYPE_NUMERIC);

/// An image in the caller's memory. What it returns can be given the least and most bytes.
Core::Capability& offerImage(Core::Capability& parent);
void offerImageFile(Core::Capability& parent);
/// One that is called TRUE or FALSE.
void offerSwitch(Core::Capability& parent, std::string_view argument, bool usual);

}  // namespace Operations
