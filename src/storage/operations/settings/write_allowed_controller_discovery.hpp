// Says which controllers may be discovered, by the names of their models. At first all may.
#pragma once

#include "storage/core/device_operation.hpp"
#include "storage/schema/mod_root.hpp"

namespace Operations {

/// ATTR_NAME_MASK_TYPE tells whether the ATTR_NAME_CONTROLLER_NAME arguments name the only controllers that are allowed
/// or those that aren't. Each run replaces what the last one said, and one without a mask type allows none.
class WriteAllowedControllerDiscovery : public Core::OperationFor<Schema::ModRoot> {
 public:
  WriteAllowedControllerDiscovery()
      : OperationFor({names::OPERATION_WRITE_ALLOWED_CONTROLLER_DISCOVERY, Kind::write}) {}
  Core::Capability getCapability(Core::Device& device) const override;
  Core::OperationReturn visit(Schema::ModRoot& root) override;

  static bool isControllerEnabled(std::string_view controllerName);
};

}  // namespace Operations
