// Commands to SAS host bus adapters and to the devices behind them, through the CSMI ioctls of the adapter's node.
#pragma once

#include <optional>

#include "base/requests.hpp"
#include "storage/system/open_device_node.hpp"
#include "storage/system/patience.hpp"

namespace Core::SysMod {

class CSMICommandHandler {
 public:
  /// Sends a record that begins with a Csmi_Header, which is filled in here. Returns 0 or an error number; what the
  /// driver says of the request itself stands in the header's return code.
  [[nodiscard]] static int SendCSMICommand(OpenDeviceNode& node, CsmiIoctl request, host::Bytes record);

  // What an adapter says of itself; none when it does not answer.
  static std::optional<Csmi_ControllerConfiguration> SendHBAControllerConfigCommand(OpenDeviceNode& node,
                                                                                    Ending* ending = nullptr);
  static std::optional<Csmi_DriverInfo> SendDriverInfoCommand(OpenDeviceNode& node);
  static std::optional<Csmi_ControllerStatus> SendControllerStatusCommand(OpenDeviceNode& node);

  /// Sends a SCSI command to a device behind the adapter. Returns 0 when the device answered, and otherwise an error
  /// number or the driver's return code. The SCSI status is handed back in both cases.
  static int SendCSMISSPPassthruCommand(OpenDeviceNode& node, const CSMIAddress& address,
                                        Interface::SysMod::Command::SCSIRequest& request);

  /// Sends a request to an expander. Returns 0 when it answered.
  static int SendCSMISMPPassthruCommand(OpenDeviceNode& node, Interface::SysMod::Command::SMPRequest& request);

  static bool SendPauseBackgroundActivityCommand(OpenDeviceNode& node, const CSMIAddress& address, bool pause);
};

/// Of a request to an adapter: what sending it returned, and the header that came back.
Ending ending_of(int error, const Csmi_Header& header);

// The frames themselves, for whoever sends them another way.
Csmi_SspFrame ssp_frame(const Interface::SysMod::Command::SCSIRequest& request);
/// The record with room for the data behind it, or with the data that goes to the device.
std::vector<std::uint8_t> with_data(std::vector<std::uint8_t> record,
                                    const Interface::SysMod::Command::SCSIRequest& request);
/// Takes the device's answer out of the frame. Returns 0, or EIO when there is none.
int take_answer(const Csmi_SspFrame& frame, host::ConstBytes data, Interface::SysMod::Command::SCSIRequest& request);
Csmi_SmpFrame smp_frame(const Interface::SysMod::Command::SMPRequest& request);
int take_answer(const Csmi_SmpFrame& frame, Interface::SysMod::Command::SMPRequest& request);

}  // namespace Core::SysMod
