// Switches what the storage library may do at all (core/capability_mask.hpp).
#pragma once

#include "storage/core/device_operation.hpp"
#include "storage/schema/mod_root.hpp"

namespace Operations {

/// Each argument switches one thing. The first that isn't known ends the run: those before it have their effect.
class WriteSetCapabilityMask : public Core::OperationFor<Schema::ModRoot> {
 public:
  WriteSetCapabilityMask() : OperationFor({names::OPERATION_WRITE_SET_CAPABILITY_MASK, Kind::write}) {}
  Core::Capability getCapability(Core::Device& device) const override;
  Core::OperationReturn visit(Schema::ModRoot& root) override;
};

}  // namespace Operations
