#include "engine/hal/command/ata_commands.hpp"

#include <cstdint>
#include <string>

#include "engine/runtime/extensions.hpp"
#include "engine/runtime/lab_data.hpp"

namespace hal {
namespace {

constexpr std::size_t block_size = 512;
constexpr std::size_t fits_16_bits = 0xFFFF;

std::string hex(std::size_t value) { return "0x" + Extensions::Number::toHex(static_cast<long long>(value)); }

/// What the command says to the drive, in the registers of an ATA command.
struct Registers {
  unsigned feature = 0;
  std::size_t count = 0;
  std::uint64_t lba = 0;
  int command = 0;
  bool extended = false;  ///< registers of twice the width
};

CDB pass_through(EnTransferType direction, const Segment& data, const Registers& ata) {
  const int protocol = direction == EnTransferType::In ? 4 : direction == EnTransferType::Out ? 5 : 3;
  constexpr int length_in_count = 2, in_blocks = 4, from_device = 8, return_registers = 32;
  const int transfer = in_blocks | (data.size ? length_in_count : 0) |
                       (direction == EnTransferType::In ? from_device : 0) |
                       (LabData::hasVar(LabData::SetATAPassThrough16ChkCondVarName) ? return_registers : 0);
  return CDB(direction, data, ata_pass_through_16, protocol << 1 | ata.extended, transfer, ata.feature >> 8,
             ata.feature, ata.count >> 8, ata.count, ata.lba >> 24, ata.lba, ata.lba >> 32, ata.lba >> 8, ata.lba >> 40,
             ata.lba >> 16, 0, ata.command, 0);
}

void require_log(unsigned address, std::size_t blocks) {
  CDB::require(address <= 0xFF, "Bad logAddress value (" + hex(address) + ") - must fit into 8 bits");
  CDB::require(blocks != 0, "Block count must be non-0");
  CDB::require(blocks <= 0xFF, "Bad block count value (" + hex(blocks) + ") - must fit into 8 bits");
}

void require_download(unsigned mode, std::size_t blocks, std::size_t segment) {
  CDB::require(segment != 0, "Default segment size in blocks must be non-zero");
  CDB::require(segment <= fits_16_bits, "Default segment size in blocks must fit into 16 bits");
  const bool activates = mode == 0x0F;
  CDB::require(activates || mode == 0x03 || mode == 0x07 || mode == 0x0E,
               "Unsupported DownloadMicrocode mode " + hex(mode));
  const std::string count = "Block count for mode " + hex(mode) + " must ";
  CDB::require(!activates || blocks == 0, count + "be zero");
  CDB::require(activates || blocks != 0, count + "be non-zero");
  CDB::require(blocks <= fits_16_bits, count + "fit into 16 bits");
}

}  // namespace

CDB ATAIdentifyDevice() { return pass_through(EnTransferType::In, {0, block_size}, {.count = 1, .command = 0xEC}); }

CDB ATAReadLogExt(unsigned logAddress, unsigned pageNumber, std::size_t blockCount) {
  CDB::require(pageNumber <= fits_16_bits, "Bad pageNum value (" + hex(pageNumber) + ") - must fit into 16 bits");
  require_log(logAddress, blockCount);
  const std::uint64_t page = pageNumber;
  return pass_through(EnTransferType::In, {0, blockCount * block_size},
                      {.count = blockCount,
                       .lba = logAddress | (page & 0xFF) << 8 | (page >> 8) << 32,
                       .command = 0x2F,
                       .extended = true});
}

CDB ATASMARTReadLog(unsigned logAddress, unsigned pageNumber, std::size_t blockCount) {
  require_log(logAddress, blockCount);
  CDB::require(pageNumber < blockCount, "Page number exceeds 0-based block count");
  constexpr std::uint64_t smart_signature = 0xC24F00;
  return pass_through(EnTransferType::In, {0, blockCount * block_size},
                      {.feature = 0xD5, .count = blockCount, .lba = logAddress | smart_signature, .command = 0xB0});
}

CDB ATADeviceReset() {
  return CDB(EnTransferType::None, {}, ata_pass_through_16, 3 << 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x08, 0);
}

std::vector<CDB> ATADownloadMicrocode(unsigned mode, std::size_t blocks, std::size_t segmentBlocks) {
  require_download(mode, blocks, segmentBlocks);
  std::vector<Segment> parts = segments(blocks, mode == 0x07 ? blocks : segmentBlocks);
  if (mode == 0x0F) parts.push_back({});

  std::vector<CDB> commands;
  commands.reserve(parts.size());
  for (const Segment& part : parts)
    commands.push_back(pass_through(
        part.size ? EnTransferType::Out : EnTransferType::None, {part.offset * block_size, part.size * block_size},
        {.feature = mode, .count = part.size & 0xFF, .lba = part.offset << 8 | part.size >> 8, .command = 0x92}));
  return commands;
}

}  // namespace hal
