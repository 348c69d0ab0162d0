// Keeps a controller from its own work in the background while the devices behind it are flashed.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "engine/hal/device_base.hpp"
#include "engine/runtime/synchronization.hpp"

namespace KestroComponent {

/// The controllers that a run pauses.
class PausedControllers {
 public:
  /// The titles of those that are paused now, or may be.
  std::vector<std::string> titles();

 private:
  friend class BackgroundActivityControl;

  struct Pause {
    int holders = 0;
    bool succeeded = false;
    int attempts = 0;        ///< that haven't come back
    bool is_let_go = false;  ///< the controller was told to go on, and hasn't confirmed it
    std::string title = {};
  };

  CommonMutex mutex_;
  std::map<std::string, Pause> by_id_;
};

/// Several can hold one controller: the first pauses it, the last lets it go on. While no pause has succeeded, each
/// tries again. A controller that refuses is flashed all the same.
class BackgroundActivityControl {
 public:
  /// Null: nothing to pause.
  BackgroundActivityControl(const hal::DeviceBase* controller, PausedControllers& paused);
  BackgroundActivityControl(const BackgroundActivityControl&) = delete;
  ~BackgroundActivityControl();

 private:
  const hal::DeviceBase* controller_;
  PausedControllers& paused_;
};

}  // namespace KestroComponent
