#include "storage/system/ata_command_handler.hpp"

#include <algorithm>

#include "base/sense_data.hpp"

namespace Core::SysMod {

using Interface::SysMod::Command::ATARequest;
using Interface::SysMod::Command::EnTransferType;

std::optional<std::array<std::uint8_t, 16>> ATACommandHandler::ConvertToSCSIRequest(const ATARequest& request) {
  constexpr std::size_t block_size = 512;
  const std::size_t blocks = request.data.size() / block_size;
  if (request.data.size() % block_size != 0 || blocks > 0xFFFF) return std::nullopt;

  constexpr std::uint8_t data_in = 0x09, data_out = 0x0B, no_data = 0x07;  // all for 48-bit commands
  constexpr std::uint8_t return_registers_and_count_blocks = 0x26, from_device = 0x08;
  const bool in = request.transferType == EnTransferType::In;
  const bool out = request.transferType == EnTransferType::Out || request.transferType == EnTransferType::InOut;

  const auto& [features_high, count_high, lba_31_24, lba_39_32, lba_47_40, unused1, unused2, unused3] =
      request.previous;
  const auto& [features, count, lba_7_0, lba_15_8, lba_23_16, device, command, unused4] = request.current;
  const auto or_blocks = [](std::uint8_t given, std::size_t counted) {
    return given != 0 ? given : static_cast<std::uint8_t>(counted);
  };
  return {{0x85,
           in    ? data_in
           : out ? data_out
                 : no_data,
           static_cast<std::uint8_t>(return_registers_and_count_blocks | (in ? from_device : 0)), features_high,
           features, or_blocks(count_high, blocks >> 8), or_blocks(count, blocks), lba_31_24, lba_7_0, lba_39_32,
           lba_15_8, lba_47_40, lba_23_16, device, command, 0}};
}

bool ATACommandHandler::CheckSenseData(std::span<const std::uint8_t> sense) {
  constexpr std::uint8_t recovered_error = 1;
  // With a higher key the command may have failed on its way to the drive, and bring no registers.
  if (sense.empty() || SenseData::parse(sense).key > recovered_error) return false;
  // A status of 0 came from no drive.
  const auto is_good = [](std::uint8_t status) { return status != 0 && !(status & 0x01); };
  switch (sense[0] & 0x7F) {
    case 0x70:
    case 0x71: return sense.size() > 4 && is_good(sense[4]);
    case 0x72:
    case 0x73: return sense.size() > 21 && sense[7] != 0 && sense[8] == 0x09 && sense[9] == 0x0C && is_good(sense[21]);
    default: return false;
  }
}

std::array<std::uint8_t, 12> ATACommandHandler::ReturnedRegisters(std::span<const std::uint8_t> sense) {
  std::array<std::uint8_t, 22> bytes{};
  std::copy_n(sense.begin(), std::min(sense.size(), bytes.size()), bytes.begin());
  const std::uint8_t format = bytes[0];
  std::array<std::uint8_t, 12> registers{};
  switch (format & 0x7F) {
    case 0x70:
    case 0x71: {
      const bool with_lba = bytes[7] > 3;
      const auto lba = [&](std::size_t at) { return with_lba ? bytes[at] : std::uint8_t{0}; };
      registers = {bytes[3], 0, bytes[6], 0, lba(9), 0, lba(10), lba(8), lba(11), bytes[5], bytes[4]};
      break;
    }
    case 0x72:
    case 0x73:
      if (bytes[7] != 0 && bytes[8] == 0x09 && bytes[9] == 0x0C) std::copy_n(&bytes[11], 11, registers.begin());
      break;
  }
  registers[11] = format;
  return registers;
}

}  // namespace Core::SysMod
