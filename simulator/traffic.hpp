// The way from a simulated driver to its devices. Every command passes here: it is written down, takes its time, and a
// test can let a fault befall it.
#pragma once

#include <condition_variable>
#include <functional>
#include <iosfwd>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/megaraid_data.hpp"
#include "simulator/device.hpp"

namespace simulator {

enum class Fault {
  refused,     ///< the driver does not pass the command on
  timed_out,   ///< the driver gives the command up
  failed,      ///< the device answers with a hardware error
  not_ready,   ///< the device asks to be asked again later
  cut_short,   ///< only the first bytes of the reply come
  nonsense,    ///< the reply is random, also to a question that the device would refuse
  busy,        ///< the driver asks to be called again later
  unanswered,  ///< the driver's call does not return until the host ends
  ignored,     ///< the device says that it did it, and did nothing
  left_over,   ///< the same, but the driver says that only the first bytes of the data went over
  unheard,     ///< the device does it, and the driver gives up before it says so
};

/// A command as the log keeps it.
struct Passage {
  std::string device;
  Bytes block;
  std::size_t sent = 0;
  std::size_t wanted = 0;
  std::uint32_t timeout = 0;
  bool interrupted = false;  ///< the device had news to tell, and did nothing

  bool operator==(const Passage&) const = default;
  friend std::ostream& operator<<(std::ostream& stream, const Passage& passage);
};

using Match = std::function<bool(const Passage&)>;

/// Match a controller command by the opcode in its block, and any other by its first byte.
Match bmic(std::uint8_t opcode);
Match scsi(std::uint8_t opcode);
/// Matches an ATA command that travels as a SCSI command.
Match ata(std::uint8_t command);
Match nvme(std::uint8_t opcode);
/// Matches a command for a MegaRAID controller itself.
Match megaraid(MegaraidCommand command);
/// Matches a question that a node's driver answers itself.
Match driver_ioctl(unsigned long request);
Match any_command();

class Traffic {
 public:
  /// The fault befalls the next `times` commands that match. Of data that is cut short, `left` bytes go over.
  void disturb(Fault fault, Match match, unsigned times = 1, std::size_t left = 4);

  /// From now on the commands that match are answered so, whatever the device would say.
  void answer(Match match, Answer answer);

  std::vector<Passage> log() const;

  /// Returns when a command hangs in a driver.
  void wait_for_hang();

  /// Brings the command to the device. No answer: it did not reach it.
  std::optional<Answer> pass(Device& device, const Command& command);

  /// The same for a question to the driver of the device. For a command block it has the number of the ioctl.
  std::optional<Answer> pass(const Device& device, unsigned long ioctl, const Bytes& reply);

  // The time of the host. Devices may use the clock while they carry out a command.
  Clock::Time now() const;
  void let_pass(Clock::Time time);
  std::shared_ptr<Clock> clock() const { return clock_; }

  /// From now on no command gets through. What hangs comes back.
  void end();
  bool ended() const;

 private:
  struct Disturbance {
    Fault fault;
    Match match;
    unsigned times;
    std::size_t left;
  };
  std::optional<Answer> pass(const Device& device, const Command& command, const std::function<Answer()>& execute);
  /// The device's answer, with what the disturbance makes of it.
  static Answer disturbed(const Disturbance* disturbance, const Command& command,
                          const std::function<Answer()>& execute);
  const Disturbance* disturbance_of(const Passage& passage);
  const Answer* answer_for(const Passage& passage) const;

  const std::shared_ptr<Clock> clock_ = std::make_shared<Clock>();
  mutable std::mutex mutex_;
  std::condition_variable change_;
  std::vector<Disturbance> disturbances_;
  std::vector<std::pair<Match, Answer>> answers_;
  std::vector<Passage> log_;
  bool hanging_ = false;
  bool ended_ = false;
};

}  // namespace simulator
