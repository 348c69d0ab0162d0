// What a command hands to the transport, and what the transport fills in. A request borrows its buffers for one call.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "base/bytes.hpp"

namespace Interface::SysMod::Command {

/// Which way the data goes, seen from the host. Message: there is none, and the controller itself is spoken to.
enum class EnTransferType : std::uint32_t { In = 0, Out = 2, Message = 3, InOut = 4, None = 5 };

/// How a command ended, as far as it reached a device. One that didn't may carry no status at all: that it was sent is
/// said by the call that sent it.
struct Outcome {
  /// Command statuses with which the device did what it was told, and moved another amount of data than asked for.
  static constexpr std::uint16_t fewer_bytes = 2, more_bytes = 3;

  std::int32_t lowLevelStatus = 0;  ///< why the command didn't reach the device
  std::uint16_t commandStatus = 0;  ///< the driver's word
  std::uint8_t scsiStatus = 0;      ///< the device's word
  std::span<std::uint8_t> sense;    ///< the caller's buffer
  std::uint32_t senseLength = 0;    ///< how much of it was filled
  std::uint32_t rest = 0;           ///< bytes of the data that didn't go over, where the driver counts them

  /// Forgets the last run.
  void clear() {
    rest = 0;
    lowLevelStatus = 0;
    commandStatus = 0;
    scsiStatus = 0;
    senseLength = 0;
  }

  /// Whether the device carried out the command.
  bool good() const {
    const bool driver_content = commandStatus == 0 || commandStatus == fewer_bytes || commandStatus == more_bytes;
    return lowLevelStatus == 0 && scsiStatus == 0 && driver_content;
  }
};

struct SCSIRequest : Outcome {
  EnTransferType transferType = EnTransferType::None;
  std::uint32_t timeout = 0;  ///< seconds
  std::span<const std::uint8_t> cdb;
  std::span<std::uint8_t> data;
  bool hasSecret = false;  ///< a log tells only which command it is

  /// Whether the device was sent something and left a part of it. Firmware that it keeps then isn't the image.
  bool leftSome() const { return transferType == EnTransferType::Out && (commandStatus == fewer_bytes || rest != 0); }
  bool good() const { return Outcome::good() && !leftSome(); }
};

struct BMICRequest : Outcome {
  EnTransferType transferType = EnTransferType::None;
  std::uint32_t timeout = 0;  ///< seconds
  std::uint8_t opcode = 0;
  std::uint32_t index = 0;
  std::uint16_t driveNumber = 0;
  std::span<std::uint8_t> data;
  std::uint32_t blockCount = 0;  ///< when not 0, the block carries it in place of the data's length

  /// The command block. Its length has 16 bits: whoever sends the request refuses more data than that.
  std::array<std::uint8_t, 10> cdb() const;
};

struct ATARequest : Outcome {
  /// Previous: features 15:8, count 15:8, LBA 31:24, 39:32, 47:40. Current: features, count, LBA 7:0, 15:8, 23:16,
  /// device, command.
  using TaskFile = std::array<std::uint8_t, 8>;

  EnTransferType transferType = EnTransferType::None;
  std::uint32_t timeout = 0;  ///< seconds
  TaskFile previous{};
  TaskFile current{};
  /// Error, count 15:8, 7:0, LBA 31:24, 7:0, 39:32, 15:8, 47:40, 23:16, device, status, and the response code of the
  /// sense data that brought them.
  std::array<std::uint8_t, 12> returned{};
  std::span<std::uint8_t> data;
};

/// The admin command as the Linux pass-through lays it out.
struct NVMEAdminCommand {
  std::uint8_t opcode;
  std::uint8_t flags;
  le16 reserved;
  le32 namespaceId;
  le32 dword2;
  le32 dword3;
  le64 metadata;
  le64 data;
  le32 metadataLength;
  le32 dataLength;
  le32 dword10;
  le32 dword11;
  le32 dword12;
  le32 dword13;
  le32 dword14;
  le32 dword15;
  le32 timeoutMilliseconds;
  le32 result;
};
static_assert(sizeof(NVMEAdminCommand) == 72);

struct NVMERequest {
  EnTransferType transferType = EnTransferType::None;
  std::uint32_t timeout = 0;  ///< seconds
  NVMEAdminCommand command{};
  std::span<std::uint8_t> data;
  std::int32_t lowLevelStatus = 0;
  std::uint16_t commandStatus = 0;
};

struct SMPRequest {
  std::uint8_t phy = 0;
  std::uint8_t port = 0;
  std::array<std::uint8_t, 8> sasAddress{};
  std::uint8_t frameType = 0;
  std::uint8_t function = 0;
  std::array<std::uint8_t, 2> parameters{};
  std::span<std::uint8_t> request;
  std::array<std::uint8_t, 2> returned{};
  std::span<std::uint8_t> response;
  std::uint32_t status = 0;  ///< not 0: failed
};

struct LogicalIORequest {
  EnTransferType transferType = EnTransferType::In;
  std::uint64_t lba = 0;
  std::span<std::uint8_t> data;
  std::uint16_t blockSize = 0;  ///< bytes; 0 stands for 512
  std::uint32_t status = 0;     ///< not 0: failed
};

struct CSMIRequest {
  std::uint8_t pause = 0;  ///< 1 pauses background activity, 0 resumes it
  std::array<std::uint8_t, 7> reserved{};
};

struct ControllerResetRequest {
  std::uint8_t type = 0;
};

}  // namespace Interface::SysMod::Command
