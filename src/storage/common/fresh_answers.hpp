// What changes by itself is asked of the devices, and not of the memory of system/command_gate.hpp:
//
//   const Common::FreshAnswers now;
//   const PhysicalDeviceIterator devices(controller.handle());
#pragma once

#include "host/watch.hpp"

namespace Common {

/// To the end of the block, for all that the thread asks.
class FreshAnswers : host::ForNow<bool> {
 public:
  FreshAnswers() : ForNow(wanted_, true) {}
  static bool wanted() { return wanted_; }

 private:
  static inline constinit thread_local bool wanted_ = false;
};

}  // namespace Common
