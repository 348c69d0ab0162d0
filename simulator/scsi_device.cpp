/*
 * Gives devices that speak SCSI their common behaviour. A command enters through answer(), which
 * first lets an absence or a pending unit attention reply in its place, then calls execute(),
 * which a kind of device can override, and last follow_up(), which turns what happened to the
 * firmware into time and a restart. Whether state_ holds a value decides whether the device is a
 * disk, and the commands for capacity and blocks are refused without it. The pages, logs and
 * blocks live in maps that these commands read.
 */
#include "simulator/scsi_device.hpp"

#include <algorithm>
#include <stdexcept>

#include "base/text.hpp"

namespace simulator {
namespace {

// These are 96 bytes, the first five of which don't count in additional_length, hence the 91 that
// inquiry() puts there.
struct InquiryData {
  std::uint8_t type;
  std::uint8_t removable;
  std::uint8_t version;
  std::uint8_t format;
  std::uint8_t additional_length;
  std::uint8_t flags[3];
  char vendor[8];
  char product[16];
  char revision[4];
  std::uint8_t rest[60];
};

// Ten bytes in all; offset and length have three each, highest first.
struct WriteBuffer {
  std::uint8_t operation;
  std::uint8_t mode;
  std::uint8_t buffer;
  be24 offset;
  be24 length;
  std::uint8_t control;
};

/// How a disk calls itself, and then how it calls the port that it hangs on.
Bytes names_of(const SasAddress& port) {
  constexpr std::uint8_t binary = 1, naa = 3, sas_port = 0x90;
  Bytes names;
  // The disk's own name comes first, with the kind 03h, then the port's, with 93h.
  for (const std::uint8_t kind : {naa, std::uint8_t{sas_port | naa}}) {
    names.insert(names.end(), {binary, kind, 0, sizeof port});
    names.insert(names.end(), port.begin(), port.end());
    // Flips the top bit of the last byte, so that the disk's name differs from its port's: one
    // that ends in 01h becomes one that ends in 81h.
    if (kind == naa) names.back() ^= 0x80;
  }
  return names;
}

}  // namespace

// Members are initialised in the order in which the class declares them, so serial_ has to stay
// before vital_pages_ there. What has no speed in its identity is no disk: it leaves early,
// without a state and with a block size of 0.
ScsiDevice::ScsiDevice(Declaration& declaration, const ScsiIdentity& identity)
    : Device(declaration),
      identity_(identity),
      vendor_(identity.vendor),
      model_(declaration.get("model", identity.model)),
      serial_(declaration.serial()),
      firmware_(declaration, identity.firmware, identity.firmware_width),
      vital_pages_(with_serial(serial_)),
      absence_(declaration),
      attentions_(declaration.number("attentions", 0)) {
  if (identity.rpm == 0) return;
  state_.emplace(declaration);
  // A solid-state drive has the speed 1, which page B1h and describe_disk() rely on.
  rpm_ = declaration.choose<std::uint32_t>("medium", {{"disk", identity.rpm}, {"solid-state", 1}});
  block_size_ = declaration.choose<std::uint16_t>("blocks", {{"512", 512}, {"4096", 4096}});
  vital_pages_[0x83] = names_of(sas_address());
  vital_pages_[0xB1] = bytes_of(be16(static_cast<std::uint16_t>(rpm_)));
  const std::string gigabytes = declaration.get("size", "");
  const auto size = number_in<std::uint32_t>(gigabytes);
  // An empty setting leaves the identity's capacity, while text that isn't a number stops the
  // construction.
  if (!size && !gigabytes.empty())
    throw std::invalid_argument("size is a number of gigabytes, not '" + gigabytes + "'");
  // The factor has 64 bits, so 4000 gigabytes become 4,000,000,000,000 bytes without an overflow.
  capacity_ = size ? *size * 1'000'000'000ull : identity.capacity;
  encryption_ = declaration.choose<std::uint32_t>("self-encrypting", {{"no", 0}, {"yes", 1}, {"locked", 1 | 1 << 5}});
}

void ScsiDevice::replace(const std::string& model, const std::string& serial) {
  model_ = model;
  serial_ = serial;
  // The page holds a copy of the serial number, so it has to change along with it.
  vital_pages_.at(0x80) = with_serial(serial).at(0x80);
}

Answer ScsiDevice::answer(const Command& command) {
  const auto absent = absence_.answer(clock->now());
  // A check condition from the absence means that the device is there but still starting. Other
  // answers from it go back at once, whatever the command.
  const bool is_starting = absent && absent->status == check_condition;
  if (absent && !is_starting) return *absent;
  constexpr std::uint8_t always_answered[] = {0x03, 0x12, 0xA0};  // REQUEST SENSE, INQUIRY, REPORT LUNS
  // The commands in the list get through while the device starts, and they don't use up an
  // attention.
  if (std::ranges::count(always_answered, command.block[0]) == 0) {
    if (news_ != 0) {
      constexpr SenseData was_reset{0x06, 0x29, 0x00, {}}, new_firmware{0x06, 0x3F, 0x01, {}};
      // An attention takes the place of the answer, and the command isn't carried out. With two of
      // them after new firmware, the first refusal has 3Fh/01h, the second 29h/00h, and the third
      // command goes on.
      --news_;
      return Answer::refusal(std::exchange(has_new_firmware_, false) ? new_firmware : was_reset);
    }
    if (is_starting) return *absent;
  }
  Answer answer = execute(command);
  // Has to come after the command, which may have given the firmware something to do; the time for
  // that is added to the command's own.
  answer.took += follow_up();
  return answer;
}

Clock::Time ScsiDevice::follow_up() {
  const Firmware::Event event = firmware_.last_event();
  if (event == Firmware::Event::none) return {};
  if (event == Firmware::Event::restart) {
    // The time that this function returns hasn't passed on the clock yet, so it is added to the
    // moment that the absence gets.
    absence_.begin(clock->now() + command_time + firmware_.image_time);
    news_ = attentions_;
    has_new_firmware_ = true;
  }
  return firmware_.image_time;
}

Answer ScsiDevice::execute(const Command& command) {
  switch (command.block[0]) {
    case 0x00: return {};  // TEST UNIT READY
    case 0x03: {
      const auto sense = (state_ ? state_->sense() : SenseData{}).fixed();
      // What has no state, as it is no disk, answers with empty sense data rather than a refusal.
      return {{sense.begin(), sense.end()}};
    }
    case 0x12: return inquiry(command, identity_.peripheral_type, vendor_, model_, firmware_.running(), vital_pages_);
    case 0x1B: return state_ ? Answer{} : Answer::refusal(invalid_opcode);  // START STOP UNIT
    case 0x25:
    case 0x9E: return state_ ? read_capacity(command.block[0] == 0x9E) : Answer::refusal(invalid_opcode);
    case 0x3B: return write_buffer(command);
    // The upper two bits of the byte aren't part of the log's number: 4Dh asks for log 0Dh.
    case 0x4D: return log_sense(command.block[2] & 0x3F);
    case 0x88:
    case 0x8A: return state_ ? transfer_blocks(command, block_size_, blocks_) : Answer::refusal(invalid_opcode);
    default: return Answer::refusal(invalid_opcode);
  }
}

Answer inquiry(const Command& command, std::uint8_t peripheral_type, std::string_view vendor, std::string_view model,
               const std::string& firmware, const VitalPages& pages) {
  const bool vital_product_page = command.block[1] & 1;
  if (vital_product_page) {
    const std::uint8_t number = command.block[2];
    Bytes page = {peripheral_type, number, 0, 0};
    // Page 00h lists itself first and then the others in ascending order, as the map keeps them.
    if (number == 0) {
      page.push_back(0);
      for (const auto& [listed, content] : pages) page.push_back(listed);
    } else if (const auto known = pages.find(number); known != pages.end()) {
      page.insert(page.end(), known->second.begin(), known->second.end());
    } else {
      return Answer::refusal(invalid_field);
    }
    // The length leaves out the header: a serial number of 8 characters makes a page of 12 bytes,
    // and this says 8. It has one byte, so the content has to stay below 256.
    page[3] = static_cast<std::uint8_t>(page.size() - 4);
    return {std::move(page)};
  }
  InquiryData data{.type = peripheral_type, .version = 6, .format = 2, .additional_length = 91};
  put(data.vendor, vendor);
  put(data.product, model);
  // Of a longer version, SCSI shows the end.
  put(data.revision, firmware.size() > 4 ? firmware.substr(firmware.size() - 4) : firmware);
  return {bytes_of(data)};
}

Answer ScsiDevice::write_buffer(const Command& command) {
  const auto block = record_at<WriteBuffer>(command.block);
  // The length in the block has to be that of the data, also for an activation, which thus names
  // 0.
  if (block.length != command.sent.size()) return Answer::refusal(invalid_field);

  using enum Firmware::Install;
  bool done = false;
  switch (block.mode & 0x1F) {
    case 0x05:  // the whole image at once
      // The image is installed only if it was received whole; when_taken_ decides when it runs.
      done = firmware_.receive(0, command.sent) && firmware_.install(when_taken_);
      break;
    case 0x07:  // in pieces
      // The offset is in bytes here, where ATA counts blocks.
      done = firmware_.receive(block.offset, command.sent, when_taken_);
      break;
    case 0x0D:
    case 0x0E:  // in pieces, run when told to, or after a reboot
      done = firmware_.receive(block.offset, command.sent, when_told);
      break;
    case 0x0F: return firmware_.activate() ? Answer{} : Answer::refusal(wrong_sequence);
    default: return Answer::refusal(invalid_field);
  }
  return done ? Answer{} : Answer::refusal(invalid_data);
}

Answer ScsiDevice::read_capacity(bool large) const {
  constexpr std::uint64_t too_many = 0xFFFFFFFF;
  // This is the address of the last block, not their number: 400,088,457,216 bytes in blocks of
  // 512 give 781,422,767. It needs a disk, as the block size of other devices is 0.
  const std::uint64_t last = capacity_ / block_size_ - 1;
  // An address that doesn't fit into 32 bits becomes FFFFFFFFh, which tells the caller to ask for
  // the large form.
  const be32 small_last = static_cast<std::uint32_t>(std::min(last, too_many));
  Bytes data = large ? bytes_of(be64(last)) : bytes_of(small_last);
  for (const std::uint8_t byte : bytes_of(be32(block_size_))) data.push_back(byte);
  if (large) data.resize(32);
  return {std::move(data)};
}

Answer ScsiDevice::log_sense(std::uint8_t log) const {
  if (log == 0x00) {
    // The length counts one more than the logs, for the 00h that stands first in the list.
    Bytes list = {0, 0, 0, static_cast<std::uint8_t>(logs.size() + 1), 0};
    for (const auto& [number, page] : logs) list.push_back(static_cast<std::uint8_t>(number >> 8));
    return {std::move(list)};
  }
  // Finds page 00h of the log: 0Dh looks for 0D00h.
  const auto page = logs.find(static_cast<std::uint16_t>(log << 8));
  return page == logs.end() ? Answer::refusal(invalid_field) : Answer{page->second};
}

Answer transfer_blocks(const Command& command, std::uint16_t block_size, Blocks& blocks) {
  const auto transfer = record_at<BlockTransfer>(command.block);
  const bool write = transfer.operation == 0x8A;
  // Eight blocks of 512 bytes need exactly 4096 bytes of data; other sizes are refused before a
  // block is touched.
  if (transfer.count * block_size != (write ? command.sent.size() : command.wanted))
    return Answer::refusal(invalid_field);
  Answer answer;
  for (std::size_t i = 0; i < transfer.count; ++i) {
    // A block that isn't in the map yet is added, even by a read, and the resize fills it with
    // zeros.
    Bytes& block = blocks[transfer.first + i];
    block.resize(block_size);
    if (write)
      std::copy_n(command.sent.begin() + static_cast<std::ptrdiff_t>(i * block_size), block_size, block.begin());
    else
      answer.data.insert(answer.data.end(), block.begin(), block.end());
  }
  return answer;
}

void ScsiDevice::describe(payload::PHYSICAL_DRIVE_STATUS& status) const {
  status.bDeviceType = identity_.device_type;
  status.wPHYCount = identity_.phys;
  std::ranges::copy(sas_address(), status.bDeviceUniqueID);
  std::string vendor = vendor_;
  // The vendor always takes eight characters, so the model starts at the ninth: "ATA", five
  // blanks, "SATA400".
  vendor.resize(8, ' ');
  put(status.sDriveModel, vendor + model_);
  serial_.copy(status.sDriveSerialNumber, sizeof status.sDriveSerialNumber);
  put(status.sDriveFirmwareRevision, firmware_.running());
  if (state_) describe_disk(status);
}

void ScsiDevice::describe_disk(payload::PHYSICAL_DRIVE_STATUS& status) const {
  constexpr std::uint32_t no_room = 0xFFFFFFFF;
  constexpr std::uint32_t every_download_mode = 0b111100;
  const std::uint64_t blocks = capacity_ / block_size_;
  status.bDeviceFlags = 1;  // it is there and answers
  status.dwRPM = rpm_;
  status.wExtraDeviceFlags = rpm_ == 1 ? 1 << 5 : 0;
  status.wLogicalBlockSize = block_size_;
  // A larger count is cut to FFFFFFFFh here, and the next field has it in full.
  status.dwTotalBlocks = static_cast<std::uint32_t>(std::min<std::uint64_t>(blocks, no_room));
  status.qwBIGTotalBlockCount = blocks;
  status.dwReservedBlocks = 65536;  // where the controller keeps what it knows of its arrays
  status.bCurrentTemperature = 31;
  status.bMaximumTemperature = 36;  // so far
  status.bTemperatureThreshold = 60;
  status.dwMiscDriveFlags = every_download_mode;
  status.dwDriveFeatureFlags = encryption_;
  state_->describe(status);
  // Has to stay behind the line that sets the flag to 1, or a disk that isn't seen would be
  // reported as present.
  if (absence_.is_unseen(clock->now())) status.bDeviceFlags = 0;
}

}  // namespace simulator
