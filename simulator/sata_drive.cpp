// A SATA drive behind a SAS controller, which translates SCSI commands for it and passes ATA commands through.
#include "simulator/devices.hpp"
#include "simulator/scsi_device.hpp"

namespace simulator {
namespace {

// In blocks of 512 bytes the capacity is 781,422,768 of them, which is what identify() reports
// unless the declaration sets another size.
constexpr ScsiIdentity healthy{.peripheral_type = 0x00,
                               .device_type = 1,
                               .vendor = "ATA",
                               .model = "SATA400",
                               .firmware = "SB01",
                               .firmware_width = 8,
                               .rpm = 7200,
                               .capacity = 400'088'457'216};

constexpr std::size_t block_size = 512;

/// The pass-through block, each register as a pair of its earlier and its later byte.
struct AtaPassThrough {
  // All members are bytes, so there is no padding and the struct covers the sixteen bytes of the
  // block one for one.
  std::uint8_t operation;
  std::uint8_t protocol;
  std::uint8_t flags;
  std::uint8_t features[2];
  std::uint8_t count[2];
  std::uint8_t lba_low[2];
  std::uint8_t lba_mid[2];
  std::uint8_t lba_high[2];
  std::uint8_t device;
  std::uint8_t command;
  std::uint8_t control;
};

/// ATA texts have the two bytes of each word exchanged.
void put_words(Bytes& data, std::size_t offset, std::size_t width, std::string_view text) {
  // The exclusive or swaps the places within each pair, so "SB01" is stored as "BS10". A short
  // text is filled up with blanks and a long one cut. The width has to be even, or the last
  // character would land one byte behind the field.
  for (std::size_t i = 0; i < width; ++i)
    data[offset + (i ^ 1)] = static_cast<std::uint8_t>(i < text.size() ? text[i] : ' ');
}

class SataDrive : public ScsiDevice {
 public:
  explicit SataDrive(Declaration& declaration) : ScsiDevice(declaration, healthy) {
    vital_pages_[0x89] = {};  // as adapters say that they translate for an ATA drive
    // The keys have the log in the upper and the page in the lower byte: 0401h is page 01h of log
    // 04h, with the hours at byte 16.
    constexpr std::uint8_t percent_used = 1, hours = 100;
    (logs[0x0401] = Bytes(block_size))[16] = hours;
    (logs[0x0407] = Bytes(block_size))[8] = percent_used;
    constexpr std::uint8_t every_download_mode = 0b111, valid = 0x80, works_meanwhile = 0x80;
    // Adding further logs to the map doesn't move this one, so the reference stays good.
    Bytes& capabilities = logs[0x3003] = Bytes(block_size);
    capabilities[20] = every_download_mode;
    capabilities[23] = valid;
    Bytes& of_maker = logs[0xD000] = {0, 0xD0, 0, 56};
    // Keeps the four bytes of the header and fills the rest of the block with zeros.
    of_maker.resize(block_size);
    of_maker[53] = works_meanwhile;  // when it takes firmware
  }

  void describe(payload::PHYSICAL_DRIVE_STATUS& status) const override {
    ScsiDevice::describe(status);
    status.bEvenMoreDeviceFlags = 0b11000000;  // it queues commands
  }

  Answer execute(const Command& command) override {
    if (command.block[0] == 0xA1) return short_pass_through(command);
    return command.block[0] == 0x85 ? pass_through(command) : ScsiDevice::execute(command);
  }

 private:
  /// The block that has only the later byte of each register.
  Answer short_pass_through(Command command) {
    // This refers to the member that is replaced below, so the long block has to be complete
    // before the assignment. The command is a copy, and the array lives until pass_through() has
    // returned.
    const auto& given = command.block;
    // Byte 4 of the short block, the count, becomes byte 6 here, the later byte of its pair, and
    // the ATA command moves from byte 9 to byte 14. The earlier bytes are zeros.
    const std::uint8_t block[] = {0x85,     given[1], given[2], 0, given[3], 0,        given[4], 0,
                                  given[5], 0,        given[6], 0, given[7], given[8], given[9], 0};
    command.block = block;
    return pass_through(command);
  }

  Answer pass_through(const Command& command) {
    const auto block = record_at<AtaPassThrough>(command.block);

    Answer answer;
    // Each ATA command says through this whether it succeeded. Count and lba stay zero unless the
    // sanitize status fills them.
    bool done = true;
    std::uint16_t count = 0, lba = 0;
    switch (block.command) {
      case 0x2F: done = read_log(block, answer.data); break;
      // Without a feature the command asks how the last sanitize goes; with one it starts a new
      // one.
      case 0xB4: done = block.features[1] ? sanitize(block) : tell_sanitize_status(count, lba); break;
      case 0xEC: answer.data = identify(); break;
      case 0x92: done = download(block, command.sent); break;
      default: done = false;
    }
    const bool registers_wanted = block.flags & 0x20;
    // A success is reported as a check condition too when the caller asks for the registers, as
    // sense data is the only way to return them. The sense key then tells the two apart: 01h for
    // success, 0Bh for an aborted command.
    if (!done || registers_wanted) {
      constexpr std::uint8_t ready = 0x50, ready_with_error = 0x51, aborted = 0x04;
      const std::uint8_t key = done ? 0x01 : 0x0B;
      answer.status = check_condition;
      answer.command_status = 1;
      answer.sense = {0x72, key, 0x00, 0x1D, 0, 0, 0, 14, 0x09, 0x0C, 0, done ? std::uint8_t{0} : aborted};
      // Eight bytes of header and the fourteen that its last byte announces for the descriptor.
      // The resize fills the registers not set below with zeros.
      answer.sense.resize(22);
      // Of the count only the upper byte goes back: 4000h, for a sanitize that runs, puts 40h
      // here.
      answer.sense[12] = static_cast<std::uint8_t>(count >> 8);
      // The two bytes of the address aren't neighbours, as the earlier byte of the next register
      // lies between them: 1234h puts 34h at 15 and 12h at 17.
      answer.sense[15] = static_cast<std::uint8_t>(lba);
      answer.sense[17] = static_cast<std::uint8_t>(lba >> 8);
      answer.sense[21] = done ? ready : ready_with_error;
    }
    return answer;
  }

  Bytes identify() const {
    Bytes data(block_size);
    // The offsets are twice the numbers of ATA words: byte 20 is word 10, byte 200 word 100 and
    // byte 434 word 217.
    put_words(data, 20, 20, serial_);
    put_words(data, 46, 8, firmware_.running());
    put_words(data, 54, 40, model_);
    std::ranges::copy(bytes_of(le64(capacity_ / block_size_)), &data[200]);
    if (block_size_ == 4096) data[213] = 0x10;
    std::ranges::copy(bytes_of(le16(static_cast<std::uint16_t>(rpm_))), &data[434]);
    return data;
  }

  /// The first log says how many pages each of the others has.
  bool read_log(const AtaPassThrough& block, Bytes& data) const {
    const std::uint8_t log = block.lba_low[1], page = block.lba_mid[1];
    if (log == 0) {
      data.resize(block_size);
      data[0] = 1;  // the version of the list
      // Counts up once for each page: log 04h has the pages 01h and 07h after construction, so
      // byte 8 becomes 2.
      for (const auto& [number, content] : logs) ++data[2 * (number >> 8)];
      return true;
    }
    // Log 04h and page 07h look for 0407h. When there is no such page, data stays empty and the
    // command is aborted.
    const auto found = logs.find(static_cast<std::uint16_t>(log << 8 | page));
    if (found != logs.end()) data = found->second;
    return found != logs.end();
  }

  bool sanitize(const AtaPassThrough& block) {
    constexpr struct {
      std::uint8_t feature, passes;
      std::uint64_t key;
      std::uint16_t method;
    } methods[] = {{0x11, 0, 0x43727970, 0}, {0x12, 0, 0x426B4572, 1 << 3}, {0x14, 1, 0x4F5700000000, 2 << 3}};
    // Puts the address together from its highest byte down: the earlier bytes of the three
    // registers, then the later ones. For the key 426B4572h, 42h is in the earlier byte of lba_low
    // and 6B4572h in the later bytes.
    const std::uint64_t lba = record_at<be64>(Bytes{0, 0, block.lba_high[0], block.lba_mid[0], block.lba_low[0],
                                                    block.lba_high[1], block.lba_mid[1], block.lba_low[1]});
    const auto method = std::ranges::find(methods, block.features[1], [](const auto& each) { return each.feature; });
    // Nothing is erased unless the feature is known, the address holds its key, and the lower four
    // bits of the count name its number of passes.
    if (method == std::end(methods) || method->key != lba || method->passes != (block.count[1] & 0x0F)) return false;
    // The shift comes before the or: feature 12h with bit 4 of the count set gives 8 | 5 << 5,
    // which is A8h, and without it 88h.
    return erase(static_cast<std::uint16_t>(method->method | (block.count[1] & 0x10 ? 5 : 4) << 5));
  }

  bool tell_sanitize_status(std::uint16_t& count, std::uint16_t& lba) const {
    constexpr std::uint16_t runs = 0x4000, last_one_failed = 1;
    const auto progress = state_->sense().key_specific;
    if (state_->erase() == DriveState::running) count = runs;
    // After a failure the address carries the reason in place of the progress, and the command
    // itself then fails as well.
    lba = state_->erase() == DriveState::failed ? last_one_failed
                                                : static_cast<std::uint16_t>(progress[1] << 8 | progress[2]);
    return state_->erase() != DriveState::failed;
  }

  /// DOWNLOAD MICROCODE: the count and the offset are numbers of blocks.
  bool download(const AtaPassThrough& block, std::span<const std::uint8_t> piece) {
    // The count has its lower byte in its own register and the upper one in lba_low: 40h and 01h
    // make 320 blocks, or 163840 bytes.
    const std::size_t count = block.count[1] + 256u * block.lba_low[1];
    const std::size_t offset = block.lba_mid[1] + 256u * block.lba_high[1];
    // A piece of another length than declared is turned away before the firmware sees any of it.
    // An activation sends no data, so its count has to be 0.
    if (count * block_size != piece.size()) return false;
    using enum Firmware::Install;
    switch (block.features[1]) {
      case 0x03:  // in pieces, run when the last has come
        return firmware_.receive(offset * block_size, piece, now);
      case 0x07:  // the whole image at once, run now
        // The image has to be received before it can be installed; if it is refused, nothing is
        // installed.
        return firmware_.receive(0, piece) && firmware_.install(now);
      case 0x0E:  // in pieces, run when told to, or after a reboot
        return firmware_.receive(offset * block_size, piece, when_told);
      case 0x0F: return firmware_.activate();
      default: return false;
    }
  }
};

}  // namespace

std::unique_ptr<Device> make_sata_drive(Declaration& declaration) { return std::make_unique<SataDrive>(declaration); }

}  // namespace simulator
