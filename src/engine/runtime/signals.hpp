// What happens on a signal such as Ctrl-C (SIGINT), for the length of a block.
#pragma once

#include <csignal>

#include "engine/runtime/exception.hpp"

/// Calls the handler on a signal. At the end whatever was in force before is so again.
class CommonSignalHandler {
 public:
  FW_EXCEPTION(FailedSetSignalHandlerException, RuntimeExceptionBase, "Failed to modify the signal handler");

  /// A system call that the signal interrupts fails with EINTR; SignalBlock protects those that mustn't.
  CommonSignalHandler(int signal, void (*handler)(int));
  CommonSignalHandler(const CommonSignalHandler&) = delete;
  ~CommonSignalHandler() { sigaction(signal_, &before_, nullptr); }

 private:
  int signal_;
  struct sigaction before_ {};
};

/// Keeps a signal from the calling thread, and from the threads that it starts, so that it can't cut off a driver call.
/// It arrives at another thread, or afterwards.
class SignalBlock {
 public:
  explicit SignalBlock(int signal);
  SignalBlock(const SignalBlock&) = delete;
  ~SignalBlock() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }

 private:
  sigset_t before_;
};
