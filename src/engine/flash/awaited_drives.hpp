// Drives that took new firmware in this run, or a part of it, and aren't back since. Others get none before they are:
// these may have died of it, or their array can't do without two drives.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>

#include "engine/runtime/synchronization.hpp"

namespace KestroComponent {

class AwaitedDrives {
 public:
  /// Puts the drive the question that found it missing, once, and tells whether it is back.
  using IsBack = std::function<bool()>;

  /// For a drive that wasn't back within `to_be_back`. The question may be put when its flash has ended, so it shares
  /// ownership of all that it uses.
  void add(const std::string& title, IsBack is_back);
  /// Asks them, and returns the title of one that still isn't back. Those that are back are forgotten.
  std::optional<std::string> find();
  /// The title of one of them, as far as is known. Nobody is asked.
  std::optional<std::string> first();
  /// From now on they count as missing without being asked.
  void give_up();

 private:
  CommonMutex mutex_;
  std::map<std::string, IsBack> drives_;  ///< by their titles
};

}  // namespace KestroComponent
