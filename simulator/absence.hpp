// A drive is away for a while when it has taken new firmware. Its line in the host file says how long, and what becomes
// meanwhile of the commands to it.
#pragma once

#include "simulator/device.hpp"

namespace simulator {

class Absence {
 public:
  explicit Absence(const Declaration& declaration);

  void begin(Clock::Time now) { end_ = now + length_; }
  /// When the drive is or was back; 0: it never was away.
  Clock::Time end() const { return end_; }

  /// What whoever sends a command gets in place of the drive's answer.
  std::optional<Answer> answer(Clock::Time now) const { return now < end_ ? std::optional(answer_) : std::nullopt; }
  /// Whether the drive's controller doesn't see it either.
  bool is_unseen(Clock::Time now) const { return now < end_ && answer_.command_status == finds_none; }

 private:
  Clock::Time length_, end_{};
  Answer answer_;
};

}  // namespace simulator
