// A controller that makes a drive part of an array leaves a record on it: who it is, and where each of the array's
// drives sat then.
#include <algorithm>

#include "base/checksum.hpp"
#include "storage/command/scsi_commands.hpp"
#include "storage/core/capability_mask.hpp"
#include "storage/operations/read/drive/publishers.hpp"

namespace Operations {

namespace {

struct Record {
  std::uint8_t driveIndex;
  std::uint8_t others1[7];
  be32 checksum;  ///< of what begins with the signature, up to the length
  std::uint8_t others2[4];
  char signature[8];
  be16 version;
  std::uint8_t others3[14];
  be32 length;  ///< from the beginning of the record
  std::uint8_t others4[4188];
  char controllerSerialNumber[16];
};
static_assert(offsetof(Record, controllerSerialNumber) == 4232);

struct DriveEntry {
  std::uint8_t others1[21];
  std::uint8_t box;
  std::uint8_t bay;
  std::uint8_t others2[9];
};
constexpr std::size_t drive_entries = 21296;  ///< where they begin in the record

/// As far as the drive gives it out.
Reply<Record> read_record(const DriveReply& reply) {
  constexpr std::uint64_t most = 16 << 20;  // far more than a record has
  const std::uint16_t block_size = reply.status.wLogicalBlockSize;
  const std::uint64_t blocks = reply.status.dwRISSize;
  if (reply.status.bMKASupport != 0 || blocks * block_size > most) return {};
  const std::uint32_t at_once = blocks % 8 == 0 ? 8 : 1;
  std::vector<std::uint8_t> bytes, piece(at_once * block_size);
  for (std::uint64_t block = 0; block < blocks; block += at_once) {
    SCSIReadBlocks command(reply.status.qwRISStartingLBA + block, piece, block_size);
    command.NoCache(true);
    command.PassThrough(true);
    command.SetTimeout(DriveQuestions::patience);
    if (!command(reply.drive)) break;
    bytes.insert(bytes.end(), piece.begin(), piece.end());
  }
  return Reply<Record>(std::move(bytes));
}

bool is_valid(const Reply<Record>& record) {
  constexpr std::size_t start = offsetof(Record, signature);
  return std::string_view(record->signature, sizeof record->signature) == "QNKA_RIS" && record->version >= 9 &&
         record->version <= 259 && record->length >= start && record->length <= record.bytes().size() &&
         checksum(record.bytes().subspan(start, record->length - start)) == record->checksum;
}

}  // namespace

void publishCreator(const DriveReply& reply) {
  if (!Interface::StorageMod::GlobalCapabilityMaskClass::m_PDriveControllerInfo) return;
  const auto record = read_record(reply);
  reply.drive.PublishFlag(names::ATTR_NAME_RIS_VALID, is_valid(record));
  if (!is_valid(record)) return;
  const auto entry = record.part<DriveEntry>(drive_entries + record->driveIndex * sizeof(DriveEntry));
  reply.drive.Receive(names::ATTR_NAME_CREATING_CONTROLLER_SERIAL_NUMBER, field_text(record->controllerSerialNumber));
  reply.drive.Publish(names::ATTR_NAME_CREATING_CONTROLLER_DRIVE_BOX, entry.box);
  reply.drive.Publish(names::ATTR_NAME_CREATING_CONTROLLER_DRIVE_BAY, entry.bay);
  reply.drive.Publish(names::ATTR_NAME_CREATING_CONTROLLER_DRIVE_INDEX, record->driveIndex);
}

}  // namespace Operations
