// What the read of a RAID controller's port publishes besides what port discovery finds out.
#pragma once

#include "storage/operations/ports.hpp"
#include "storage/schema/parts.hpp"

namespace Operations {

// How the controller finds out what hangs on the port (discovery_protocols.cpp).
void publishDiscoveryProtocols(Schema::Port& port, Schema::ArrayController& controller, OperationReturn& result);

}  // namespace Operations
