// The gate through which the commands to devices pass on their way to send_command.hpp. It tells whoever watches the
// thread which device it waits for, takes the time, and can remember what controllers, and the devices behind them,
// answered to SCSI and BMIC commands. No run switches this memory on. While it is on, a command that may change a
// device makes its controller's replies forgotten. Only the reset of a controller, and what is asked while adapters and
// what hangs on them are looked for, go past the gate. Any thread may send commands.
#pragma once

#include <string>

#include "base/requests.hpp"

namespace Core::SysMod {

// Each returns what the sender of send_command.hpp returns, and fills the request as it does. `noCache`: the reply is
// not to be remembered. `passThrough`: it is not to come from memory either.
bool ProcessSCSICommand(const std::string& handle, Interface::SysMod::Command::SCSIRequest& request, bool passThrough,
                        bool noCache);
bool ProcessBMICCommand(const std::string& handle, Interface::SysMod::Command::BMICRequest& request, bool passThrough,
                        bool noCache);
bool ProcessATACommand(const std::string& handle, Interface::SysMod::Command::ATARequest& request);
bool ProcessCSMICommand(const std::string& handle, Interface::SysMod::Command::CSMIRequest& request);
bool ProcessNVMECommand(const std::string& handle, Interface::SysMod::Command::NVMERequest& request);
bool ProcessLogicalIOCommand(const std::string& handle, Interface::SysMod::Command::LogicalIORequest& request);
bool ProcessSMPCommand(const std::string& handle, Interface::SysMod::Command::SMPRequest& request);
bool ProcessRegNewDisk(const std::string& handle);

/// Any change of the switch forgets all controllers. Switching off clears the default flag, too.
void SetCommandCacheState(bool on);
bool GetCommandCacheState();

/// Whether replies of a controller that is entered from now on are remembered.
void SetDefaultCacheFlag(bool on);
bool GetDefaultCacheFlag();

// For one controller. Without an entry it has no memory, and what is set for it has no effect.
void InsertCacheState(const std::string& handle);
bool IsValidDeviceHandle(const std::string& handle);
void SetCacheStateForDevice(const std::string& handle, bool on);
bool GetCacheStateForDevice(const std::string& handle);
void ClearCacheContentsForDevice(const std::string& handle);
bool GetCacheHasContentsForDevice(const std::string& handle);

}  // namespace Core::SysMod
