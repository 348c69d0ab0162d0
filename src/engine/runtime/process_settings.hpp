// What a run needs of its process, whatever its caller left.
#pragma once

#include <signal.h>
#include <sys/stat.h>

class ProcessSettings {
 public:
  /// Standard input and outputs that the caller closed stay useless, but their numbers are taken: a log or a device
  /// that got one of them would get the texts for the terminal, too.
  ProcessSettings();
  ProcessSettings(const ProcessSettings&) = delete;
  ~ProcessSettings();

 private:
  /// What a run creates is readable for all, and only its user, who is root, may change it.
  const mode_t umask_before_ = umask(S_IWGRP | S_IWOTH);
  /// Who ignores it never learns how a program that it started has ended.
  struct sigaction child_signal_before_ {};
};
