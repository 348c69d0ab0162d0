#include "engine/runtime/process_settings.hpp"

#include <fcntl.h>
#include <unistd.h>

ProcessSettings::ProcessSettings() {
  int file;
  do file = open("/", O_RDONLY);
  while (file >= 0 && file <= STDERR_FILENO);
  if (file > STDERR_FILENO) close(file);
  sigaction(SIGCHLD, nullptr, &child_signal_before_);
  if (child_signal_before_.sa_handler == SIG_IGN) signal(SIGCHLD, SIG_DFL);
}

ProcessSettings::~ProcessSettings() {
  sigaction(SIGCHLD, &child_signal_before_, nullptr);
  umask(umask_before_);
}
