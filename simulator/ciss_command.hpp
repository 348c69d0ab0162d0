// What the drivers of KestroArray controllers have in common: how they bring a command to a device.
#pragma once

#include "base/ciss_command.hpp"
#include "host/host.hpp"
#include "simulator/kestro_array.hpp"
#include "simulator/traffic.hpp"

namespace simulator {

enum class Delivery : std::uint32_t { done, no_such_device, wrong_command, not_sent, busy };

/// Writes the answer into the command and the data.
Delivery deliver(KestroArray& controller, Ciss_Command& command, host::Bytes data, Traffic& traffic);

}  // namespace simulator
