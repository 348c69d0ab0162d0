// Reads how far a RAID controller is with firmware that it takes over while it works.
#pragma once

#include "storage/core/device_operation.hpp"
#include "storage/schema/array_controller.hpp"

namespace Operations {

class ReadOFAStatus : public Core::OperationFor<Schema::ArrayController> {
 public:
  ReadOFAStatus();
  Core::OperationReturn visit(Schema::ArrayController& controller) override;
};

}  // namespace Operations
