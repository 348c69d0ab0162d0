// Finds the RAID controllers of the machine.
#pragma once

#include <string>
#include <vector>

#include "storage/core/device_operation.hpp"
#include "storage/schema/mod_root.hpp"

namespace Operations {

class DiscoverArrayController : public Core::OperationFor<Schema::ModRoot> {
 public:
  DiscoverArrayController() : OperationFor({names::OPERATION_DISCOVER_ARRAY_CONTROLLERS, Kind::discover}) {}
  Core::OperationReturn visit(Schema::ModRoot& root) override;

  /// Takes in the controllers behind the handles, by the texts that tell their places: "S:10" comes before "S:2".
  static void discover(Schema::ModRoot& root, std::vector<std::string> handles);
};

}  // namespace Operations
