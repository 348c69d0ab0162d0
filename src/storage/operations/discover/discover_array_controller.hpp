// Finds the RAID controllers of the machine.
#pragma once

#include "storage/core/device_operation.hpp"
#include "storage/schema/mod_root.hpp"

namespace Operations {

class DiscoverArrayController : public Core::OperationFor<Schema::ModRoot> {
 public:
  DiscoverArrayController() : OperationFor({names::OPERATION_DISCOVER_ARRAY_CONTROLLERS, Kind::discover}) {}
  Core::OperationReturn visit(Schema::ModRoot& root) override;
};

}  // namespace Operations
