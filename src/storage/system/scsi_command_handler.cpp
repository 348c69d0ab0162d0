#include "storage/system/scsi_command_handler.hpp"

#include <algorithm>
#include <cerrno>

#include "base/legacy_raid_driver.hpp"
#include "base/native_raid_driver.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/system/ciss_pass_through.hpp"
#include "storage/system/csmi_command_handler.hpp"
#include "storage/system/scsi_generic.hpp"
#include "storage/system/sis_pass_through.hpp"

namespace Core::SysMod {
namespace {

using Common::DebugLogger;
using Interface::SysMod::Command::EnTransferType;
using Interface::SysMod::Command::SCSIRequest;
using Interface::SysMod::Command::SMPRequest;

constexpr std::uint32_t frame_timeout = 60, expander_timeout = 30;  // seconds

int send(OpenDeviceNode& node, const Target& target, SCSIRequest& request);

/// An expander takes no SCSI commands: its parent does.
std::string_view address_of(const Target& target) {
  const bool expander = target.address.starts_with("CISS:") && target.deviceType == "EXPANDER";
  return expander ? target.parentAddress : target.address;
}

/// The device's address behind its controller, or the controller's own where there is none.
std::optional<LunAddress> lun_of(const Target& target) {
  const std::string_view address = address_of(target);
  return address.empty() ? LunAddress{} : lun_address(address);
}

template <MadeOfBytes Frame>
struct Wrapped {
  Csmi_WrappedHeader header;
  Frame frame;
};

/// Has the controller pass a frame on to what is behind it. The frame travels as the data of a controller command, and
/// comes back with the answer, `wrapped` being as long as that then. Returns 0 when the controller says that it did so.
template <class Command>
int pass_on(OpenDeviceNode& node, const Target& behind, CsmiIoctl kind, std::vector<std::uint8_t>& wrapped,
            SCSIRequest& carrier) {
  if (wrapped.size() > 0xFFFF) return EMSGSIZE;
  const auto control_code = static_cast<std::uint8_t>(kind);
  const Csmi_WrappedHeader header{.headerLength = sizeof header,
                                  .timeout = frame_timeout,
                                  .controlCode = control_code,
                                  .length = static_cast<std::uint32_t>(wrapped.size() - sizeof header)};
  std::ranges::copy(bytes_of(header), wrapped.begin());
  const auto length = bytes_of(be16(static_cast<std::uint16_t>(wrapped.size())));
  const std::array<std::uint8_t, 16> block{0x27, 0, 0, 0, 0, control_code, 0x68, length[0], length[1]};
  carrier.transferType = EnTransferType::InOut;
  carrier.cdb = block;
  carrier.data = wrapped;
  DebugLogger::Log(DebugLogger::csmi, "CSMI Payload. Total Length: %zu", wrapped.size());
  if (!carrier.hasSecret) DebugLogger::LogDataBuffer(DebugLogger::csmi, wrapped);
  const int error = send(node, {.protocol = behind.protocol, .address = behind.parentAddress}, carrier);
  carrier.cdb = {};
  carrier.data = {};
  if (error != 0) return error;
  wrapped.resize(wrapped.size() - carrier.rest);
  if (carrier.good() && wrapped.size() < sizeof(Command)) return EIO;  // it doesn't say what became of the command
  return static_cast<int>(record_at<Csmi_WrappedHeader>(wrapped).returnCode);
}

/// Reaches a device behind a controller through a node that leads only to the controller itself.
int send_behind(OpenDeviceNode& node, const Target& target, const LunAddress& lun, SCSIRequest& request) {
  using Command = Wrapped<Csmi_SspFrame>;
  Command command{.frame = ssp_frame(request)};
  command.frame.lun = lun;
  std::vector<std::uint8_t> wrapped = with_data(bytes_of(command), request);
  wrapped.resize(wrapped.size() + Csmi_SspFrame::wrapped_tail);
  SCSIRequest carrier = request;  // with its sense buffer, for when the controller itself refuses
  const int error = pass_on<Command>(node, target, CsmiIoctl::ssp_pass_through, wrapped, carrier);
  static_cast<Interface::SysMod::Command::Outcome&>(request) = carrier;
  if (error != 0 || !carrier.good()) return error;
  request.clear();  // that was about the frame
  return take_answer(record_at<Command>(wrapped).frame, std::span(wrapped).subspan(sizeof command), request);
}

/// Writes down what a native driver said. Returns whether it did what it was asked for.
bool logged(const char* call, const NativeStatus& status) {
  if (status)
    DebugLogger::Log(DebugLogger::adapters, "NMI: %s command issued successfully!", call);
  else
    DebugLogger::Log(DebugLogger::adapters, "NMI: Failed to execute %s, rc = 0x%X, result = 0x%X.", call,
                     static_cast<unsigned>(status.error), static_cast<unsigned>(status.result));
  return static_cast<bool>(status);
}

int send_to_native_driver(OpenDeviceNode& node, std::string_view driver, const LunAddress& lun, SCSIRequest& request) {
  if (!node.native()) return ENODEV;
  const auto controller = static_cast<std::uint8_t>(node.deviceIndex());
  if (logged("Passthru", NativeCommandHandler::SendPassthruCommand(controller, lun, driver, request))) return 0;
  return request.lowLevelStatus != 0 ? request.lowLevelStatus : ENODEV;
}

int send_through_controller(OpenDeviceNode& node, const Target& target, SCSIRequest& request) {
  const std::optional<LunAddress> lun = lun_of(target);
  if (!lun) return EINVAL;
  switch (target.protocol) {
    case Protocol::ESXnQNKA: return send_to_native_driver(node, "nqnka", *lun, request);
    case Protocol::ESXnPQI: return send_to_native_driver(node, "npqi", *lun, request);
    case Protocol::CSMI_PQI: return CSMICommandHandler::SendCSMISSPPassthruCommand(node, {0, *lun}, request);
    default: break;
  }
  const bool controller_itself = *lun == LunAddress{};
  return node.block_scsi() && !controller_itself ? send_behind(node, target, *lun, request)
                                                 : SendCISSPassthruCommand(node, *lun, request);
}

int send_through_sis_adapter(OpenDeviceNode& node, const Target& target, SCSIRequest& request) {
  if (const auto itself = scsi_address(address_of(target))) return SendARCSCSIPassthrough(node, *itself, request);
  const auto adapter = scsi_address(target.parentAddress);
  const auto lun = lun_of(target);
  if (!adapter || !lun) return EINVAL;
  // It may list itself among its devices.
  const bool is_itself = ((*lun)[3] & 0x3F) == 0 && ((*lun)[7] & 0x3F) == adapter->bus && (*lun)[6] == adapter->target;
  return is_itself ? SendARCSCSIPassthrough(node, *adapter, request) : send_behind(node, target, *lun, request);
}

int send_through_adapter(OpenDeviceNode& node, const Target& target, SCSIRequest& request) {
  if (const auto address = csmi_address(target.address))
    return CSMICommandHandler::SendCSMISSPPassthruCommand(node, *address, request);
  DebugLogger::Log(DebugLogger::csmi, "Invalid or empty CSMI address.");
  return EINVAL;
}

/// Returns 0 when the command reached the device, and otherwise why not: an error number or a driver's code.
int send(OpenDeviceNode& node, const Target& target, SCSIRequest& request) {
  switch (target.protocol) {
    case Protocol::CISS:
    case Protocol::CISS_PQI:
    case Protocol::CSMI_PQI:
    case Protocol::ESXnQNKA:
    case Protocol::ESXnPQI: return send_through_controller(node, target, request);
    case Protocol::SIS: return send_through_sis_adapter(node, target, request);
    case Protocol::CSMI: return send_through_adapter(node, target, request);
    case Protocol::SCSI: return send_by_scsi_generic(node, request);
    case Protocol::SPT_NONE:
      DebugLogger::Log(DebugLogger::scsi, "Invalid device protocol (SPT_NONE) found. Possibly a failed drive.");
      return ENODEV;
    default: return EPROTONOSUPPORT;
  }
}

int send(OpenDeviceNode& node, const Target& target, SMPRequest& request) {
  if (!node.isOpen()) return node.error();
  if (target.protocol == Protocol::CSMI_PQI) return CSMICommandHandler::SendCSMISMPPassthruCommand(node, request);
  const bool passed_on =
      target.protocol == Protocol::CISS_PQI || target.protocol == Protocol::SIS || target.protocol == Protocol::ESXnPQI;
  if (!passed_on || !target.address.starts_with("CISS")) return EPROTONOSUPPORT;

  using Command = Wrapped<Csmi_SmpFrame>;
  std::vector<std::uint8_t> wrapped = bytes_of(Command{.frame = smp_frame(request)});
  SCSIRequest carrier;
  carrier.timeout = expander_timeout;
  const int error = pass_on<Command>(node, target, CsmiIoctl::smp_pass_through, wrapped, carrier);
  if (error != 0) return error;
  return carrier.good() ? take_answer(record_at<Command>(wrapped).frame, request) : EIO;
}

}  // namespace

bool SCSICommandHandler::SendSCSICommand(OpenDeviceNode& node, const Target& target, SCSIRequest& request) {
  constexpr std::uint16_t first_failure = 4;  // below: done, see the SCSI status, fewer or more bytes than asked for
  request.clear();
  request.lowLevelStatus = node.isOpen() ? send(node, target, request) : node.error();
  return request.lowLevelStatus == 0 && request.commandStatus < first_failure;
}

bool SCSICommandHandler::SendSMPCommand(OpenDeviceNode& node, const Target& target, SMPRequest& request) {
  request.status = static_cast<std::uint32_t>(send(node, target, request));
  return request.status == 0;
}

bool SCSICommandHandler::SendRegNewDisk(OpenDeviceNode& node) {
  if (node.native()) {
    const char* const driver = node.protocol() == Protocol::ESXnQNKA ? "nqnka" : "npqi";
    return logged("REGNEWD", NativeCommandHandler::SendRegNewDisk(node.deviceIndex(), driver));
  }
  const bool legacy = node.protocol() == Protocol::CISS || node.protocol() == Protocol::CISS_PQI;
  return legacy && !node.block_scsi() &&
         SendIOCTL(node, static_cast<unsigned long>(LegacyIoctl::register_new_disks), {}) == 0;
}

}  // namespace Core::SysMod
