// The ATA commands that the engine sends to SATA drives, each within a SCSI command, ATA PASS-THROUGH(16). Data goes in
// blocks of 512 bytes. Each function throws CDB::InvalidCDBParametersException for what its command can't say.
#pragma once

#include <cstddef>
#include <vector>

#include "engine/hal/command/cdb.hpp"

namespace hal {

inline constexpr std::uint8_t ata_pass_through_16 = 0x85;

/// What a command says to the drive, in the registers of an ATA command.
struct AtaRegisters {
  unsigned feature = 0;
  std::size_t count = 0;
  std::uint64_t lba = 0;
  std::uint8_t command = 0;
  bool extended = false;  ///< registers of twice the width
};

/// How the data goes.
enum class AtaProtocol { none = 3, pio_in = 4, pio_out = 5, udma_in = 10, udma_out = 11 };

/// Any ATA command. With `byteBlock` its count is one of blocks, else one of bytes. The DEVICE register is always 0, so
/// there is no room for the last four bits of a short LBA.
CDB ATAPassThrough16(const AtaRegisters& ata, AtaProtocol protocol, bool byteBlock, const Segment& data);

CDB ATAIdentifyDevice();
CDB ATAReadLogExt(unsigned logAddress, unsigned pageNumber, std::size_t blockCount);
/// Always reads from the log's first page on, so `pageNumber` must be among the blocks.
CDB ATASMARTReadLog(unsigned logAddress, unsigned pageNumber, std::size_t blockCount);
CDB ATADeviceReset();

/// The commands that send an image. Mode 07h takes all of it in one. Mode 0Fh activates what was sent before, and has
/// no data. All commands are checked before there is the first.
std::vector<CDB> ATADownloadMicrocode(unsigned mode, std::size_t blocks, std::size_t segmentBlocks = 64);

}  // namespace hal
