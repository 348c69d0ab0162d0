// Has a controller pause its work in the background while something behind it is flashed, and go on afterwards.
#pragma once

#include "storage/core/device_operation.hpp"
#include "storage/schema/array_controller.hpp"

namespace Operations {

/// It succeeds although the controller refuses: a pause is a courtesy.
class WriteBackgroundActivity : public Core::OperationFor<Schema::ArrayController> {
 public:
  WriteBackgroundActivity();
  Core::Capability getCapability(Core::Device& device) const override;
  Core::OperationReturn visit(Schema::ArrayController& controller) override;
};

}  // namespace Operations
