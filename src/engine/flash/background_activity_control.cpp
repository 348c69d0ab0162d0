#include "engine/flash/background_activity_control.hpp"

#include <chrono>
#include <map>
#include <string>
#include <utility>

#include "engine/runtime/synchronization.hpp"
#include "host/host.hpp"

namespace KestroComponent {
namespace {

struct Pause {
  int holders = 0;
  bool succeeded = false;
  int attempts = 0;  ///< that haven't come back
  std::string title = {};
};

/// Never destroyed: a thread that was given up may let go of a controller while the process ends.
struct Pauses {
  CommonMutex mutex;
  std::map<std::string, Pause> by_controller;
};
Pauses& pauses() {
  static Pauses& all = *new Pauses;
  return all;
}

}  // namespace

// The lock isn't held during a command, which may never return.

BackgroundActivityControl::BackgroundActivityControl(const hal::DeviceBase* controller)
    : controller_(controller && controller->getInterface() ? controller : nullptr) {
  if (!controller_) return;
  const std::string id = controller_->getID(), title = controller_->title();
  {
    const CommonLock lock(pauses().mutex);
    Pause& pause = pauses().by_controller[id];
    ++pause.holders;
    pause.title = title;
    if (pause.succeeded) return;
    ++pause.attempts;
  }
  const host::MustFinish pausing;  // whoever left here would leave the controller paused
  const bool paused = hal::succeeds([&] { return controller_->commands().BMIC_PauseBackgroundActivity(id); });
  const CommonLock lock(pauses().mutex);
  Pause& pause = pauses().by_controller[id];
  --pause.attempts;
  pause.succeeded = pause.succeeded || paused;
}

BackgroundActivityControl::~BackgroundActivityControl() {
  if (!controller_) return;
  const std::string id = controller_->getID();
  bool is_paused = false;
  {
    const CommonLock lock(pauses().mutex);
    Pause& pause = pauses().by_controller[id];
    if (--pause.holders > 0) return;
    is_paused = std::exchange(pause, {}).succeeded;
  }
  const host::MustFinish resuming;
  const auto resume = [&] {
    return hal::succeeds([&] { return controller_->commands().BMIC_ResumeBackgroundActivity(id); });
  };
  // One that it missed would leave it paused for good.
  for (int more = is_paused ? 4 : 0; !resume() && more > 0; --more) host::machine().sleep(std::chrono::seconds(1));
}

std::vector<std::string> BackgroundActivityControl::still_paused() {
  const CommonLock lock(pauses().mutex);
  std::vector<std::string> titles;
  for (const auto& [id, pause] : pauses().by_controller)
    if (pause.succeeded || pause.attempts != 0) titles.push_back(pause.title);
  return titles;
}

}  // namespace KestroComponent
