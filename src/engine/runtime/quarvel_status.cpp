#include "engine/runtime/quarvel_status.hpp"

#include <map>

namespace KestroComponent {

int QuarvelStatus::get(int code) {
  static const std::map<int, int> codes = {
      {0, 0},    // flashed, nothing left to do
      {2, 2},    // up to date
      {3, 3},    // nothing flashed: a discovery, an inventory, or no device left to flash
      {10, 3},   // help or version
      {20, 0},   // the new firmware is active
      {21, 1},   // the new firmware waits for a reboot or a power cycle
      {101, 1},  // the same, after an immediate activation that wasn't confirmed
      {102, 5},  // interrupted
      {103, 7},  // a device may not be flashed
      {106, 6},  // something that the run depends on failed
      {107, 7},  // a flash failed
      {130, 7},  // a command failed
      {140, 7},  // unexpected error
      {150, 7},  // internal error
  };
  const auto found = codes.find(code);
  if (found == codes.end()) throw UnknownExitStatusException() << "Attempted to map status " << code;
  return found->second;
}

std::string QuarvelStatus::strError(int code) {
  switch (code) {
    case 0: return "Selected devices updated successfully.";
    case 1: return "A reboot is required to complete update.";
    case 2: return "Update not needed. All selected devices are already up-to-date.";
    case 3: return "Update not attempted. All selected devices are either up-to-date or have newer versions installed.";
    case 5: return "Update interrupted by the user.";
    case 6: return "An internal tool error occurred. See engineering log for details.";
    case 7: return "A fatal error occurred. See engineering log for details.";
    default: return "Unknown";
  }
}

}  // namespace KestroComponent
