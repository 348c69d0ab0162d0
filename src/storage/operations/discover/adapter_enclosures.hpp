// Enclosures behind SAS host bus adapters. Nobody tells of them: an expander with an enclosure processor on it makes
// one, with the drives on the same expander.
#pragma once

#include <memory>

#include "storage/schema/enclosure.hpp"
#include "storage/schema/host_bus_adapter.hpp"

namespace Operations {

/// An enclosure that an adapter before this one reaches too isn't found again.
void discover_adapter_enclosures(Schema::HostBusAdapter& adapter);

/// The processor behind the handle, with what it says of itself; null when it doesn't answer.
std::shared_ptr<Schema::SEP> read_processor(const std::string& handle);

/// For filters of operations on adapters.
bool is_no_sas_adapter(Core::Device& device);

}  // namespace Operations
