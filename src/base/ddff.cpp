#include "base/ddff.hpp"

#include <algorithm>
#include <cstddef>
#include <stdexcept>

#include "base/checksum.hpp"
#include "base/local_time.hpp"
#include "base/text.hpp"

namespace DDFF {

namespace {

std::uint32_t size32(std::size_t size) { return static_cast<std::uint32_t>(size); }

}  // namespace

payload::DDFF_SCSI_INST scsi_instruction(std::span<const std::uint8_t> cdb) {
  payload::DDFF_SCSI_INST instruction{};
  if (cdb.size() < 6 || cdb.size() > sizeof instruction.bCDB)
    throw std::length_error("A SCSI command block has 6 to 16 bytes");
  instruction.bTag = 'S';
  instruction.bTimeout = 60;
  instruction.bCDBLength = static_cast<std::uint8_t>(cdb.size());
  std::ranges::copy(cdb, instruction.bCDB);
  return instruction;
}

payload::DDFF_SCSI_INST with_data(payload::DDFF_SCSI_INST command, std::size_t offset, std::size_t size) {
  command.dwSCSIParameterFlags = INSTRUCTION::DDFF_DATA_OUT;
  command.dwDataOffset = size32(offset);
  command.dwDataLength = size32(size);
  return command;
}

payload::DDFF_SCSI_INST attempt(payload::DDFF_SCSI_INST command, std::uint16_t repetitions) {
  command.wFlags = INSTRUCTION::DDFF_IGNORE_ERRORS;
  command.wRepeatCount = repetitions;
  command.wRepeatDelay = repetitions ? 500 : 0;
  return command;
}

payload::DDFF_CTRL_INST controller_instruction(std::uint8_t command, std::span<const std::uint8_t> parameters) {
  payload::DDFF_CTRL_INST instruction{};
  if (command == 0) throw std::invalid_argument("No command to a controller has code 0");
  if (parameters.size() > sizeof instruction.bParameters)
    throw std::length_error("A command to a controller has up to 15 bytes of parameters");
  instruction.bTag = 'C';
  instruction.bCommandLength = static_cast<std::uint8_t>(sizeof instruction.bCommand + parameters.size());
  instruction.bCommand = command;
  std::ranges::copy(parameters, instruction.bParameters);
  return instruction;
}

payload::DDFF_CTRL_INST sleep_instruction(std::uint16_t time) {
  return controller_instruction(INSTRUCTION::DDFF_CMD_SLEEP, bytes_of(le16(time)));
}

payload::DDFF_CTRL_INST bus_device_reset_instruction() {
  return controller_instruction(INSTRUCTION::DDFF_CMD_BUS_DEVICE_RESET);
}

payload::DDFF_STATUS new_status() {
  const auto packed = [](int high, int middle, int low) {
    return static_cast<std::uint32_t>(high << 16 | middle << 8 | low);
  };
  const std::tm now = local_time();
  payload::DDFF_STATUS status{};
  status.dwStatus = STATUS::DDFF_LOADING;
  status.dwRequestDate = packed(now.tm_year + 1900, now.tm_mon + 1, now.tm_mday);
  status.dwRequestTime = packed(now.tm_hour, now.tm_min, now.tm_sec);
  return status;
}

payload::DDFF_REQUEST request(const Texts& texts) {
  payload::DDFF_REQUEST request{};
  constexpr std::size_t vendor = sizeof request.sDeviceVendorId;
  fill_field(request.sComponentName, texts.component);
  fill_field(request.sComponentVersion, texts.version);
  fill_field(request.sComponentROMVersion, texts.version);
  fill_field(request.sDeviceVendorId, texts.model);
  if (texts.model.size() > vendor) fill_field(request.sDeviceProductId, texts.model.substr(vendor));
  fill_field(request.sDeviceFWRevision, texts.firmware);
  fill_field(request.sDeviceSerialNumber, texts.serial_number, '\0');
  return request;
}

std::vector<std::uint8_t> package(payload::DDFF_STATUS status, payload::DDFF_REQUEST request,
                                  std::span<const Instruction> program, std::span<const std::uint8_t> data) {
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

bool is_whole_package(std::span<const std::uint8_t> bytes) { return record_at<le32>(bytes) == DDFF_SIGNATURE; }

std::span<const std::uint8_t> without_header(std::span<const std::uint8_t> bytes) {
  return is_whole_package(bytes) ? bytes.subspan(std::min(sizeof(payload::DDFF_HEADER), bytes.size())) : bytes;
}

std::span<const std::uint8_t> instruction_in(std::span<const std::uint8_t> bytes, std::uint32_t number) {
  constexpr std::size_t size = sizeof(Instruction::Bytes);
  const std::size_t start = (is_whole_package(bytes) ? sizeof(payload::DDFF_HEADER) : 0) + sizeof(payload::DDFF_STATUS);
  const auto request = record_at<payload::DDFF_REQUEST>(bytes, start);
  const std::uint64_t place = start + request.dwFixedSize + std::uint64_t{number} * request.dwInstructionSize;
  if (request.dwInstructionSize < size || place + size > bytes.size()) return {};
  return bytes.subspan(place, size);
}

}  // namespace DDFF
