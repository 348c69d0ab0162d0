// The legacy driver of KestroArray controllers.
#include "base/legacy_raid_driver.hpp"

#include <cstdio>

#include "base/scsi_generic.hpp"
#include "simulator/ciss_command.hpp"
#include "simulator/device_node.hpp"
#include "simulator/driver.hpp"

namespace simulator {
namespace {

constexpr std::size_t most_chunks = 32;

bool moves(const Legacy_PassThrough& record, std::size_t length) { return record.dataLength == length; }
// The large record splits its data into chunks, so chunkSize times 32 must also cover the length:
// chunks of 4096 bytes reach up to 131072 bytes.
bool moves(const Legacy_LargePassThrough& record, std::size_t length) {
  return record.dataLength == length && record.chunkSize * most_chunks >= length;
}

template <class PassThrough>
int pass_through(KestroArray& controller, const host::Record& parameter, Traffic& traffic) {
  const host::Bytes data = buffer_at(parameter, offsetof(PassThrough, dataAddress));
  auto record = record_at<PassThrough>(parameter.bytes);
  // These checks come before delivery, so a record of another size, or one whose dataLength
  // differs from the attached buffer, never gets to the controller.
  if (parameter.bytes.size() != sizeof record || !moves(record, data.size())) return EINVAL;
  // When one of the low three bits of type is set, the first four CDB bytes are read as a
  // big-endian request number and passed without data. The record isn't written back then.
  if (record.command.type & 7)  // a message
    return ioctl_error(traffic.pass(controller, record_at<be32>(record.command.cdb), {}));
  const Delivery delivery = deliver(controller, record.command, data, traffic);
  // The record goes back before the result is looked at, so the caller gets it even when an errno
  // follows.
  write(parameter, record);
  switch (delivery) {
    case Delivery::done: return 0;
    case Delivery::no_such_device: return ENXIO;
    case Delivery::wrong_command: return EINVAL;
    case Delivery::not_sent: return EIO;
    case Delivery::busy: return EBUSY;
  }
  return EINVAL;
}

}  // namespace

Control legacy_raid_node(KestroArray& controller, Traffic& traffic) {
  // The lambda keeps references to the controller and the traffic, so both must outlive the
  // returned Control.
  return [&](unsigned long request, const host::Record& record) {
    if (request == scsi_generic_ioctl) return scsi_generic(controller, record, traffic);
    const auto answer = [&](const Bytes& reply) {
      // The reply is only a proposal: what traffic.pass returns is put into the caller's record,
      // and nothing is written there after an error.
      const std::optional<Answer> given = traffic.pass(controller, request, reply);
      if (const int error = ioctl_error(given)) return error;
      return put(*given, record.bytes) ? 0 : EIO;
    };
    switch (static_cast<LegacyIoctl>(request)) {
      case LegacyIoctl::pass_through: return pass_through<Legacy_PassThrough>(controller, record, traffic);
      case LegacyIoctl::large_pass_through: return pass_through<Legacy_LargePassThrough>(controller, record, traffic);
      case LegacyIoctl::driver_version: return answer(bytes_of(le32{0x00030463}));
      case LegacyIoctl::pci_info: {
        const KestroArray::PciIdentity& pci = controller.pci();
        // The subsystem device fills the upper half: device 0x1234 and vendor 0x5678 give
        // 0x12345678, the order in which identifiers_in_entry prints the board ID.
        return answer(
            bytes_of(Legacy_PciInfo{.bus = 0x0B, .boardId = pci.subsystem_device * 0x10000u + pci.subsystem_vendor}));
      }
      case LegacyIoctl::register_new_disks:
      case LegacyIoctl::reset: return answer({});
    }
    return ENOTTY;
  };
}

std::string identifiers_in_entry(const KestroArray& controller) {
  const KestroArray::PciIdentity& pci = controller.pci();
  char text[80];
  std::snprintf(text, sizeof text, "Board ID: 0x%04X%04X\nPCI ID: 0x%04X%04X\n", pci.subsystem_device,
                pci.subsystem_vendor, pci.device, pci.vendor);
  return text;
}

std::string legacy_raid_entry(const KestroArray& controller) {
  return identifiers_in_entry(controller) + "Firmware Version: " + controller.firmware().running() +
         "\nDriver Version: Simulated RAID Driver (v 3.4.99)\n";
}

}  // namespace simulator
