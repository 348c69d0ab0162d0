#include "storage/system/logical_io_command_handler.hpp"

#include <cerrno>
#include <limits>

namespace Core::SysMod {
namespace {

using namespace Interface::SysMod::Command;

constexpr std::uint32_t block_timeout = 60;  // seconds

/// Blocks that the drive itself takes.
struct DriveBlock {
  std::uint8_t operation;
  std::uint8_t flags;
  be64 lba;
  be32 count;
  std::uint8_t rest[2];
};

/// Blocks that a controller takes for one of its drives.
struct ControllerBlock {
  std::uint8_t operation;
  std::uint8_t driveLow;
  be32 lbaLow;
  std::uint8_t opcode;
  be16 countLow;
  std::uint8_t driveHigh;
  be32 lbaHigh;
  be16 countHigh;
};
static_assert(sizeof(DriveBlock) == 16 && sizeof(ControllerBlock) == 16);

}  // namespace

bool LogicalIOCommandHandler::SendLogicalIOCommand(OpenDeviceNode& node, const Target& drive,
                                                   LogicalIORequest& request) {
  const bool read = request.transferType == EnTransferType::In;
  const std::size_t block_size = request.blockSize ? request.blockSize : 512;
  const std::size_t blocks = request.data.size() / block_size;
  request.status = EINVAL;
  if (request.data.size() % block_size != 0 || blocks > std::numeric_limits<std::uint32_t>::max()) return false;
  const auto count = static_cast<std::uint32_t>(blocks);

  std::vector<std::uint8_t> block;
  Target target = drive;
  switch (drive.protocol) {
    case Protocol::CISS:
    case Protocol::ESXnQNKA:
    case Protocol::ESXnPQI:
      block = bytes_of(DriveBlock{.operation = std::uint8_t(read ? 0x88 : 0x8A), .lba = request.lba, .count = count});
      target.deviceType = "LOGICAL_DRIVE";
      break;
    case Protocol::SIS:
    case Protocol::CSMI_PQI: {
      const auto lun = lun_address(drive.address);
      if (!lun) return false;  // no other drive may be written to in its place
      block = bytes_of(ControllerBlock{.operation = std::uint8_t(read ? 0x26 : 0x27),
                                       .driveLow = (*lun)[0],
                                       .lbaLow = static_cast<std::uint32_t>(request.lba),
                                       .opcode = std::uint8_t(read ? 0x20 : 0x30),
                                       .countLow = static_cast<std::uint16_t>(count),
                                       .driveHigh = (*lun)[1],
                                       .lbaHigh = static_cast<std::uint32_t>(request.lba >> 32),
                                       .countHigh = static_cast<std::uint16_t>(count >> 16)});
      target.address = drive.parentAddress;
      target.deviceType = "ARRAY_CONTROLLER";
      break;
    }
    default: return false;
  }

  SCSIRequest scsi;
  scsi.transferType = read ? EnTransferType::In : EnTransferType::Out;
  scsi.timeout = block_timeout;
  scsi.cdb = block;
  scsi.data = request.data;
  const bool sent = SCSICommandHandler::SendSCSICommand(node, target, scsi);
  request.status = static_cast<std::uint32_t>(scsi.lowLevelStatus);
  // Fewer bytes than asked for are a good outcome elsewhere; here they are blocks that were not read or written.
  return sent && scsi.scsiStatus == 0 && scsi.commandStatus == 0;
}

}  // namespace Core::SysMod
