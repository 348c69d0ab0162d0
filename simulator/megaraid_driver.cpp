/*
 * Answers management calls and ioctls for the attached MegaRAID controllers. Both entrances read a
 * record from the caller, and for a command they let the controller carry out the frame and write
 * the packet back into the same record. The driver makes its own replies about itself and its
 * adapters, yet sends them through the shared traffic, whose outcome decides whether they are
 * written. A controller is known by its place in the order of attachment, which gives both its
 * interface name and its host number.
 */
#include "simulator/megaraid_driver.hpp"

#include <cerrno>

#include "simulator/device_node.hpp"

namespace simulator {
namespace {

constexpr int failed = 1;
constexpr std::uint16_t first_host = 2;  ///< as the system numbers its adapters, others among them

constexpr Megaraid_DriverVersion version{.date = "Mar 3, 2023", .version = "7.720.04.00"};

}  // namespace

bool MegaraidDriver::answers(const host::ManagementSignature& signature) const {
  // Each controller has an interface of its own, and the index must agree in name and version:
  // controller 1 is "mfiIoctlInterface1" with version 0xFE010000.
  for (std::uint32_t i = 0; i < controllers_.size(); ++i)
    if (signature.name == "mfiIoctlInterface" + std::to_string(i) && signature.version == (254u << 24 | i << 16))
      return signature.vendor == "LSI";
  return false;
}

int MegaraidDriver::answer(std::size_t controller, unsigned long question, const host::Record& record,
                           const Bytes& reply) {
  const std::optional<Answer> given = traffic_.pass(*controllers_.at(controller), question, reply);
  if (const int error = ioctl_error(given)) return error;
  return put(*given, record.bytes) ? 0 : EIO;
}

int MegaraidDriver::find_adapter(unsigned long question, const host::Record& record) {
  auto adapter = record_at<Megaraid_Adapter>(record.bytes);
  if (adapter.number >= controllers_.size()) return ENODEV;
  // The bus falls as the slot rises: slot 3 gives 0x3D.
  adapter.bus = static_cast<std::uint8_t>(0x40 - controllers_[adapter.number]->slot());  // not in their order
  adapter.host = static_cast<std::uint16_t>(first_host + adapter.number);
  return answer(adapter.number, question, record, bytes_of(adapter));
}

std::optional<Answer> MegaraidDriver::carry_out(const host::Record& record, Megaraid_Packet& packet) {
  // A host number below first_host wraps to a huge value, so the range check below refuses it too.
  // The check of the buffer count must come before the loop, which indexes the packet's fixed
  // list.
  const std::size_t number = packet.host - first_host;
  if (number >= controllers_.size() || packet.buffers > std::size(packet.list)) return std::nullopt;
  std::vector<host::Bytes> buffers;
  for (std::size_t i = 0; i < packet.buffers; ++i) {
    buffers.push_back(buffer_at(record, megaraid_buffer(i)));
    // The buffer that came with the record must be exactly as long as the packet's list says, or
    // the command does not reach the controller.
    if (buffers.back().size() != packet.list[i].length) return std::nullopt;
  }
  const host::Bytes sense = packet.senseLength != 0 ? buffer_at(record, megaraid_rest) : host::Bytes{};
  return controllers_[number]->carry_out(packet.frame, buffers, sense, traffic_);
}

int MegaraidDriver::call(std::uint64_t callback, const std::vector<host::Record>& parameters) {
  const host::Record& record = parameters.at(0);
  switch (static_cast<MegaraidCallback>(callback)) {
    case MegaraidCallback::driver_version: return answer(0, callback, record, bytes_of(version));
    case MegaraidCallback::pci_info: return answer(0, callback, record, bytes_of(Megaraid_PciInfo{}));
    case MegaraidCallback::find_adapter: return find_adapter(callback, record);
    case MegaraidCallback::driver_abilities:
      return answer(0, callback, record, bytes_of(Megaraid_DriverAbilities{.flags = 0b11}));
    case MegaraidCallback::command: {
      auto packet = record_at<Megaraid_Packet>(record.bytes);
      const std::optional<Answer> answer = carry_out(record, packet);
      const bool busy = answer && answer->command_status == try_again;
      // The call itself returns 0 even when the command came nowhere; the caller learns the
      // outcome from this field, so the packet is written back in each case.
      packet.result = busy ? Megaraid_Packet::busy : answer ? Megaraid_Packet::done : failed;
      write(record, packet);
      return 0;
    }
  }
  return failed;
}

int MegaraidDriver::control(unsigned long request, const host::Record& record, MegaraidIoctl command) {
  // The code of the carrying ioctl is given by the caller, so it is compared here before the
  // switch over the fixed ones.
  if (request == static_cast<unsigned long>(command)) {
    if (record.bytes.size() != sizeof(Megaraid_Packet)) return EINVAL;
    auto packet = record_at<Megaraid_Packet>(record.bytes);
    const std::optional<Answer> answer = carry_out(record, packet);
    packet.frame.scsiStatus = 0;  // such drivers pass on only the firmware's word, and the sense data
    write(record, packet);
    return ioctl_error(answer);
  }
  switch (static_cast<MegaraidIoctl>(request)) {
    case MegaraidIoctl::find_adapter: return find_adapter(request, record);
    case MegaraidIoctl::driver_version: return answer(0, request, record, bytes_of(version));
    default: return ENOTTY;
  }
}

}  // namespace simulator
