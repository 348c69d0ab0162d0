// Says when the host may be asked to look for new disks behind a controller.
#pragma once

#include "storage/core/device_operation.hpp"
#include "storage/schema/mod_root.hpp"

namespace Operations {

class WriteBusRescanType : public Core::OperationFor<Schema::ModRoot> {
 public:
  WriteBusRescanType() : OperationFor({names::OPERATION_WRITE_BUS_RESCAN_TYPE, Kind::write}) {}
  Core::Capability getCapability(Core::Device& device) const override;
  Core::OperationReturn visit(Schema::ModRoot& root) override;

  static bool isBusScanAllowed();
  /// While controllers are read. True only when the above is, too.
  static bool isDiscoveryBusScanAllowed();
};

}  // namespace Operations
