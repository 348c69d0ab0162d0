// The aacraid driver of older RAID controllers.
#include "base/sis_driver.hpp"

#include "simulator/device_node.hpp"
#include "simulator/driver.hpp"

namespace simulator {
namespace {

/// Where the controller itself takes SCSI commands.
constexpr std::uint16_t bus = 2, target = 7, lun = 1;

// One of these values is combined with the flags below into a single status byte: error with sense
// data is 0x04 | 0x80 = 0x84.
enum SrbStatus : std::uint8_t { done = 0x01, error = 0x04, no_device = 0x08, gave_up = 0x0B, fewer_bytes = 0x12 };
constexpr std::uint8_t queue_frozen = 0x40, with_sense = 0x80;

template <MadeOfBytes Data>
Bytes fib_with(const Data& data) {
  Sis_Fib fib;
  std::memcpy(fib.data, &data, sizeof data);
  return bytes_of(fib);
}

/// What the firmware answers; nothing when the message is wrong.
Bytes answer_to(const Sis_Fib& fib) {
  const bool sound =
      fib.transferState == 1 && fib.structureType == 4 && fib.size == 4 && fib.senderSize == 504 && fib.data[0] == 0;
  if (sound && fib.command == Sis_Fib::adapter_info) return fib_with(Sis_AdapterInfo{.unread = {}, .features = 1});
  if (sound && fib.command == Sis_Fib::supplemental_adapter_info)
    return fib_with(Sis_SupplementalAdapterInfo{.unread = {}, .bus = bus, .target = target, .lun = lun});
  // An empty reply differs in size from a record that holds a message, so the size check in
  // sis_node turns it into EINVAL before anything reaches the traffic.
  return {};
}

/// Whether the record has the form that its request says, with the data that belongs to it.
bool is_sound(const Sis_Srb& srb, const host::Record& record, host::Bytes data) {
  if (srb.function != 0 || srb.cdbLength < 6 || srb.cdbLength > sizeof srb.cdb) return false;
  // In both forms the size field must be the offset of the reply. raw_srb writes there without
  // another check, so a wrong value would let the reply land elsewhere in the record or past its
  // end.
  if (srb.flags == 0)
    return record.bytes.size() == sizeof(Sis_SrbWithoutData) && srb.size == offsetof(Sis_SrbWithoutData, reply) &&
           srb.segmentCount == 0 && record.attachments.empty();
  return record.bytes.size() == sizeof(Sis_SrbWithData) && srb.size == offsetof(Sis_SrbWithData, reply) &&
         srb.segmentCount == 1 && !data.empty() &&
         record_at<Sis_SrbWithData>(record.bytes).segment.length == data.size();
}

// Data goes straight into the caller's buffer. For a read, wanted is the size of that buffer;
// otherwise it is 0, and dataLength comes from what was left over: 512 bytes sent with a rest of
// 412 give 100. A bad SCSI status outweighs a short transfer.
Sis_SrbReply reply_with(const Answer& answer, std::size_t wanted, host::Bytes data) {
  if (answer.command_status == out_of_time) return {.srbStatus = gave_up | queue_frozen};
  const std::size_t came = std::min(answer.data.size(), wanted);
  Sis_SrbReply reply{.srbStatus = answer.rest == 0 ? done : fewer_bytes,
                     .scsiStatus = answer.status,
                     .dataLength = static_cast<std::uint32_t>(wanted != 0 ? came : data.size() - answer.rest),
                     .senseLength = static_cast<std::uint32_t>(answer.sense.size())};
  if (answer.status != good) reply.srbStatus = error | with_sense;
  std::copy_n(answer.data.begin(), came, data.begin());
  std::copy_n(answer.sense.begin(), std::min(answer.sense.size(), sizeof reply.sense), reply.sense);
  return reply;
}

// A command for another address is no failure of the call: it returns 0 with no_device in the
// reply, and the command isn't logged. When ioctl_error reports a failure, no reply is written.
int raw_srb(KestroArray& controller, const host::Record& record, Traffic& traffic) {
  const auto srb = record_at<Sis_Srb>(record.bytes);
  const host::Bytes data = buffer_at(record, offsetof(Sis_SrbWithData, segment));
  if (!is_sound(srb, record, data)) return EINVAL;
  Sis_SrbReply reply{.srbStatus = no_device};
  if (srb.bus == bus && srb.target == target && srb.lun == lun) {
    const std::size_t wanted = srb.flags & Sis_Srb::from_device ? data.size() : 0;
    const auto answer = traffic.pass(controller, {.block = std::span(srb.cdb).first(srb.cdbLength),
                                                  .sent = srb.flags & Sis_Srb::to_device ? data : host::Bytes{},
                                                  .wanted = wanted,
                                                  .timeout = srb.timeout});
    if (const int failure = ioctl_error(answer)) return failure;
    reply = reply_with(*answer, wanted, data);
  }
  std::ranges::copy(bytes_of(reply), record.bytes.begin() + srb.size);
  return 0;
}

}  // namespace

// The returned function refers to the controller and the traffic, so both must outlive it. Replies
// to messages and revision checks are made first and then go through the traffic, where a test can
// disturb them like the answer to a command.
Control sis_node(KestroArray& controller, Traffic& traffic) {
  return [&](unsigned long request, const host::Record& record) {
    const auto answer = [&](const Bytes& reply) {
      if (record.bytes.size() != reply.size()) return EINVAL;
      const std::optional<Answer> given = traffic.pass(controller, request, reply);
      if (const int failure = ioctl_error(given)) return failure;
      return put(*given, record.bytes) ? 0 : EIO;
    };
    switch (static_cast<SisIoctl>(request)) {
      case SisIoctl::send_fib: return answer(answer_to(record_at<Sis_Fib>(record.bytes)));
      case SisIoctl::raw_srb: return raw_srb(controller, record, traffic);
      case SisIoctl::revision_check:
        return answer(bytes_of(Sis_Revision{.dash = 1, .minor = 2, .major = 1, .build = 52011}));
    }
    return ENOTTY;
  };
}

// The version has the figures that revision_check answers with (major 1, minor 2, dash 1, build
// 52011), so the two have to change together.
std::string sis_entry(const KestroArray& controller) {
  return "Adaptec Raid Controller: 1.2.1-52011\n" + identifiers_in_entry(controller);
}

}  // namespace simulator
