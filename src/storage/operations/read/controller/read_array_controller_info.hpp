// Reads what a RAID controller is, what it can do and how it is.
#pragma once

#include "storage/core/device_operation.hpp"
#include "storage/schema/array_controller.hpp"

namespace Operations {

class ReadArrayControllerInfo : public Core::OperationFor<Schema::ArrayController> {
 public:
  ReadArrayControllerInfo();
  Core::OperationReturn visit(Schema::ArrayController& controller) override;
};

}  // namespace Operations
