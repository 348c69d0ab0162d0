// What the operations that flash something have in common.
#pragma once

#include <string>
#include <vector>

#include "host/host.hpp"
#include "storage/command/controller_command.hpp"
#include "storage/core/device_operation.hpp"

namespace Operations {

/// The image that an operation is to flash: in the caller's memory, as ATTR_NAME_BUFFER_ADDRESS, a host::ConstBytes, or
/// in the file ATTR_NAME_FIRMWARE_FILE_NAME.
class ImageArgument {
 public:
  /// Without a whole image there are no bytes, and the result tells why.
  ImageArgument(const Core::DeviceOperation& operation, Core::OperationReturn& result);
  ImageArgument(const ImageArgument&) = delete;

  host::ConstBytes bytes() const { return bytes_; }
  bool is_file() const { return !file_.empty(); }

 private:
  std::vector<std::uint8_t> file_;
  host::ConstBytes bytes_;
};

// Of the arguments that an operation offers: an image file, and one that is called TRUE or FALSE.
void offerImageFile(Core::Capability& parent);
void offerSwitch(Core::Capability& parent, std::string_view argument, bool usual);

/// A switch that the caller didn't touch is on.
inline bool isSwitchedOn(const Core::DeviceOperation& operation, std::string_view argument) {
  return !operation.hasArgument(argument) || operation.getArgValue(argument).ends_with("_TRUE");
}

/// Keeps a controller from working on its drives by itself while it lives. That is a courtesy: controllers that don't
/// know the command are flashed all the same.
class ActivityPause {
 public:
  explicit ActivityPause(BMICDevice& controller, bool without_hotplug_events = false) : controller_(controller) {
    const host::MustFinish pausing;  // whoever left here would leave the controller paused
    NoTransferControllerCommand<PauseBackgroundActivityTrait>(without_hotplug_events ? 1 : 0)(controller_);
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
