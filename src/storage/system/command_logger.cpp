/*
 * Turns requests into single lines of text for the debug log. The public functions hand their
 * pieces to log, which asks first whether the level is wanted and only then joins them, using the
 * small stream operators here for hexadecimal numbers, byte runs and directions. Command blocks
 * pass through command_block, so that a request with a secret shows no more than its opening
 * bytes. CommandTimer stands apart: it writes its line when it is destroyed.
 */
#include "storage/system/command_logger.hpp"

#include <algorithm>
#include <iomanip>
#include <sstream>

#include "storage/core/module.hpp"

namespace Core::SysMod {
namespace {

using Common::DebugLogger;
using Interface::SysMod::Command::BMICRequest;
using Interface::SysMod::Command::EnTransferType;
using Interface::SysMod::Command::SCSIRequest;

// A number with its least count of digits: value 10 with 2 digits prints as 0A. A wider value is
// not cut.
struct Hex {
  std::uint32_t value;
  int digits;
};
std::ostream& operator<<(std::ostream& line, Hex hex) {
  // Only the base is set back. The fill character and upper case stay on the stream, which does no
  // harm on the short-lived one in log.
  return line << std::hex << std::uppercase << std::setfill('0') << std::setw(hex.digits) << hex.value << std::dec;
}

struct HexBytes {
  std::span<const std::uint8_t> bytes;
};
std::ostream& operator<<(std::ostream& line, HexBytes hex) {
  for (const std::uint8_t byte : hex.bytes) line << Hex{byte, 2};
  return line;
}

std::ostream& operator<<(std::ostream& line, EnTransferType direction) {
  switch (direction) {
    case EnTransferType::In: return line << "In";
    case EnTransferType::Out: return line << "Out";
    case EnTransferType::InOut: return line << "InOut";
    case EnTransferType::Message: return line << "Message";
    case EnTransferType::None: return line << "None";
  }
  return line;
}

const char* outcome(bool ok) { return ok ? "OK" : "Failed"; }

/// Its first two bytes say which command it is.
HexBytes command_block(const SCSIRequest& request) {
  // The min is needed because first must not be asked for more bytes than the block has.
  return {request.hasSecret ? request.cdb.first(std::min<std::size_t>(2, request.cdb.size())) : request.cdb};
}

// Made unsigned so that a negative status prints as its bit pattern: -1 becomes FFFFFFFF.
Hex low_level_status(const SCSIRequest& request) { return {static_cast<std::uint32_t>(request.lowLevelStatus), 8}; }

template <class... Piece>
void log(int level, const Piece&... pieces) {
  // Checked before the stream is built, which keeps a silent level cheap.
  if (!DebugLogger::QueryIsLoggable(level)) return;
  std::ostringstream line;
  (line << ... << pieces);
  DebugLogger::LogMessage(level, line.str());
}

}  // namespace

void BeginLogBMICCommand(const BMICRequest& request) {
  // A request with a block count shows that count, marked as blocks; with a count of 0 the size of
  // the buffer in bytes is shown.
  const bool in_blocks = request.blockCount != 0;
  log(DebugLogger::bmic, "BMIC(", Hex{request.opcode, 2}, ",", Hex{request.index, 8}, ") Dir:", request.transferType,
      ",DBS:", in_blocks ? request.blockCount : request.data.size(), in_blocks ? "(Blocks)" : "");
}

void EndLogBMICCommand(bool ok, const BMICRequest& request) {
  log(DebugLogger::bmic, "BMIC(", Hex{request.opcode, 2}, ") Status:", outcome(ok));
}

void BeginLogSCSICommand(const SCSIRequest& request) { log(DebugLogger::scsi, "SCSI(", command_block(request), ")"); }

void EndLogSCSICommand(bool ok, const SCSIRequest& request) {
  // Widened because a stream would print an 8-bit status as a character.
  log(DebugLogger::scsi, "SCSI(", command_block(request), ") Status:", outcome(ok),
      ",bStatus:", unsigned{request.scsiStatus}, ",LLCode:0x", low_level_status(request));
}

void BeginLogPTSCSICommand(const SCSIRequest& request) {
  log(DebugLogger::scsi, "SCSIPT(", command_block(request), ") Dir:", request.transferType,
      ",DBS:", request.data.size(), ",SBS:", request.sense.size());
}

void EndLogPTSCSICommand(bool ok, const SCSIRequest& request) {
  if (ok)
    log(DebugLogger::scsi, "SCSIPT(", command_block(request), ") Status:OK,DBS:", request.data.size());
  else
    log(DebugLogger::scsi, "SCSIPT(", command_block(request), ") Status:Failed,LLCode:0x", low_level_status(request),
        ",DBS:", request.data.size());
}

void BeginLogPTCSMICommand(std::uint8_t phy, const std::array<std::uint8_t, 8>& sasAddress,
                           const SCSIRequest& request) {
  log(DebugLogger::csmi, "CSMIPT(", command_block(request), ") Address:", Hex{phy, 2}, ",", HexBytes{sasAddress},
      ",Dir:", request.transferType, ",DBS:", request.data.size(), ",SBS:", request.sense.size());
}

void EndLogPTCSMICommand(bool ok, const SCSIRequest& request) {
  log(DebugLogger::csmi, "CSMIPT(", command_block(request), "),Status:", outcome(ok), ",DBS:", request.data.size(),
      ",bStatus:", unsigned{request.scsiStatus}, ",LLCode:", low_level_status(request));
}

// The timer starts with the object, so the object has to be declared before the command is sent
// and live until it returns.
CommandTimer::~CommandTimer() {
  if (!Interface::VantleMod::profilingEnabled()) return;
  const double seconds = timer_.elapsedSeconds();
  // Tests whether a code was given, not its value: code 0 is still printed, as 0x00.
  if (code_)
    DebugLogger::Log(level_, "%s 0x%02X took %f seconds", kind_, *code_, seconds);
  else
    DebugLogger::Log(level_, "%s took %f seconds", kind_, seconds);
}

}  // namespace Core::SysMod
