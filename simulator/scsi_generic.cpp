// The SCSI generic interface of device nodes.
#include "base/scsi_generic.hpp"

#include <algorithm>

#include "simulator/device_node.hpp"
#include "simulator/driver.hpp"

namespace simulator {
namespace {

constexpr std::uint16_t given_up = 3;    // what the transport says of a command that timed out
constexpr std::uint16_t with_sense = 8;  // what the driver says when there is sense data

// Copies as much as fits. The rest is dropped without an error, and a longer buffer keeps its old
// bytes at the end.
void copy(const Bytes& from, host::Bytes to) {
  std::copy_n(from.begin(), std::min(from.size(), to.size()), to.begin());
}

/// Returns what the transport says: 0 when the device answered.
std::uint16_t bring_back(const Answer& answer, host::Bytes data, host::Bytes sense) {
  // After a timeout neither buffer is touched.
  if (answer.command_status == out_of_time) return given_up;
  copy(answer.data, data);
  copy(answer.sense, sense);
  return 0;
}

}  // namespace

int scsi_generic(Device& device, const host::Record& parameter, Traffic& traffic) {
  auto record = record_at<ScsiGeneric_Plain>(parameter.bytes);
  const auto buffer = [&](std::size_t offset) { return buffer_at(parameter, offset); };
  // The buffers belong to the parameter, so what is copied into them reaches the caller directly,
  // unlike changes to the record.
  const host::Bytes block = buffer(offsetof(ScsiGeneric_Plain, cdb)), data = buffer(offsetof(ScsiGeneric_Plain, data));
  // The record's own lengths have to agree with those of the buffers behind it. Otherwise the
  // device never sees the command.
  if (parameter.bytes.size() != sizeof record || record.interfaceId != 'S' || record.cdbLength != block.size() ||
      record.dataLength != data.size())
    return EINVAL;
  // The directions are negative numbers, but the field is unsigned: FFFFFFFEh has to become -2
  // before the comparison.
  const auto direction = static_cast<std::int32_t>(record.direction.value());
  const bool out = direction == ScsiGeneric_Plain::out || direction == ScsiGeneric_Plain::both;
  const bool in = direction == ScsiGeneric_Plain::in || direction == ScsiGeneric_Plain::both;
  // Data that goes both ways shares one buffer, which is first sent and then overwritten. The
  // timeout turns from milliseconds into whole seconds, so 1500 becomes 1.
  const auto answer = traffic.pass(device, {.block = block,
                                            .sent = out ? data : host::Bytes{},
                                            .wanted = in ? data.size() : 0,
                                            .timeout = record.timeout / 1000});
  // Comes before the first use of the answer, as there may be none.
  if (const int error = ioctl_error(answer)) return error;
  record.scsiStatus = answer->status;
  record.driverStatus = answer->sense.empty() ? 0 : with_sense;
  record.hostStatus = bring_back(*answer, in ? data : host::Bytes{},
                                 buffer(offsetof(ScsiGeneric_Plain, sense)).first(record.senseSize));
  // The record is a copy, so the statuses reach the caller only through this.
  write(parameter, record);
  return 0;
}

// The control that this returns keeps references to the device and the traffic, so both have to
// outlive it.
Control block_scsi_node(Device& device, Traffic& traffic) {
  return [&](unsigned long request, const host::Record& parameter) {
    if (request != scsi_generic_ioctl) return ENOTTY;
    auto record = record_at<ScsiGeneric_Block>(parameter.bytes);
    const auto buffer = [&](std::size_t offset) { return buffer_at(parameter, offset); };
    // Each direction has a buffer of its own here, so there is no direction to look at: an empty
    // buffer means that nothing goes that way.
    const host::Bytes block = buffer(offsetof(ScsiGeneric_Block, cdb)),
                      in = buffer(offsetof(ScsiGeneric_Block, inData)),
                      out = buffer(offsetof(ScsiGeneric_Block, outData));
    if (parameter.bytes.size() != sizeof record || record.guard != 'Q' || record.cdbLength != block.size() ||
        record.inLength != in.size() || record.outLength != out.size())
      return EINVAL;
    const auto answer =
        traffic.pass(device, {.block = block, .sent = out, .wanted = in.size(), .timeout = record.timeout / 1000});
    if (const int error = ioctl_error(answer)) return error;
    record.scsiStatus = answer->status;
    record.driverStatus = answer->sense.empty() ? 0 : with_sense;
    // The transport's status also decides whether the buffers were filled: with 3 in it, they
    // weren't.
    record.transportStatus =
        bring_back(*answer, in, buffer(offsetof(ScsiGeneric_Block, sense)).first(record.senseSize));
    write(parameter, record);
    return 0;
  };
}

}  // namespace simulator
