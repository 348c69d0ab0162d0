// The gate through which every command of the storage library passes on its way to a device. A cache of replies stands
// behind it. It is off unless an operation switches it on, and then only forwards.
#pragma once

#include <string>

#include "base/requests.hpp"

namespace Core::SysMod {

// Each returns whether the command was sent and, where its protocol tells, carried out; the request holds the rest. The
// handle names the device. A reply isn't remembered when `noCache` is set, and neither looked up nor remembered when
// `passThrough` is.
bool ProcessSCSICommand(const std::string& handle, Interface::SysMod::Command::SCSIRequest& request, bool passThrough,
                        bool noCache);
bool ProcessBMICCommand(const std::string& handle, Interface::SysMod::Command::BMICRequest& request, bool passThrough,
                        bool noCache);
bool ProcessATACommand(const std::string& handle, Interface::SysMod::Command::ATARequest& request, bool passThrough,
                       bool noCache);
bool ProcessCSMICommand(const std::string& handle, Interface::SysMod::Command::CSMIRequest& request);
bool ProcessNVMECommand(const std::string& handle, Interface::SysMod::Command::NVMERequest& request);
bool ProcessLogicalIOCommand(const std::string& handle, Interface::SysMod::Command::LogicalIORequest& request);
bool ProcessSMPCommand(const std::string& handle, Interface::SysMod::Command::SMPRequest& request);
/// Asks the device's driver to register newly attached disks.
bool ProcessRegNewDisk(const std::string& handle);

}  // namespace Core::SysMod
