/*
 * Builds command blocks and sends them through the native handler to the first controller or a
 * device behind it. The sense and set blocks come from one builder; receive and send choose
 * direction and buffer, then share one path that fills in the Result. There, good also requires
 * sent, so a command that never went out can't pass for a success.
 */
#include "tests/support/controller.hpp"

namespace controller {
namespace {

using Interface::SysMod::Command::BMICRequest;
using Interface::SysMod::Command::SCSIRequest;

void run(std::span<const std::uint8_t> block, EnTransferType type, std::span<std::uint8_t> data, const Lun& lun,
         Result& result) {
  std::array<std::uint8_t, 32> sense{};
  SCSIRequest request;
  request.transferType = type;
  request.timeout = 30;
  request.cdb = block;
  request.data = data;
  request.sense = sense;
  result.sent = bool(Core::SysMod::NativeCommandHandler::SendPassthruCommand(0, lun, "nqnka", request));
  result.good = result.sent && request.good();
  result.status = request.scsiStatus;
  result.sense = SenseData::parse(request.sense.first(request.senseLength));
}

std::array<std::uint8_t, 10> bmic_block(EnTransferType type, std::uint8_t opcode, std::size_t length,
                                        std::uint32_t index) {
  BMICRequest request;
  request.transferType = type;
  request.opcode = opcode;
  request.index = index;
  request.blockCount = static_cast<std::uint32_t>(length);
  return request.cdb();
}

}  // namespace

// The number goes into the seventh byte, with 1 after it: lun(5) is {0, 0, 0, 0, 0, 0, 5, 1}.
Lun lun(std::uint8_t number) { return {0, 0, 0, 0, 0, 0, number, 1}; }

Result receive(std::span<const std::uint8_t> block, std::size_t wanted, const Lun& lun) {
  Result result;
  // Sized before the command, which gets a view of this buffer. It keeps the wanted size even when
  // the command fails, so its size doesn't tell whether data came.
  result.data.resize(wanted);
  run(block, EnTransferType::In, result.data, lun, result);
  return result;
}

Result send(std::span<const std::uint8_t> block, std::span<const std::uint8_t> data, const Lun& lun) {
  Result result;
  run(block, data.empty() ? EnTransferType::None : EnTransferType::Out, host::outgoing(data), lun, result);
  return result;
}

std::array<std::uint8_t, 10> sense_block(std::uint8_t opcode, std::size_t wanted, std::uint32_t index) {
  return bmic_block(EnTransferType::In, opcode, wanted, index);
}

std::array<std::uint8_t, 10> set_block(std::uint8_t opcode, std::size_t length, std::uint32_t index) {
  return bmic_block(EnTransferType::Out, opcode, length, index);
}

Result identify() {
  constexpr std::size_t wanted = sizeof(payload::IDENTIFY_CONTROLLER);
  return receive(sense_block(0x11, wanted), wanted);
}

}  // namespace controller
