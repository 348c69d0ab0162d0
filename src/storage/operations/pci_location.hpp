// Where an adapter sits in its machine.
#pragma once

#include <string_view>

#include "storage/core/attributes.hpp"

namespace Operations {

/// The location as a device handle has it. Another text publishes nothing, and nor does a part that is all F.
void publish_pci_location(Core::AttributeSource& adapter, std::string_view location);

}  // namespace Operations
