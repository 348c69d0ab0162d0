// The trace of SCSI and BMIC commands in the storage library's log: a line before each, and one that says how it ended.
// An ATA command leaves the trace of the SCSI command that carries it; other commands leave none. No run shows the
// lines: a stream has to be registered for their level, and without one they cost next to nothing.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "base/requests.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/common/synchronization.hpp"

namespace Core::SysMod {

void BeginLogBMICCommand(const Interface::SysMod::Command::BMICRequest& request);
void EndLogBMICCommand(bool ok, const Interface::SysMod::Command::BMICRequest& request);

void BeginLogSCSICommand(const Interface::SysMod::Command::SCSIRequest& request);
void EndLogSCSICommand(bool ok, const Interface::SysMod::Command::SCSIRequest& request);

/// For SCSI and BMIC commands that go through the device node of an array controller.
void BeginLogPTSCSICommand(const Interface::SysMod::Command::SCSIRequest& request);
void EndLogPTSCSICommand(bool ok, const Interface::SysMod::Command::SCSIRequest& request);

/// For SCSI commands that go as CSMI frames: to a SAS address behind a host bus adapter, or to a device behind an array
/// controller.
void BeginLogPTCSMICommand(std::uint8_t phy, const std::array<std::uint8_t, 8>& sasAddress,
                           const Interface::SysMod::Command::SCSIRequest& request);
void EndLogPTCSMICommand(bool ok, const Interface::SysMod::Command::SCSIRequest& request);

/// Logs at its end how much processor time the command took, when the library was started with profiling.
class CommandTimer {
 public:
  explicit CommandTimer(const char* kind, std::optional<std::uint8_t> code = std::nullopt,
                        int level = Common::DebugLogger::command)
      : kind_(kind), code_(code), level_(level) {}
  CommandTimer(const CommandTimer&) = delete;
  ~CommandTimer();

 private:
  const char* const kind_;
  const std::optional<std::uint8_t> code_;
  const int level_;
  const Common::Synchronization::Timer timer_;
};

}  // namespace Core::SysMod
