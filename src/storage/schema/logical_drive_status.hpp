// How a logical drive is, as its controller tells it by a number.
#pragma once

#include "base/attribute_names.hpp"
#include "base/payloads.hpp"
#include "base/reply.hpp"

namespace Schema {

/// The value of ATTR_NAME_STATUS. Unknown without a reply, whose zeros would say that all is well.
std::string_view volumeStatus(const Reply<payload::LOGICAL_DRIVE_STATUS>& status);

/// Whether all of the reply came. One that was cut short sounds as if all were well. Controllers with few drives never
/// say how long it is.
inline bool isWhole(const payload::LOGICAL_DRIVE_STATUS& status, std::uint16_t maxPhysicalUnits) {
  return status.dwTotalStructureLength != 0 || maxPhysicalUnits <= 128;
}

}  // namespace Schema
