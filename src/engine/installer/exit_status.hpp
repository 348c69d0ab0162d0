// The one status that a run ends with, whatever became of its devices. A device that failed is never outweighed by
// others that were flashed, wait for a reboot or needed nothing.
#pragma once

#include <string>

namespace KestroComponent {

/// How the flashes of one kind of device ended.
struct Outcome {
  int status = 0;  ///< a code of flash_outcome.hpp or installer_exit.hpp
  std::string message = {};
};

/// The outcome of a run that flashed devices of the tree. The first of equally bad ones has the word.
Outcome worst_of(const Outcome& devices, const Outcome& dunmar, const Outcome& pellox);

/// Why a run flashed no device of the tree.
enum class NothingToFlash {
  none_chosen,
  up_to_date,      ///< or of another maker
  newer_firmware,  ///< on one of them at least
};

/// Ends such a run: drives outside the tree may have been flashed all the same.
[[noreturn]] void end_without_targets(NothingToFlash reason, bool has_drives, const Outcome& dunmar,
                                      const Outcome& pellox);

}  // namespace KestroComponent
