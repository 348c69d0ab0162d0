/*
 * Pauses a controller's background activity while at least one object for it lives. The objects
 * share one entry for each controller id: the constructor counts itself in and pauses unless that
 * is done, and the last destructor resumes.
 */
#include "engine/flash/background_activity_control.hpp"

#include <utility>

#include "engine/runtime/ask_until.hpp"

namespace KestroComponent {

std::vector<std::string> PausedControllers::titles() {
  const CommonLock lock(mutex_);
  std::vector<std::string> titles;
  // A pause still being tried, or a resume not confirmed, counts too, as the controller may be
  // paused then.
  for (const auto& [id, pause] : by_id_)
    if (pause.succeeded || pause.attempts != 0 || pause.is_let_go) titles.push_back(pause.title);
  return titles;
}

// The lock isn't held during a command, which may never return.

BackgroundActivityControl::BackgroundActivityControl(const hal::DeviceBase* controller, PausedControllers& paused)
    : controller_(controller && controller->getInterface() ? controller : nullptr), paused_(paused) {
  if (!controller_) return;
  const std::string id = controller_->getID(), title = controller_->title();
  {
    const CommonLock lock(paused_.mutex_);
    PausedControllers::Pause& pause = paused_.by_id_[id];
    // Counted even if the pause fails, because the destructor subtracts one regardless.
    ++pause.holders;
    pause.title = title;
    if (pause.succeeded) return;
    ++pause.attempts;
  }
  const host::MustFinish pausing;  // whoever left here would leave the controller paused
  const bool done = hal::succeeds([&] { return controller_->commands().BMIC_PauseBackgroundActivity(id); });
  const CommonLock lock(paused_.mutex_);
  PausedControllers::Pause& pause = paused_.by_id_[id];
  --pause.attempts;
  pause.succeeded = pause.succeeded || done;
}

BackgroundActivityControl::~BackgroundActivityControl() {
  if (!controller_) return;
  const std::string id = controller_->getID();
  bool is_paused = false;
  {
    const CommonLock lock(paused_.mutex_);
    PausedControllers::Pause& pause = paused_.by_id_[id];
    // With two holders the first to go leaves 1 and returns; the second reaches 0 and resumes.
    if (--pause.holders > 0) return;
    // Cleared so that the next holder sends the pause again.
    is_paused = std::exchange(pause.succeeded, false);
    pause.is_let_go = pause.is_let_go || is_paused;
  }
  const host::MustFinish resuming;
  const auto resume = [&] {
    return hal::succeeds([&] { return controller_->commands().BMIC_ResumeBackgroundActivity(id); });
  };
  // One that it missed would leave it paused for good. Many controllers know neither command.
  const bool resumed = is_paused ? ask_until(std::chrono::seconds(4), resume) : resume();
  const CommonLock lock(paused_.mutex_);
  if (resumed) paused_.by_id_[id].is_let_go = false;
}

}  // namespace KestroComponent
