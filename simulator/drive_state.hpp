// How a drive is. Its line in the host file says it in a word, `sas-drive state=failed`, and all that asks about the
// drive hears of it.
#pragma once

#include "simulator/device.hpp"

namespace simulator {

class DriveState {
 public:
  explicit DriveState(const Declaration& declaration);

  /// Makes the controller's report of a healthy drive that of this one.
  void describe(payload::PHYSICAL_DRIVE_STATUS& status) const;
  /// As the controller tells how far it has erased the drive.
  std::uint16_t erase_word() const;
  /// What the drive answers when it is asked how it is.
  SenseData sense() const;

  enum Erase : std::uint8_t { none, queued, running, completed, failed, aborted };
  Erase erase() const { return state_.erase; }
  /// Begins to erase it, as an erase word says how.
  void erase(std::uint16_t word);

 private:
  struct State {
    bool answers = true, has_size = true;
    std::uint8_t failure = 0, support = 0;
    std::uint16_t flags = 0;
    Erase erase = none;
  };
  State state_;
  std::uint8_t percent_;                ///< of the drive that is erased
  std::uint8_t how_ = 2 << 3 | 4 << 5;  ///< it is: overwritten, by a sanitize
};

}  // namespace simulator
