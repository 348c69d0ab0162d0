// Locks, threads and time of the storage library. Locks and threads are the standard library's.
#pragma once

#include <chrono>
#include <ctime>
#include <mutex>
#include <thread>
#include <vector>

#include "host/host.hpp"

namespace Common::Synchronization {

using ProcessMutex = std::mutex;
/// The lock that all devices of one tree share.
using RecursiveProcessMutex = std::recursive_mutex;

/// Destroying a thread waits for its end.
using Thread = std::jthread;
/// Threads that work side by side. clear() waits for all of them.
using ThreadGroup = std::vector<Thread>;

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
