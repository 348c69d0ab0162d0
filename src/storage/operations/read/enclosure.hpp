// What a controller tells of an enclosure, as the enclosure's attributes: its discovery publishes the same as its read.
#pragma once

#include "storage/operations/operation.hpp"
#include "storage/schema/enclosure.hpp"

namespace Operations {

/// What counts when one thing in an enclosure is critical and another degraded.
enum class First { critical, degraded };

/// Of all of the enclosure's boxes. One that the controller tells nothing about isn't known to be well.
void publishEnclosure(Schema::StorageEnclosure& enclosure, Schema::ArrayController& controller, First first);

/// For enclosures behind any adapter, by their product id.
void publishMarketingName(Schema::StorageEnclosure& enclosure);

}  // namespace Operations
