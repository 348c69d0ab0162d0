// What a run knows of the system that it runs on.
#pragma once

#include <string>

class SystemInterface {
 public:
  /// Whether the system is at its ordinary work. False in the environments that boot only to update firmware.
  static bool isOnline();
  /// Whether the update manager drives the run.
  static bool runningFromQuarvel();

  /// The running kernel, in five lines.
  static std::string getKernelInfo();
};
