// Brings new firmware to a RAID controller. The controller collects the image in segments, and runs it after a reboot.
#pragma once

#include "host/host.hpp"
#include "storage/core/device_operation.hpp"
#include "storage/schema/array_controller.hpp"

namespace Operations {

/// Takes the image by address and size or by the name of its file.
class WriteFlashArrayControllerFirmware : public Core::OperationFor<Schema::ArrayController> {
 public:
  WriteFlashArrayControllerFirmware();
  Core::Capability getCapability(Core::Device& device) const override;
  Core::OperationReturn visit(Schema::ArrayController& controller) override;

 private:
  enum class Source { buffer, file };
  void flash(Schema::ArrayController& controller, host::ConstBytes image, Source source, Core::OperationReturn& result);
};

}  // namespace Operations
