#include "simulator/native_raid_driver.hpp"

#include <algorithm>
#include <stdexcept>

namespace simulator {
namespace {

constexpr int unknown_callback = 1;
constexpr std::uint32_t no_such_device = 0x0BAD0001;
constexpr std::uint32_t wrong_packet = 0x0BAD0002;
constexpr std::uint32_t not_sent = 0x0BAD0003;

}  // namespace

void NativeRaidDriver::attach(KestroArray& controller) {
  if (controllers_.size() == std::size(Native_DriverInfo{}.adapters))
    throw std::invalid_argument("the native driver serves ten controllers at most");
  controllers_.push_back(&controller);
}

bool NativeRaidDriver::answers(const host::ManagementSignature& signature) const {
  return !controllers_.empty() && signature.name == "nqnka.api" && signature.vendor == qnkaMgmtApiSig.vendor &&
         signature.version == 0x01000000;
}

int NativeRaidDriver::call(std::uint64_t callback, const std::vector<host::Record>& parameters) {
  switch (static_cast<NativeCallback>(callback)) {
    case NativeCallback::driver_info:
      write(parameters[0], info());
      write(parameters[1], le32{});
      return 0;
    case NativeCallback::pass_through: {
      auto packet = record_at<Native_PassThrough>(parameters[1].bytes);
      const host::Bytes data = buffer_at(parameters[1], 78);
      const le32 result = pass_through(record_at<le32>(parameters[0].bytes), packet, data);
      write(parameters[1], packet);
      write(parameters[2], result);
      return 0;
    }
    case NativeCallback::register_new_disks:
      write(parameters[1], le32{record_at<le32>(parameters[0].bytes) < controllers_.size() ? 0 : no_such_device});
      return 0;
  }
  return unknown_callback;
}

Native_DriverInfo NativeRaidDriver::info() const {
  Native_DriverInfo info{.name = "nqnka", .version = "70.4000.0.100", .adapters = {}};
  for (std::size_t i = 0; i < std::size(info.adapters); ++i) {
    Native_AdapterInfo& adapter = info.adapters[i];
    if (i >= controllers_.size()) {
      adapter.mark = 0xFFFFFFFF;
      continue;
    }
    const KestroArray::PciIdentity& pci = controllers_[i]->pci();
    adapter.mark = static_cast<std::uint32_t>(i);
    adapter.bus = static_cast<std::uint8_t>(0x0B + i);
    adapter.vendorId = pci.vendor;
    adapter.deviceId = pci.device;
    adapter.subsystemVendorId = pci.subsystem_vendor;
    adapter.subsystemDeviceId = pci.subsystem_device;
  }
  return info;
}

std::uint32_t NativeRaidDriver::pass_through(std::uint32_t controller, Native_PassThrough& packet, host::Bytes data) {
  Device* const device = controller < controllers_.size() ? controllers_[controller]->at(packet.lun) : nullptr;
  if (!device) return no_such_device;
  const bool simple_queue = (packet.type >> 3 & 7) == 4;
  if (packet.cdbLength < 6 || packet.cdbLength > sizeof packet.cdb || packet.dataLength != data.size() || !simple_queue)
    return wrong_packet;

  const unsigned direction = packet.type >> 6;  // 1 to the device, 2 from it, 3 both
  const std::optional<Answer> answer = traffic_.pass(*device, {.block = std::span(packet.cdb).first(packet.cdbLength),
                                                               .sent = direction & 1 ? data : host::Bytes{},
                                                               .wanted = direction & 2 ? data.size() : 0,
                                                               .timeout = packet.timeout});
  if (!answer) return not_sent;

  if (direction & 2) std::copy_n(answer->data.begin(), std::min(answer->data.size(), data.size()), data.begin());
  packet.scsiStatus = answer->status;
  packet.commandStatus = answer->command_status;
  std::copy_n(answer->sense.begin(), std::min(answer->sense.size(), sizeof packet.sense), packet.sense);
  return 0;
}

}  // namespace simulator
