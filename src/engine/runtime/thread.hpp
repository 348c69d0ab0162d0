// A thread whose owner can go on without it when a driver call never returns. Nobody cancels a thread: that could end
// the whole process.
#pragma once

#include <functional>
#include <thread>

#include "engine/runtime/exception.hpp"

/// It never sees the signals that end a process. A thread that wasn't joined when the object is destroyed is abandoned
/// and may run on for ever, so its function owns a share of all that it uses:
///
///   auto worker = std::make_shared<Worker>(queue);
///   CommonThread thread([worker] { worker->run(); });  // no exception may leave it
class CommonThread {
 public:
  FW_EXCEPTION(FailedCreateThreadException, RuntimeExceptionBase, "Failed to create thread");

  explicit CommonThread(std::function<void()> function);
  CommonThread(CommonThread&&) = default;
  /// Abandons the thread that was here.
  CommonThread& operator=(CommonThread&& other);
  ~CommonThread() { abandon(); }

  void join() { thread_.join(); }

  /// The number that the thread has in the logs.
  unsigned getID() { return static_cast<unsigned>(thread_.native_handle()); }
  static unsigned getCurrentThreadID() { return static_cast<unsigned>(pthread_self()); }

 private:
  void abandon() {
    if (thread_.joinable()) thread_.detach();
  }

  std::thread thread_;
};
