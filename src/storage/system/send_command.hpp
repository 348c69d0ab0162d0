// Every command of the storage library leaves the process through one of these. Each opens the node of the device that
// the handle names, for this one command, and returns whether the command was sent and the driver did not fail it. The
// request tells the rest: what the device said, and why the command was not sent.
#pragma once

#include <string>

#include "base/requests.hpp"

namespace Interface::SysMod::Command {

bool SendSCSICommand(const std::string& handle, SCSIRequest& request);
/// At most 65535 bytes, or blocks where the request counts in them.
bool SendBMICCommand(const std::string& handle, BMICRequest& request);
/// True only when the drive carried the command out.
bool SendATACommand(const std::string& handle, ATARequest& request);
/// True only when the drive carried the command out.
bool SendNVMECommand(const std::string& handle, NVMERequest& request);
bool SendCSMICommand(const std::string& handle, CSMIRequest& request);
bool SendSMPCommand(const std::string& handle, SMPRequest& request);
bool SendLogicalIOCommand(const std::string& handle, LogicalIORequest& request);
bool SendControllerResetCommand(const std::string& handle, ControllerResetRequest& request);
/// Asks the driver to register newly attached disks.
bool SendRegNewDiskMessage(const std::string& handle);
/// Whether SMP requests can reach the device: it is an expander on a road that carries them.
bool CanSendSMPCommand(const std::string& handle);

}  // namespace Interface::SysMod::Command
