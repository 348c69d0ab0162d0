#include "storage/system/send_command.hpp"

#include <algorithm>
#include <cerrno>

#include "base/driver_record.hpp"
#include "base/legacy_raid_driver.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/system/ata_command_handler.hpp"
#include "storage/system/command_logger.hpp"
#include "storage/system/csmi_command_handler.hpp"
#include "storage/system/logical_io_command_handler.hpp"
#include "storage/system/nvme_command_handler.hpp"
#include "storage/system/scsi_command_handler.hpp"

namespace Interface::SysMod::Command {

using namespace Core::SysMod;

namespace {

using Common::DebugLogger;

Target target_of(std::string_view handle) {
  return {getDeviceProtocol(handle), device_field(handle, DeviceField::address),
          device_field(handle, DeviceField::parent_address), device_field(handle, DeviceField::device_type)};
}

const char* name_of(Protocol protocol) {
  switch (protocol) {
    case Protocol::CISS: return "CISS";
    case Protocol::CISS_PQI: return "CISS_PQI";
    case Protocol::SIS: return "SIS";
    case Protocol::CSMI: return "CSMI";
    case Protocol::CSMI_PQI: return "CSMI_PQI";
    case Protocol::SCSI: return "SCSI";
    case Protocol::ESXnQNKA: return "ESXnQNKA";
    case Protocol::ESXnPQI: return "ESXnPQI";
    default: return "Unknown";
  }
}

void log_road(const OpenDeviceNode& node, const Target& target) {
  if (!DebugLogger::QueryIsLoggable(DebugLogger::scsi)) return;
  const std::string address(target.address), parent(target.parentAddress);
  DebugLogger::Log(DebugLogger::scsi, "Protocol (%s) Address: %s", name_of(target.protocol), address.c_str());
  if (parent != address) DebugLogger::Log(DebugLogger::scsi, "Parent Protocol Address: %s", parent.c_str());
  if (node.native() && node.deviceIndex() > 9)
    DebugLogger::Log(
        DebugLogger::scsi,
        "Warning!!! odn.deviceIndex() is outside the valid range for native devices. Command errors may be "
        "encountered.");
}

bool send(OpenDeviceNode& node, const Target& target, SCSIRequest& request) {
  BeginLogSCSICommand(request);
  log_road(node, target);
  const bool sent = SCSICommandHandler::SendSCSICommand(node, target, request);
  // The SCSI status says the rest, but not whether all of the data went over.
  const bool is_short = request.commandStatus == SCSIRequest::fewer_bytes || request.leftSome();
  if (sent) request.commandStatus = is_short ? SCSIRequest::fewer_bytes : 0;
  EndLogSCSICommand(sent, request);
  return sent;
}

}  // namespace

bool SendSCSICommand(const std::string& handle, SCSIRequest& request) {
  OpenDeviceNode node = OpenDeviceNode::of(handle);
  return send(node, target_of(handle), request);
}

bool SendBMICCommand(const std::string& handle, BMICRequest& request) {
  constexpr std::size_t longest = 0xFFFF;
  request.clear();
  if ((request.blockCount ? request.blockCount : request.data.size()) > longest) {
    request.lowLevelStatus = EMSGSIZE;
    return false;
  }
  const auto block = request.cdb();
  SCSIRequest carrier{request, request.transferType, request.timeout, block, request.data};
  OpenDeviceNode node = OpenDeviceNode::of(handle);
  const Target device = target_of(handle);
  const Target controller{device.protocol, device.address, device.address, "ARRAY_CONTROLLER"};

  BeginLogBMICCommand(request);
  const bool sent = SCSICommandHandler::SendSCSICommand(node, controller, carrier);
  static_cast<Outcome&>(request) = carrier;
  // Only the legacy driver's word means more than that a part of the reply is missing.
  if (sent && controller.protocol != Protocol::CISS && request.commandStatus != Outcome::fewer_bytes)
    request.commandStatus = 0;
  EndLogBMICCommand(sent, request);
  return sent;
}

bool SendATACommand(const std::string& handle, ATARequest& request) {
  request.clear();
  request.returned = {};
  Target target = target_of(handle);
  const std::string_view kind = device_field(handle, DeviceField::interface_kind);
  const bool by_node = target.address.empty() && (kind == "SCSI" || kind == "SCSIPT");
  if (by_node) target.protocol = Protocol::SCSI;
  const auto block = ATACommandHandler::ConvertToSCSIRequest(request);
  if (!block || !(by_node || target.address.starts_with("CISS") || target.address.starts_with("CSMI"))) {
    request.lowLevelStatus = block ? EPROTONOSUPPORT : EINVAL;
    return false;
  }

  std::array<std::uint8_t, 64> sense{};
  SCSIRequest carrier{{.sense = sense}, request.transferType, request.timeout, *block, request.data};
  OpenDeviceNode node = OpenDeviceNode::of(handle);
  const bool sent = send(node, target, carrier);
  const auto returned_sense = std::span(sense).first(carrier.senseLength);
  request.lowLevelStatus = carrier.lowLevelStatus;
  request.commandStatus = carrier.commandStatus;
  request.rest = carrier.rest;
  request.scsiStatus = carrier.scsiStatus;
  request.senseLength = static_cast<std::uint32_t>(std::min(request.sense.size(), returned_sense.size()));
  std::copy_n(sense.begin(), request.senseLength, request.sense.begin());
  request.returned = ATACommandHandler::ReturnedRegisters(returned_sense);

  // The block asks for the registers, which come as the sense data of a CHECK CONDITION. Only a node that takes SCSI
  // commands itself may hold them back when all went well.
  constexpr std::uint8_t good = 0x00, check_condition = 0x02;
  return sent && ((by_node && carrier.scsiStatus == good) ||
                  (carrier.scsiStatus == check_condition && ATACommandHandler::CheckSenseData(returned_sense)));
}

bool SendNVMECommand(const std::string& handle, NVMERequest& request) {
  if (NVMECommandHandler::SendNVMECommand(device_field(handle, DeviceField::unique_key), request)) return true;
  if (request.lowLevelStatus == 0 && request.commandStatus == 0) request.lowLevelStatus = ENODEV;
  const auto table = toPropertyTable(handle);
  DebugLogger::Log(DebugLogger::nvme,
                   "SendNVMECommandEx failed for SPID_Driver_ID \"%s\" version \"%s\", device file \"%s\", slot \"%s\"",
                   table[DeviceField::driver].c_str(), table[DeviceField::driver_version].c_str(),
                   table[DeviceField::node].c_str(), table[DeviceField::slot].c_str());
  return false;
}

bool SendCSMICommand(const std::string& handle, CSMIRequest& request) {
  const auto address = csmi_address(device_field(handle, DeviceField::address));
  if (!address) return false;
  OpenDeviceNode node = OpenDeviceNode::of(handle);
  return CSMICommandHandler::SendPauseBackgroundActivityCommand(node, *address, request.pause);
}

bool SendSMPCommand(const std::string& handle, SMPRequest& request) {
  OpenDeviceNode node = OpenDeviceNode::of(handle);
  return SCSICommandHandler::SendSMPCommand(node, target_of(handle), request);
}

bool SendLogicalIOCommand(const std::string& handle, LogicalIORequest& request) {
  OpenDeviceNode node = OpenDeviceNode::of(handle);
  return LogicalIOCommandHandler::SendLogicalIOCommand(node, target_of(handle), request);
}

bool SendControllerResetCommand(const std::string& handle, ControllerResetRequest& request) {
  OpenDeviceNode node = OpenDeviceNode::of(handle);
  return SendIOCTL(node, static_cast<unsigned long>(LegacyIoctl::reset), driver_record(request)) == 0;
}

bool SendRegNewDiskMessage(const std::string& handle) {
  OpenDeviceNode node = OpenDeviceNode::of(handle);
  return node.native() && SCSICommandHandler::SendRegNewDisk(node);
}

bool CanSendSMPCommand(const std::string& handle) {
  const Protocol protocol = getDeviceProtocol(handle);
  return device_field(handle, DeviceField::device_type) == "EXPANDER" &&
         (protocol == Protocol::CISS_PQI || protocol == Protocol::SIS || protocol == Protocol::CSMI_PQI ||
          protocol == Protocol::ESXnPQI);
}

}  // namespace Interface::SysMod::Command
