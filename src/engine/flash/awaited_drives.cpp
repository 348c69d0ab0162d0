/*
 * Keeps a question for each title under a mutex, and puts it without holding the lock, so that a
 * slow one doesn't block the other methods.
 */
#include "engine/flash/awaited_drives.hpp"

#include <utility>

namespace KestroComponent {

void AwaitedDrives::add(const std::string& title, IsBack is_back) {
  const CommonLock lock(mutex_);
  drives_[title] = std::move(is_back);
}

std::optional<std::string> AwaitedDrives::find() {
  for (;;) {
    std::pair<std::string, IsBack> drive;
    {
      const CommonLock lock(mutex_);
      if (drives_.empty()) return std::nullopt;
      // A copy, since give_up may replace the original while it is being asked.
      drive = *drives_.begin();
    }
    if (!drive.second()) return drive.first;
    const CommonLock lock(mutex_);
    drives_.erase(drive.first);
  }
}

std::optional<std::string> AwaitedDrives::first() {
  const CommonLock lock(mutex_);
  return drives_.empty() ? std::nullopt : std::optional(drives_.begin()->first);
}

void AwaitedDrives::give_up() {
  const CommonLock lock(mutex_);
  // The entries stay, so find goes on naming a drive.
  for (auto& [title, is_back] : drives_) is_back = [] { return false; };
}

}  // namespace KestroComponent
