// How a logical drive is, as its controller tells it by a number.
#pragma once

#include "base/attribute_names.hpp"
#include "base/payloads.hpp"
#include "base/reply.hpp"

namespace Schema {

/// The value of ATTR_NAME_STATUS. Unknown when the reply ends before all that tells it: zeros would say that all is
/// well.
std::string_view volumeStatus(const Reply<payload::LOGICAL_DRIVE_STATUS>& status);

}  // namespace Schema
