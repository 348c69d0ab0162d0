/*
 * Plays a native RAID driver that takes three management callbacks: one describes the adapters,
 * one passes a command to a device, and one counts a search for new disks. A controller's index in
 * the order of attachment is the number that callers read from the adapter list and send back with
 * later calls. The return value of a call says only whether the callback is known; how the work
 * went is written into a result parameter.
 */
#include "simulator/native_raid_driver.hpp"

#include <stdexcept>

#include "simulator/ciss_command.hpp"

namespace simulator {
namespace {

constexpr int unknown_callback = 1;
constexpr std::uint32_t no_such_device = 0x0BAD0001;

}  // namespace

void NativeRaidDriver::attach(KestroArray& controller) {
  // The reply of info() has a fixed array of adapters, and a further controller would have no
  // entry in it.
  if (controllers_.size() == std::size(Native_DriverInfo{}.adapters))
    throw std::invalid_argument("the native driver serves ten controllers at most");
  controllers_.push_back(&controller);
}

bool NativeRaidDriver::answers(const host::ManagementSignature& signature) const {
  return !controllers_.empty() && signature.name == interface_ && signature.vendor == qnkaMgmtApiSig.vendor &&
         signature.version == 0x01000000;
}

int NativeRaidDriver::call(std::uint64_t callback, const std::vector<host::Record>& parameters) {
  switch (static_cast<NativeCallback>(callback)) {
    case NativeCallback::driver_info:
      write(parameters[0], info());
      write(parameters[1], le32{});
      return 0;
    case NativeCallback::pass_through: {
      // Parameter 0 holds the controller's number, parameter 1 the packet, which goes in and comes
      // back, and parameter 2 takes the result. The data is the buffer tied to the packet's
      // dataAddress field.
      auto packet = record_at<Native_PassThrough>(parameters[1].bytes);
      const host::Bytes data = buffer_at(parameters[1], offsetof(Native_PassThrough, dataAddress));
      const le32 result = pass_through(record_at<le32>(parameters[0].bytes), packet, data);
      write(parameters[1], packet);
      write(parameters[2], result);
      return 0;
    }
    case NativeCallback::register_new_disks: {
      const std::uint32_t number = record_at<le32>(parameters[0].bytes);
      const bool known = number < controllers_.size();
      if (known) ++controllers_[number]->disk_searches;
      write(parameters[1], le32{known ? 0 : no_such_device});
      return 0;
    }
  }
  return unknown_callback;
}

Native_DriverInfo NativeRaidDriver::info() const {
  Native_DriverInfo info{.name = "", .version = "70.4000.0.100", .adapters = {}};
  // One byte less than the field is copied at most, so the zero from the initialization stays at
  // the end of a long name.
  name_.copy(info.name, sizeof info.name - 1);
  for (std::size_t i = 0; i < std::size(info.adapters); ++i) {
    Native_AdapterInfo& adapter = info.adapters[i];
    if (i >= controllers_.size()) {
      // Entries past the last controller are marked unused; with two controllers, entries 2 to 9
      // get this mark.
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
  constexpr std::uint32_t first_failure = 0x0BAD0000;
  Delivery delivery = Delivery::no_such_device;
  // The length is checked before the controller's number, so a packet wrong in both gives
  // wrong_command. If neither branch is taken, the initial no_such_device stands.
  if (packet.dataLength != data.size())
    delivery = Delivery::wrong_command;
  else if (controller < controllers_.size())
    delivery = deliver(*controllers_[controller], packet.command, data, traffic_);
  // The reason for a failure is added to a common base, so a caller can tell it from the 0 of a
  // delivered command.
  return delivery == Delivery::done ? 0 : first_failure + static_cast<std::uint32_t>(delivery);
}

}  // namespace simulator
