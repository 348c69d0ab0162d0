#include "engine/runtime/signals.hpp"

#include <unistd.h>

#include <cerrno>
#include <cstring>

CommonSignalHandler::CommonSignalHandler(int signal, void (*handler)(int)) : signal_(signal) {
  struct sigaction action {};
  action.sa_handler = handler;
  sigaction(signal, nullptr, &before_);
  if (before_.sa_handler == SIG_IGN || sigaction(signal, &action, nullptr) == 0) return;
  const int error = errno;
  throw FailedSetSignalHandlerException() << "Signal: " << signal << " (" << strsignal(signal) << ")\n"
                                          << std::strerror(error) << "\n";
}

void StopSignals::note(int signal) {
  constexpr char message[] = "\nInterrupt detected, please wait while any active flash operations complete...\n";
  const int error = errno;  // of whatever the signal came between
  last_ = signal;
  [[maybe_unused]] const auto written = write(STDERR_FILENO, message, sizeof message - 1);
  errno = error;
}

SignalBlock::SignalBlock() {
  sigset_t blocked;
  sigemptyset(&blocked);
  for (const int signal : {SIGINT, SIGHUP, SIGTERM}) sigaddset(&blocked, signal);
  pthread_sigmask(SIG_BLOCK, &blocked, &before_);
}
