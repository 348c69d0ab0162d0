// The DDFF package: drive firmware that a controller keeps and installs by itself. It consists of a header with
// checksums, a status that the controller goes on writing, a request that names the drive, a program for the controller
// to run, and the data that the program sends.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "base/payloads.hpp"

namespace DDFF {

inline constexpr std::uint32_t DDFF_SIGNATURE = 0x436C4272;  ///< "rBlC"

namespace STATUS {
enum : std::uint32_t {
  DDFF_UNKNOWN = 0x0,
  DDFF_LOADING = 0x1,
  DDFF_PENDING = 0x2,
  DDFF_RUNNING = 0x4,
  DDFF_CANCELLED = 0x8,
  DDFF_SUCCESS = 0x10,
  DDFF_ERROR = 0x20,
  DDFF_PAUSED = 0x40,
  // These are commands to the controller, and no package's status.
  DDFF_PAUSE_ALL = 0x10000,
  DDFF_RESUME_ALL = 0x20000,
  DDFF_CANCEL_ALL = 0x40000,
  DDFF_FAST_ALL = 0x80000,
  DDFF_REFRESH = 0x100000,
};
}  // namespace STATUS

namespace REQUEST {
enum : std::uint16_t {
  DDFF_FLAG_DEBUG = 0x1,
  DDFF_FLAG_DOWNGRADE = 0x2,
  DDFF_FLAG_REFLASH = 0x4,
  DDFF_FLAG_FAST = 0x8,
  DDFF_FLAG_IMMED = 0x10,
};
}  // namespace REQUEST

namespace INSTRUCTION {
/// For wFlags.
enum : std::uint16_t {
  DDFF_IGNORE_ERRORS = 0x0001,
  DDFF_SENSE_KEY = 0x0010,
  DDFF_SENSE_ASC = 0x0020,
  DDFF_SENSE_ASQ = 0x0040,
  DDFF_PAUSE_IO = 0x0060,  ///< no bit of its own
  DDFF_SENSE_MASK = 0x00F0,
};
/// For dwSCSIParameterFlags.
enum : std::uint8_t {
  DDFF_DIS_DISCON = 0x01,
  DDFF_NEG_5MHZ_ASYNC = 0x02,
  DDFF_DATA_OUT = 0x04,
  DDFF_NEG_10MHZ = 0x08,
  DDFF_NEG_NARROW = 0x10,
  DDFF_NEG_WIDE = 0x20,
  DDFF_NEG_20MHZ = 0x40,
  DDFF_AUTOSENSE = 0x80,
};
/// For bCommand.
enum : std::uint8_t { DDFF_CMD_SLEEP = 1, DDFF_CMD_BUS_DEVICE_RESET = 2, DDFF_CMD_BUS_RESET = 3 };
}  // namespace INSTRUCTION

/// A command for the drive, which gets a minute. Its block has 6 to 16 bytes; throws std::length_error for another.
payload::DDFF_SCSI_INST scsi_instruction(std::span<const std::uint8_t> cdb);
/// The same command, bringing the drive a part of the package's data.
payload::DDFF_SCSI_INST with_data(payload::DDFF_SCSI_INST command, std::size_t offset, std::size_t size);
/// The same command where it may fail. It can be repeated until it doesn't.
payload::DDFF_SCSI_INST attempt(payload::DDFF_SCSI_INST command, std::uint16_t repetitions = 0);

/// A command to the controller itself. Throws std::invalid_argument for code 0, std::length_error for more than 15
/// bytes of parameters.
payload::DDFF_CTRL_INST controller_instruction(std::uint8_t command, std::span<const std::uint8_t> parameters = {});
/// The controller measures the time in units of its own.
payload::DDFF_CTRL_INST sleep_instruction(std::uint16_t time);
payload::DDFF_CTRL_INST bus_device_reset_instruction();

/// One entry of the program, of either kind.
class Instruction {
 public:
  Instruction(const payload::DDFF_SCSI_INST& scsi) : bytes_(std::bit_cast<Bytes>(scsi)) {}
  Instruction(const payload::DDFF_CTRL_INST& controller) : bytes_(std::bit_cast<Bytes>(controller)) {}

  using Bytes = std::array<std::uint8_t, 40>;
  const Bytes& bytes() const { return bytes_; }

 private:
  Bytes bytes_;
};

/// What the header, the status and the request take before the program.
inline constexpr std::size_t fixed_size = sizeof(payload::ZEPHAL_DDFF_FIXED);
/// A controller takes a package in pieces of one size, and counts them in eight bits.
inline constexpr std::size_t piece_size = sizeof(payload::ZEPHAL_DDFF_CHUNK), most_pieces = 0xFF,
                             most_bytes = most_pieces * piece_size;
/// How many bytes may stand before the data. Each controller tells which of the two holds for it.
inline constexpr std::size_t small_table = 1024, large_table = 4096;

/// The status of a package that is made now, and on its way to the controller.
payload::DDFF_STATUS new_status();

/// What a package says of itself and the drive. Each text is cut to the width of its field.
struct Texts {
  std::string_view component;  ///< who brings the firmware
  std::string_view version;    ///< of the new firmware
  std::string_view model;      ///< the vendor in the first eight characters, then the product
  std::string_view firmware;   ///< that the drive runs
  std::string_view serial_number;
};
payload::DDFF_REQUEST request(const Texts& texts);

/// The whole package. Sizes, offsets, counts and checksums are filled in; the rest of the records is the caller's.
std::vector<std::uint8_t> package(payload::DDFF_STATUS status, payload::DDFF_REQUEST request,
                                  std::span<const Instruction> program, std::span<const std::uint8_t> data);

/// False for what a controller tells of a package as a rule: that begins with the status and ends with the request.
bool is_whole_package(std::span<const std::uint8_t> bytes);
/// What follows the header, if there is one: the status and what comes behind it.
std::span<const std::uint8_t> without_header(std::span<const std::uint8_t> bytes);
/// The program's entry of this number, from 0 on. Empty when not all of it is there.
std::span<const std::uint8_t> instruction_in(std::span<const std::uint8_t> bytes, std::uint32_t number);

}  // namespace DDFF
