// Keeps a controller from its own work in the background while the devices behind it are flashed.
#pragma once

#include <string>
#include <vector>

#include "engine/hal/device_base.hpp"

namespace KestroComponent {

/// Several can hold one controller: the first pauses it, the last lets it go on. While no pause has succeeded, each
/// tries again. A controller that refuses is flashed all the same.
class BackgroundActivityControl {
 public:
  /// Null: nothing to pause.
  explicit BackgroundActivityControl(const hal::DeviceBase* controller);
  BackgroundActivityControl(const BackgroundActivityControl&) = delete;
  ~BackgroundActivityControl();

  /// The titles of the controllers that are paused now, or may be.
  static std::vector<std::string> still_paused();

 private:
  const hal::DeviceBase* controller_;
};

}  // namespace KestroComponent
