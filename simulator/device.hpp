// What every simulated device is: something that answers commands.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "base/csmi_driver.hpp"
#include "base/payloads.hpp"
#include "base/sense_data.hpp"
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
constexpr std::uint16_t try_again = 0xFFFF;  ///< not a status: the driver's call itself fails, being busy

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
  explicit Device(Declaration& declaration) : declaration_(declaration) {}
  Device(const Device&) = delete;
  virtual ~Device() = default;

  virtual Answer execute(const Command& command) = 0;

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

  std::string name;  ///< as tests and the log call it; the host gives it

 protected:
  Declaration& declaration_;
};

/// Puts a text into a field of fixed width, filled up with blanks, as devices do.
template <std::size_t Width>
void put(char (&field)[Width], std::string_view text) {
  for (std::size_t i = 0; i < Width; ++i) field[i] = i < text.size() ? text[i] : ' ';
}

}  // namespace simulator
