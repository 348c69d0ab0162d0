/*
 * Serves the CSMI calls of a SAS host bus adapter. control() checks the record's header, then
 * either answers about the adapter itself or hands an SMP or SSP frame to exchange(), which finds
 * the device by its SAS address. Failures show in two places: as an error number of the call, or
 * as a code inside a record whose call succeeds.
 */
#include "simulator/host_bus_adapter.hpp"

#include <algorithm>
#include <stdexcept>

#include "simulator/driver.hpp"
#include "simulator/sas_frame.hpp"

namespace simulator {
namespace {

constexpr std::uint32_t failed = 1;

/// Brings the frame in the record to the device that it names.
template <class Frame, class... Data>
int exchange(const host::Record& parameter, const Adapter& adapter, Traffic& traffic, Data... data) {
  auto record = record_at<Csmi_Record<Frame>>(parameter.bytes);
  if (Device* const device = adapter.find(record.body.sasAddress)) {
    const std::optional<Answer> answer = traffic.pass(*device, command_in(record.body, data...));
    // Returns before the record is written back, so the caller finds it unchanged and can send it
    // again.
    if (answer && answer->command_status == try_again) return EBUSY;
    if (answer)
      put_answer(*answer, record.body, data...);
    else
      record.header.returnCode = failed;
  } else {
    // An unknown address is no error of the call: it returns 0, and the connection status in the
    // frame tells what happened.
    record.body.connectionStatus = no_destination;
  }
  write(parameter, record);
  return 0;
}

}  // namespace

void HostBusAdapter::attach(Device& device) {
  // phys() fills one entry of a fixed array for each device, so one device too many would write
  // past its end.
  if (attached_.size() == std::size(Csmi_PhyInfo{}.phys))
    throw std::invalid_argument("a host bus adapter has 32 phys at most");
  Adapter::attach(device);
}

int HostBusAdapter::control(unsigned long request, const host::Record& record, Traffic& traffic) const {
  constexpr std::size_t ssp_size = sizeof(Csmi_Record<Csmi_SspFrame>);
  auto header = record_at<Csmi_Header>(record.bytes);
  // The size is tested first, since a shorter record holds no full header. The length that the
  // header states must then be the real one, and a timeout of 0 is refused.
  if (record.bytes.size() < sizeof header || header.length != record.bytes.size() || header.timeout == 0) return EINVAL;
  const auto answer = [&](const Bytes& body) {
    const std::optional<Answer> given = traffic.pass(*this, request, body);
    if (const int error = ioctl_error(given)) return error;
    // The body goes straight into the caller's buffer behind the header. The header is a copy, so
    // its return code reaches the caller only through the write that follows.
    header.returnCode = put(*given, record.bytes.subspan(sizeof header)) ? 0 : failed;
    write(record, header);
    return 0;
  };
  switch (static_cast<CsmiIoctl>(request)) {
    case CsmiIoctl::driver_info:
      return answer(bytes_of(Csmi_DriverInfo{.name = "mpt2sas", .description = "", .revision = {20, 0, 1, 0}}));
    case CsmiIoctl::controller_configuration: return answer(bytes_of(configuration()));
    case CsmiIoctl::controller_status: return answer(bytes_of(Csmi_ControllerStatus{.status = 1}));
    case CsmiIoctl::phy_info: return answer(bytes_of(phys()));
    case CsmiIoctl::smp_pass_through:
      return record.bytes.size() == sizeof(Csmi_Record<Csmi_SmpFrame>) ? exchange<Csmi_SmpFrame>(record, *this, traffic)
                                                                       : EINVAL;
    case CsmiIoctl::ssp_pass_through: {
      if (record.bytes.size() < ssp_size) return EINVAL;
      // The data of an SSP frame lie behind the fixed record and are passed on beside it. Their
      // length must equal what the frame states, and the header's direction must agree with the
      // frame's flag: 1 for data to the device, otherwise 0.
      const host::Bytes data = record.bytes.subspan(ssp_size);
      const auto frame = record_at<Csmi_Record<Csmi_SspFrame>>(record.bytes).body;
      const bool to_device = frame.flags & Csmi_SspFrame::to_device;
      return frame.dataLength == data.size() && header.direction == to_device
                 ? exchange<Csmi_SspFrame>(record, *this, traffic, data)
                 : EINVAL;
    }
    case CsmiIoctl::pause_background_activity:
    // There is nothing to tell, so the answer has an empty body and only the header counts.
    case CsmiIoctl::resume_background_activity: return answer({});
  }
  return ENOTTY;
}

Csmi_ControllerConfiguration HostBusAdapter::configuration() const {
  Csmi_ControllerConfiguration data{
      .slot = slot_, .pciBus = slot_, .firmwareRevision = {20, 0, 7, 0}, .biosRevision = {7, 39, 2, 0}};
  // One byte less than the field, so that a long serial number is cut and still ends with a zero.
  serial_.copy(data.serialNumber, sizeof data.serialNumber - 1);
  return data;
}

Csmi_PhyInfo HostBusAdapter::phys() const {
  // At least 8 phys are shown: three devices give 8, of which 3 to 7 have nothing attached, and
  // ten devices give 10.
  Csmi_PhyInfo info{.count = static_cast<std::uint8_t>(std::max(attached_.size(), std::size_t{8}))};
  for (std::uint8_t i = 0; i < info.count; ++i) {
    Csmi_Phy& phy = info.phys[i];
    phy.sasAddress = sas_address();
    phy.identifier = phy.port = i;
    // A free phy keeps its number and the adapter's address, while its attached fields stay zero.
    // Going on would read past the list of devices.
    if (i >= attached_.size()) continue;
    const auto [type, protocols] = attachment_of(*attached_[i]);
    phy.attachedType = type;
    phy.attachedProtocols = protocols;
    phy.attachedSasAddress = attached_[i]->sas_address();
  }
  return info;
}

}  // namespace simulator
