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

static std::vector<FileManager::FileHandler> opened(const std::vector<std::string>& paths) {
  std::vector<FileManager::FileHandler> files;
  for (const std::string& path : paths) files.emplace_back(path, FileManager::FileHandler::Mode::append);
  return files;
}

LastWords::LastWords(const std::vector<std::string>& logs) : logs_((present_ = this, opened(logs))) {}

void LastWords::say(int signal) {
  const std::string_view text = signal == SIGINT   ? "The run was told to end: signal 2 (Interrupt)\n"
                                : signal == SIGHUP ? "The run was told to end: signal 1 (Hangup)\n"
                                                   : "The run was told to end: signal 15 (Terminated)\n";
  for (const FileManager::FileHandler& log : present_.load()->logs_)
    [[maybe_unused]] const auto written = write(log.descriptor(), text.data(), text.size());
  for (const CommonSignalHandler& handler : present_.load()->handlers_)
    if (handler.signal() == signal) handler.give_back();
  raise(signal);  // it comes as soon as this returns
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
