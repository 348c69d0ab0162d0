// What has changed in a tree of devices, as events. Each carries the type and the id of its device, the local time, and
// ATTR_NAME_EVENT_QUALIFIER: whether the device is new, gone or changed. A new or lost device brings all its
// attributes; a change is that of one attribute, which ATTR_NAME_ATTR_NAME names, with ATTR_NAME_OLD_VALUE and
// ATTR_NAME_NEW_VALUE.
#pragma once

#include "storage/core/event_broker.hpp"

namespace Core {

/// Compares two versions of a device and of all below it. Null where there was none before, or is none any more.
void GenerateEventDeltas(EventSubscriber& subscriber, const Device* before, const Device* after);

}  // namespace Core
