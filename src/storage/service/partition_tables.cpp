#include "storage/service/partition_tables.hpp"

#include "base/text.hpp"
#include "storage/command/controller_command.hpp"
#include "storage/common/synchronization.hpp"

namespace Schema {

namespace {

using Block = std::vector<std::uint8_t>;

/// Empty when it can't be read.
Block read(LogicalDrive& drive, std::uint64_t lba) {
  constexpr std::uint16_t usual = 512;
  const std::string& told = drive.getValueFor(names::ATTR_NAME_BLOCK_SIZE);
  const std::uint16_t size = told.empty() ? usual : leading_number<std::uint16_t>(told);
  Block block(size);
  if (size < usual || !LogicalIOCommand(false, block, size, lba)(drive)) block.clear();
  return block;
}

bool write(LogicalDrive& drive, std::uint64_t lba, Block& block) {
  return LogicalIOCommand(true, block, static_cast<std::uint16_t>(block.size()), lba)(drive);
}

/// By which a host knows what a block is.
struct Signature {
  std::string_view valid, deleted;
  bool endsBlock;

  bool is(std::string_view text, const Block& block) const {
    return !block.empty() && text == std::string_view(reinterpret_cast<const char*>(&block[place(block)]), text.size());
  }
  void put(std::string_view text, Block& block) const { std::ranges::copy(text, &block[place(block)]); }

 private:
  std::size_t place(const Block& block) const { return endsBlock ? block.size() - valid.size() : 0; }
};
constexpr Signature boot_record{"\x55\xAA", "\xDE\xAD", true}, table_header{"EFI PART", "DEADDEAD", false};

/// Returns the block as it was; nothing when there was none to mark.
Block mark(LogicalDrive& drive, std::uint64_t lba, const Signature& signature) {
  const Block valid = read(drive, lba);
  if (!signature.is(signature.valid, valid)) return {};
  Block deleted = valid;
  signature.put(signature.deleted, deleted);
  write(drive, lba, deleted);
  return valid;
}

/// It is needed where a command failed. The controller may have been reset for that: then its drives refuse the next
/// commands.
bool restore(LogicalDrive& drive, std::uint64_t lba, const Signature& signature) {
  constexpr int most_attempts = 10;
  for (int attempt = 0; attempt < most_attempts; ++attempt) {
    if (attempt != 0) Common::Synchronization::Sleep(2000);
    Block block = read(drive, lba);
    if (block.empty()) continue;
    if (!signature.is(signature.deleted, block)) return signature.is(signature.valid, block);
    signature.put(signature.valid, block);
    if (write(drive, lba, block)) return true;
  }
  return false;
}

constexpr std::uint64_t first_header = 1;

/// As the first header says; 0 when there is none.
std::uint64_t second_header(const Block& first) {
  constexpr std::size_t place = 32;
  return table_header.is(table_header.valid, first) ? record_at<le64>(first, place).value() : 0;
}

/// Writes the first block back when `change` returns true.
template <class Buffer, class Change>
bool change_first_block(BMICDevice& controller, std::uint16_t drive, std::uint32_t blockCount, Change change) {
  SenseLogicalDriveCommand<ReadLogicalDriveTrait<Buffer>> question(drive);
  question.SetNumMaxRetries(0);
  question.Request().blockCount = blockCount;
  if (!question(controller) || question.wCommandStatus() != 0) return false;  // a part of a block isn't written back
  Block block(question.result().bytes().begin(), question.result().bytes().end());
  if (!change(block)) return true;
  SetLogicalDriveCommand<WriteLogicalDriveTrait<Buffer>> command(block, drive);
  command.Request().blockCount = blockCount;
  return command(controller);
}

template <class Change>
bool change_first_block(BMICDevice& controller, std::uint16_t drive, std::uint16_t blockSize, std::uint32_t blockCount,
                        Change change) {
  switch (blockSize) {
    case 512: return change_first_block<payload::READ_WRITE_BUFFER_512>(controller, drive, blockCount, change);
    case 4096: return change_first_block<payload::READ_WRITE_BUFFER_4K>(controller, drive, blockCount, change);
    default: return false;
  }
}

}  // namespace

bool HasMBR(LogicalDrive& drive) { return boot_record.is(boot_record.valid, read(drive, 0)); }
bool DeleteMBR(LogicalDrive& drive) { return !mark(drive, 0, boot_record).empty(); }
bool RestoreMBR(LogicalDrive& drive) { return restore(drive, 0, boot_record); }

std::vector<std::uint64_t> DeleteGPT(LogicalDrive& drive) {
  const Block first = mark(drive, first_header, table_header);
  if (first.empty()) return {};
  const std::uint64_t second = second_header(first);
  if (second == 0 || mark(drive, second, table_header).empty()) return {first_header};
  return {first_header, second};
}

bool RestoreGPT(LogicalDrive& drive, const std::vector<std::uint64_t>& headers) {
  bool are_back = true;
  for (const std::uint64_t lba : headers) are_back &= restore(drive, lba, table_header);
  return are_back;
}

bool ZeroGPT(LogicalDrive& drive) {
  Block block = read(drive, first_header);
  const std::uint64_t second = second_header(block);
  const auto zero = [&](std::uint64_t lba) {
    std::ranges::fill(block, 0);
    return !block.empty() && write(drive, lba, block);
  };
  if (!zero(first_header)) return false;
  if (second == 0) return true;
  block = read(drive, second);
  return !block.empty() && (!table_header.is(table_header.valid, block) || zero(second));
}

bool ZeroMBR(BMICDevice& controller, std::uint16_t drive, const payload::LOGICAL_DRIVE_CONFIG& configuration) {
  return change_first_block(controller, drive, configuration.wBlockSize, 1, [](Block& block) {
    std::ranges::fill(block, 0);
    return true;
  });
}

bool SetMBRSignatureIfZero(BMICDevice& controller, std::uint16_t drive, bool byteCountTransfer,
                           const payload::LOGICAL_DRIVE_CONFIG& configuration) {
  return change_first_block(controller, drive, configuration.wBlockSize, byteCountTransfer ? 0 : 1, [&](Block& block) {
    constexpr std::size_t place = 440;
    if (record_at<le32>(block, place) != 0) return false;
    std::ranges::copy(bytes_of(be32(configuration.dwSignature)), &block[place]);
    return true;
  });
}

}  // namespace Schema
