// Locks, threads and time of the storage library. Locks are the standard library's.
#pragma once

#include <chrono>
#include <ctime>
#include <mutex>

#include "host/host.hpp"

namespace Common::Synchronization {

using ProcessMutex = std::mutex;
/// The lock that all devices of one tree share.
using RecursiveProcessMutex = std::recursive_mutex;

/// Waits for a device.
inline void Sleep(unsigned milliseconds) { host::machine().sleep(std::chrono::milliseconds(milliseconds)); }

/// The processor time of the whole process. Waiting for a device doesn't count.
class Timer {
 public:
  float elapsedSeconds() const { return static_cast<float>(std::clock() - start_) / CLOCKS_PER_SEC; }

 private:
  std::clock_t start_ = std::clock();
};

}  // namespace Common::Synchronization
