#include "base/ddff.hpp"

#include <algorithm>
#include <cstddef>
#include <stdexcept>

#include "base/checksum.hpp"

namespace DDFF {

payload::DDFF_SCSI_INST scsi_instruction(std::span<const std::uint8_t> cdb) {
  payload::DDFF_SCSI_INST instruction{};
  if (cdb.size() < 6 || cdb.size() > sizeof instruction.bCDB)
    throw std::length_error("A SCSI command block has 6 to 16 bytes");
  instruction.bTag = 'S';
  instruction.bCDBLength = static_cast<std::uint8_t>(cdb.size());
  std::ranges::copy(cdb, instruction.bCDB);
  return instruction;
}

payload::DDFF_CTRL_INST sleep_instruction(std::uint16_t time) {
  payload::DDFF_CTRL_INST instruction{};
  instruction.bTag = 'C';
  instruction.bCommandLength = 3;
  instruction.bCommand = INSTRUCTION::DDFF_CMD_SLEEP;
  std::ranges::copy(bytes_of(le16(time)), instruction.bParameters);
  return instruction;
}

payload::DDFF_CTRL_INST bus_device_reset_instruction() {
  payload::DDFF_CTRL_INST instruction{};
  instruction.bTag = 'C';
  instruction.bCommandLength = 1;
  instruction.bCommand = INSTRUCTION::DDFF_CMD_BUS_DEVICE_RESET;
  return instruction;
}

std::vector<std::uint8_t> package(payload::DDFF_STATUS status, payload::DDFF_REQUEST request,
                                  std::span<const Instruction> program, std::span<const std::uint8_t> data) {
  constexpr auto size32 = [](std::size_t size) { return static_cast<std::uint32_t>(size); };
  constexpr std::size_t entry = sizeof(Instruction::Bytes);
  status.dwFixedSize = sizeof status;
  request.dwFixedSize = sizeof request;
  request.dwInstructionOff = sizeof request;
  request.dwInstructionCount = size32(program.size());
  request.dwInstructionSize = entry;

  payload::DDFF_HEADER header{};
  header.dwSignature = DDFF_SIGNATURE;
  header.dwHeaderSize = sizeof header;
  header.dwStatusOffset = sizeof header;
  header.dwStatusSize = sizeof status;
  header.dwRequestOffset = sizeof header + sizeof status;
  header.dwRequestSize = size32(sizeof request + program.size() * entry);
  header.dwDataOffset = header.dwRequestOffset + header.dwRequestSize;
  header.dwDataSize = size32(data.size());

  std::vector<std::uint8_t> bytes;
  bytes.reserve(header.dwDataOffset + data.size());
  const auto append = [&](std::span<const std::uint8_t> part) { bytes.insert(bytes.end(), part.begin(), part.end()); };
  append(bytes_of(header));
  append(bytes_of(status));
  append(bytes_of(request));
  for (const Instruction& instruction : program) append(instruction.bytes());
  append(data);

  const std::span<const std::uint8_t> whole = bytes;
  header.dwStatusCRC = checksum(whole.subspan(header.dwStatusOffset, header.dwStatusSize));
  header.dwRequestCRC = checksum(whole.subspan(header.dwRequestOffset, header.dwRequestSize));
  header.dwDataCRC = checksum(whole.subspan(header.dwDataOffset));
  header.dwCRC =
      checksum(std::span<const std::uint8_t>(bytes_of(header)).subspan(offsetof(payload::DDFF_HEADER, dwStatusOffset)));
  std::ranges::copy(bytes_of(header), bytes.begin());
  return bytes;
}

}  // namespace DDFF
