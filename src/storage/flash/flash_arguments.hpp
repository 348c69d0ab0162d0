// What the operations that flash something have in common.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/text.hpp"
#include "host/host.hpp"
#include "storage/command/concrete_devices.hpp"
#include "storage/command/controller_command.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/core/device_operation.hpp"

namespace Operations {

/// The image that an operation is to flash: in the caller's memory, as ATTR_NAME_BUFFER_ADDRESS, a host::ConstBytes, or
/// in the file ATTR_NAME_FIRMWARE_FILE_NAME.
class ImageArgument {
 public:
  /// Without a whole image, or with one of more bytes than `longest`, there are none, and the result tells why.
  ImageArgument(const Core::DeviceOperation& operation, Core::OperationReturn& result, std::size_t longest);
  ImageArgument(const ImageArgument&) = delete;

  host::ConstBytes bytes() const { return bytes_; }
  bool is_file() const { return !file_.empty(); }

 private:
  std::vector<std::uint8_t> file_;
  host::ConstBytes bytes_;
};

/// Without the argument the usual number. When there is none of that either, or the text is no such number, the result
/// tells it.
template <class Number>
Number number_argument(const Core::DeviceOperation& operation, std::string_view name, std::optional<Number> usual,
                       Core::OperationReturn& result) {
  const bool is_given = operation.hasArgument(name);
  const std::optional<Number> number = is_given ? number_in<Number>(operation.getArgValue(name)) : usual;
  if (!number)
    result.Fail(is_given ? names::ATTR_VALUE_STATUS_ARGUMENT_INVALID : names::ATTR_VALUE_STATUS_ARGUMENT_MISSING,
                {{names::ATTR_NAME_ARGUMENT_NAME, name}});
  return number.value_or(Number{});
}

/// A switch that the caller didn't touch is on.
inline bool isSwitchedOn(const Core::DeviceOperation& operation, std::string_view argument) {
  return !operation.hasArgument(argument) || operation.getArgValue(argument).ends_with("_TRUE");
}

/// Keeps a controller from working on its drives by itself while it lives, or a host bus adapter on one of its devices.
/// That is a courtesy: where the command isn't known, firmware is flashed all the same.
class ActivityPause {
 public:
  explicit ActivityPause(BMICDevice& controller, bool without_hotplug_events = false)
      : ActivityPause([&controller, without_hotplug_events](bool pause) {
          Common::DebugLogger::Log(2, "Issuing %s background activity", pause ? "pause" : "resume");
          if (pause)
            NoTransferControllerCommand<PauseBackgroundActivityTrait>(without_hotplug_events ? 1 : 0)(controller);
          else
            NoTransferControllerCommand<ResumeBackgroundActivityTrait>()(controller);
          Common::DebugLogger::Log(2, "%s background activity completed", pause ? "Pause" : "Resume");
        }) {}
  explicit ActivityPause(ConcreteCSMIDevice device)
      : ActivityPause([device](bool pause) mutable { CSMIPauseResumeActivity{pause}(device); }) {}
  ActivityPause(const ActivityPause&) = delete;
  ~ActivityPause() {
    const host::MustFinish resuming;
    send_(false);
  }

 private:
  explicit ActivityPause(std::function<void(bool pause)> send) : send_(std::move(send)) {
    const host::MustFinish pausing;  // whoever left here would leave it paused
    send_(true);
  }

  const std::function<void(bool pause)> send_;
};

}  // namespace Operations
