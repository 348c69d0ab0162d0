// The drives that took new firmware in this run, or a part of it, and are silent since. They may have died of it, and
// others would get the same: while one is silent, no other drive gets any.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>

#include "engine/runtime/synchronization.hpp"

namespace KestroComponent {

class SilentDrives {
 public:
  /// Puts the drive the question that found it silent, once, and tells whether it answers.
  using IsBack = std::function<bool()>;

  /// For a drive that hasn't answered for `to_be_back`. It may be asked after its flash has ended, so the question
  /// shares ownership of all that it uses.
  void add(const std::string& title, IsBack is_back);
  /// Asks them, and returns the title of one that is still silent. Those that are back are forgotten.
  std::optional<std::string> find();
  /// From now on they count as silent without being asked.
  void give_up();

 private:
  CommonMutex mutex_;
  std::map<std::string, IsBack> drives_;  ///< by their titles
};

}  // namespace KestroComponent
