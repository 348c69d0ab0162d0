// What every simulated device is: something that answers commands.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/csmi_driver.hpp"
#include "base/payloads.hpp"
#include "base/sense_data.hpp"
#include "simulator/clock.hpp"
#include "simulator/declaration.hpp"

namespace simulator {

using Bytes = std::vector<std::uint8_t>;

struct Command {
  std::span<const std::uint8_t> block;
  std::span<const std::uint8_t> sent;  ///< the data that came with it
  std::size_t wanted = 0;              ///< how many bytes the host takes back
  std::uint32_t timeout = 0;           ///< seconds
};

constexpr std::uint8_t good = 0x00;
constexpr std::uint8_t check_condition = 0x02;
constexpr std::uint16_t out_of_time = 0x0B;
// Not statuses: what becomes of a command that doesn't reach its device.
constexpr std::uint16_t try_again = 0xFFFF;       ///< the driver's call fails, since it is busy
constexpr std::uint16_t driver_refuses = 0xFFFE;  ///< it refuses to send it
constexpr std::uint16_t finds_none = 0xFFFD;      ///< it knows no such device

struct Answer {
  Bytes data;
  std::uint8_t status = good;
  Bytes sense;
  /// What the driver says of the command: 0 done, 1 see the status, 2 fewer bytes than wanted, 0Bh timed out.
  std::uint16_t command_status = 0;
  /// Of the data, either way: how many bytes didn't go over, as the driver counts them.
  std::uint32_t rest = 0;
  /// What an NVMe drive says, in place of status and sense: its status code, the type of the code in bits 8 to 10.
  std::uint16_t nvme_status = 0;
  /// How long the device took, beyond the time for each command.
  Clock::Time took{};

  static Answer refusal(SenseData reason);
};

/// The reasons for which devices refuse.
constexpr SenseData invalid_opcode{0x05, 0x20, 0x00, {}};
constexpr SenseData invalid_field{0x05, 0x24, 0x00, {}};
constexpr SenseData invalid_data{0x05, 0x26, 0x00, {}};
constexpr SenseData wrong_sequence{0x05, 0x2C, 0x00, {}};
constexpr SenseData becoming_ready{0x02, 0x04, 0x01, {}};
constexpr SenseData hardware_error{0x04, 0x44, 0x00, {}};

class Device {
 public:
  explicit Device(Declaration& declaration)
      : command_time(declaration.seconds("command-time")), declaration_(declaration) {}
  Device(const Device&) = delete;
  virtual ~Device() = default;

  virtual Answer execute(const Command& command) = 0;
  /// What whoever sends it the command gets: a device may be away, or have news to tell first.
  virtual Answer answer(const Command& command) { return execute(command); }
  /// When it is or was back from its last absence; 0: it never was away.
  virtual Clock::Time back_at() const { return {}; }
  /// The host has been rebooted.
  virtual void power_on() {}
  /// From now on a controller that makes arrays of its drives hears first what it has to tell when it is switched on.
  virtual void greet_controller() {}

  /// Another one of its kind sits in its place from now on.
  virtual void replace(const std::string& /*model*/, const std::string& /*serial*/) {}

  /// How a controller that the device hangs on reports it.
  virtual void describe(payload::PHYSICAL_DRIVE_STATUS&) const {}
  /// How a controller that erases it says how far it is.
  virtual std::uint16_t erase_word() const { return 0; }
  /// The declared bay that it sits in; 0: the next free one.
  std::uint8_t bay() const { return declaration_.number("bay", 0); }
  /// A test can change what a controller reports.
  std::function<void(payload::PHYSICAL_DRIVE_STATUS&)> tells;

  SasAddress sas_address() const {
    return std::bit_cast<SasAddress>(be64(0x5000'5100'0000'0000 + declaration_.ordinal));
  }

  Declaration& declaration() const { return declaration_; }

  // The host gives it these.
  std::string name;  ///< as tests and the log call it
  std::shared_ptr<Clock> clock = std::make_shared<Clock>();

  const Clock::Time command_time;  ///< that it takes for each

 protected:
  Declaration& declaration_;
};

/// Puts a text into a field of fixed width, filled up with blanks, as devices do.
template <std::size_t Width>
void put(char (&field)[Width], std::string_view text) {
  for (std::size_t i = 0; i < Width; ++i) field[i] = i < text.size() ? text[i] : ' ';
}

}  // namespace simulator
