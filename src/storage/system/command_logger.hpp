// The trace of the commands that are sent: a line before each, and one that says how it ended. Whoever reads the log
// relies on the lines to the character. They cost nothing while no stream is registered with the log.
#pragma once

#include <array>
#include <cstdint>

#include "base/requests.hpp"

namespace Core::SysMod {

void BeginLogBMICCommand(const Interface::SysMod::Command::BMICRequest& request);
void EndLogBMICCommand(bool ok, const Interface::SysMod::Command::BMICRequest& request);

void BeginLogSCSICommand(const Interface::SysMod::Command::SCSIRequest& request);
void EndLogSCSICommand(bool ok, const Interface::SysMod::Command::SCSIRequest& request);

/// For commands that go through a controller's own pass-through.
void BeginLogPTSCSICommand(const Interface::SysMod::Command::SCSIRequest& request);
void EndLogPTSCSICommand(bool ok, const Interface::SysMod::Command::SCSIRequest& request);

/// For commands to a SAS address behind a host bus adapter.
void BeginLogPTCSMICommand(std::uint8_t phy, const std::array<std::uint8_t, 8>& sasAddress,
                           const Interface::SysMod::Command::SCSIRequest& request);
void EndLogPTCSMICommand(bool ok, const Interface::SysMod::Command::SCSIRequest& request);

}  // namespace Core::SysMod
