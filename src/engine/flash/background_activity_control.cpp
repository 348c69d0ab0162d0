#include "engine/flash/background_activity_control.hpp"

#include <map>
#include <string>

#include "engine/runtime/synchronization.hpp"

namespace KestroComponent {
namespace {

struct Pause {
  int holders = 0;
  bool succeeded = false;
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

BackgroundActivityControl::BackgroundActivityControl(const hal::DeviceBase* controller)
    : controller_(controller && controller->getInterface() ? controller : nullptr) {
  if (!controller_) return;
  const CommonLock lock(pauses().mutex);
  Pause& pause = pauses().by_controller[controller_->getID()];
  if (!pause.succeeded)
    pause.succeeded = controller_->getInterface()->BMIC_PauseBackgroundActivity(controller_->getID());
  ++pause.holders;
}

BackgroundActivityControl::~BackgroundActivityControl() {
  if (!controller_) return;
  const CommonLock lock(pauses().mutex);
  Pause& pause = pauses().by_controller[controller_->getID()];
  if (--pause.holders > 0) return;
  pause = {};
  try {
    controller_->getInterface()->BMIC_ResumeBackgroundActivity(controller_->getID());
  } catch (const std::exception&) {  // the hardware hangs: nothing gets through to it anyway
  }
}

}  // namespace KestroComponent
