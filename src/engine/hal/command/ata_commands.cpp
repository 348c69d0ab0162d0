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

CDB read_blocks(const AtaRegisters& ata, std::size_t blocks) {
  return ATAPassThrough16(ata, AtaProtocol::pio_in, true, {0, blocks * block_size});
}

EnTransferType direction_of(AtaProtocol protocol) {
  switch (protocol) {
    case AtaProtocol::none: return EnTransferType::None;
    case AtaProtocol::pio_in:
    case AtaProtocol::udma_in: return EnTransferType::In;
    case AtaProtocol::pio_out:
    case AtaProtocol::udma_out: return EnTransferType::Out;
  }
  throw CDB::InvalidCDBParametersException() << "Unrecognized eProtocol value";
}

void require_registers(const AtaRegisters& ata) {
  const std::string where =
      ata.extended ? " value out of range for a 48b ATA command" : " value out of range for a 28b ATA command";
  const std::size_t most = ata.extended ? fits_16_bits : 0xFF;
  CDB::require(ata.feature <= most, "Feature" + where);
  CDB::require(ata.count <= most, "Count" + where);
  CDB::require(ata.lba >> (ata.extended ? 48 : 24) == 0, "LBA" + where);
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

CDB ATAPassThrough16(const AtaRegisters& ata, AtaProtocol protocol, bool byteBlock, const Segment& data) {
  const EnTransferType direction = direction_of(protocol);
  const bool has_data = direction != EnTransferType::None;
  CDB::require(has_data || data.size == 0, "Non-zero byte count with protocol that does not transfer data");
  CDB::require(!has_data || data.size != 0, "Zero byte count with protocol that transfers data");
  require_registers(ata);
  CDB::require(!byteBlock || data.size % block_size == 0,
               "Block-oriented command byte count not an integral number of 512-byte blocks");
  CDB::require(!byteBlock || ata.count * block_size <= data.size,
               "Block-oriented command byte count less than value calculated from block count");
  CDB::require(ata.count <= data.size, "Byte count parameter must be greater than or equal to count parameter");

  constexpr int length_in_count = 2, in_blocks = 4, from_device = 8, return_registers = 32;
  const int transfer = (has_data ? length_in_count : 0) | (byteBlock ? in_blocks : 0) |
                       (direction == EnTransferType::In ? from_device : 0) |
                       (LabData::hasVar(LabData::SetATAPassThrough16ChkCondVarName) ? return_registers : 0);
  return CDB(direction, data, ata_pass_through_16, static_cast<int>(protocol) << 1 | ata.extended, transfer,
             ata.feature >> 8, ata.feature, ata.count >> 8, ata.count, ata.lba >> 24, ata.lba, ata.lba >> 32,
             ata.lba >> 8, ata.lba >> 40, ata.lba >> 16, 0, ata.command, 0);
}

CDB ATAIdentifyDevice() { return read_blocks({.count = 1, .command = 0xEC}, 1); }

CDB ATAReadLogExt(unsigned logAddress, unsigned pageNumber, std::size_t blockCount) {
  CDB::require(pageNumber <= fits_16_bits, "Bad pageNum value (" + hex(pageNumber) + ") - must fit into 16 bits");
  require_log(logAddress, blockCount);
  const std::uint64_t page = pageNumber;
  return read_blocks({.count = blockCount,
                      .lba = logAddress | (page & 0xFF) << 8 | (page >> 8) << 32,
                      .command = 0x2F,
                      .extended = true},
                     blockCount);
}

CDB ATASMARTReadLog(unsigned logAddress, unsigned pageNumber, std::size_t blockCount) {
  require_log(logAddress, blockCount);
  CDB::require(pageNumber < blockCount, "Page number exceeds 0-based block count");
  constexpr std::uint64_t smart_signature = 0xC24F00;
  return read_blocks({.feature = 0xD5, .count = blockCount, .lba = logAddress | smart_signature, .command = 0xB0},
                     blockCount);
}

CDB ATADeviceReset() { return ATAPassThrough16({.command = 0x08}, AtaProtocol::none, false, {}); }

std::vector<CDB> ATADownloadMicrocode(unsigned mode, std::size_t blocks, std::size_t segmentBlocks) {
  require_download(mode, blocks, segmentBlocks);
  std::vector<Segment> parts = segments(blocks, mode == 0x07 ? blocks : segmentBlocks);
  if (mode == 0x0F) parts.push_back({});

  std::vector<CDB> commands;
  commands.reserve(parts.size());
  for (const Segment& part : parts)
    commands.push_back(ATAPassThrough16(
        {.feature = mode, .count = part.size & 0xFF, .lba = part.offset << 8 | part.size >> 8, .command = 0x92},
        part.size ? AtaProtocol::pio_out : AtaProtocol::none, true,
        {part.offset * block_size, part.size * block_size}));
  return commands;
}

}  // namespace hal
