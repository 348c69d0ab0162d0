// How a logical drive is, as its controller tells it by a number.
#pragma once

#include "base/attribute_names.hpp"
#include "base/payloads.hpp"

namespace Schema {

/// The value of ATTR_NAME_STATUS.
std::string_view volumeStatus(const payload::LOGICAL_DRIVE_STATUS& status);

}  // namespace Schema
