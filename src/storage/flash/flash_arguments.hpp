// What the operations that flash something have in common.
#pragma once

#include <string>
#include <vector>

#include "host/host.hpp"
#include "storage/command/controller_command.hpp"
#include "storage/core/device_operation.hpp"

namespace Operations {

/// The image that the caller handed over as ATTR_NAME_BUFFER_ADDRESS, a host::ConstBytes; it stays the caller's. Empty
/// when there is none, and the result says so.
host::ConstBytes imageArgument(const Core::DeviceOperation& operation, Core::OperationReturn& result);

/// A whole image file. Empty when it can't be read, and the result tells why.
std::vector<std::uint8_t> ReadFileData(const std::string& path, Core::OperationReturn& result);

/// Keeps a controller from working on its drives by itself while it lives. That is a courtesy: controllers that don't
/// know the command are flashed all the same.
class ActivityPause {
 public:
  explicit ActivityPause(BMICDevice& controller) : controller_(controller) {
    const host::MustFinish pausing;  // whoever left here would leave the controller paused
    NoTransferControllerCommand<PauseBackgroundActivityTrait>()(controller_);
  }
  ActivityPause(const ActivityPause&) = delete;
  ~ActivityPause() {
    const host::MustFinish resuming;
    NoTransferControllerCommand<ResumeBackgroundActivityTrait>()(controller_);
  }

 private:
  BMICDevice& controller_;
};

}  // namespace Operations
