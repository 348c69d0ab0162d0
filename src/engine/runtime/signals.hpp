// What happens on the signals that end a process, for the length of a block. By default they end it at once. That is
// right until something is sent to a device, and LastWords only has the logs tell it; from then on StopSignals stands
// in the way, to the end of the run.
#pragma once

#include <atomic>
#include <csignal>
#include <string>
#include <vector>

#include "engine/runtime/exception.hpp"
#include "engine/runtime/files.hpp"

/// Calls the handler on a signal. At the end whatever was in force before is so again.
class CommonSignalHandler {
 public:
  FW_EXCEPTION(FailedSetSignalHandlerException, RuntimeExceptionBase, "Failed to modify the signal handler");

  /// What the caller of the program has it ignore stays ignored, as nohup does with SIGHUP. A system call that the
  /// signal interrupts fails with EINTR; SignalBlock protects those that mustn't.
  CommonSignalHandler(int signal, void (*handler)(int));
  CommonSignalHandler(const CommonSignalHandler&) = delete;
  ~CommonSignalHandler() { give_back(); }

  int signal() const { return signal_; }
  /// What the end does, for a handler that has the signal take its course.
  void give_back() const { sigaction(signal_, &before_, nullptr); }

 private:
  int signal_;
  struct sigaction before_ {};
};

/// While there is one, Ctrl-C, a closed terminal and a request to end leave a line in the logs before they do what they
/// would have done.
class LastWords {
 public:
  /// By their paths.
  explicit LastWords(const std::vector<std::string>& logs);

 private:
  static void say(int signal);
  static inline std::atomic<const LastWords*> present_ = nullptr;

  const std::vector<FileManager::FileHandler> logs_;  ///< open already, since a handler may do little more than write
  const CommonSignalHandler handlers_[3] = {{SIGINT, say}, {SIGHUP, say}, {SIGTERM, say}};
};

/// While there is one, Ctrl-C, a closed terminal (SIGHUP) and a request to end (SIGTERM) are only noted: the device
/// that is being flashed is finished, and whoever has others to flash asks here first. A second signal changes nothing,
/// since half an image helps nobody.
class StopSignals {
 public:
  /// The last of them that came, or 0.
  static int last() { return last_; }

 private:
  static void note(int signal);
  static inline std::atomic<int> last_ = 0;

  /// Around the handlers, so that no signal is forgotten that one of them noted, and none is left over for the next.
  struct Forgetting {
    Forgetting() { last_ = 0; }
    ~Forgetting() { last_ = 0; }
  } forgetting_;
  const CommonSignalHandler handlers_[3] = {{SIGINT, note}, {SIGHUP, note}, {SIGTERM, note}};
};

/// Keeps the same signals from the calling thread, and from the threads that it starts, so that they can't cut off a
/// driver call. They arrive at another thread, or afterwards.
class SignalBlock {
 public:
  SignalBlock();
  SignalBlock(const SignalBlock&) = delete;
  ~SignalBlock() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }

 private:
  sigset_t before_;
};
