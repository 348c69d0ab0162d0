#include "engine/runtime/signals.hpp"

#include <cerrno>
#include <cstring>

CommonSignalHandler::CommonSignalHandler(int signal, void (*handler)(int)) : signal_(signal) {
  struct sigaction action {};
  action.sa_handler = handler;
  if (sigaction(signal, &action, &before_) != 0) {
    const int error = errno;
    throw FailedSetSignalHandlerException() << "Signal: " << signal << " (" << strsignal(signal) << ")\n"
                                            << std::strerror(error) << "\n";
  }
}

SignalBlock::SignalBlock(int signal) {
  sigset_t blocked;
  sigemptyset(&blocked);
  sigaddset(&blocked, signal);
  pthread_sigmask(SIG_BLOCK, &blocked, &before_);
}
