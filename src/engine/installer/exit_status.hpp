// How a run ends, whatever became of its devices: the worst outcome of a flash decides. So a device that failed is
// never outweighed by others that were flashed, wait for a reboot or needed nothing.
#pragma once

#include <string>

namespace KestroComponent {

/// What became of the chosen devices of one kind.
struct Outcome {
  /// 0 as long as there is none. Devices that were to be flashed have a code of flash_outcome.hpp. Those that were left
  /// alone have that of FlashNotRequiredException or, because of newer firmware, of NoFlashAttemptMadeException.
  int status = 0;
  std::string message = {};

  /// The first of equally bad outcomes has the word.
  void add(const Outcome& other) {
    if (other.status > status) *this = other;
  }
};

/// `devices` are those of the tree.
[[noreturn]] void end_run(const Outcome& devices, const Outcome& dunmar, const Outcome& pellox);

}  // namespace KestroComponent
