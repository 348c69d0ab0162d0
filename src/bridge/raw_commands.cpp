// The requests that hand a device a command of the engine's own.
#include <algorithm>
#include <array>
#include <cstdio>
#include <utility>

#include "base/byte_table.hpp"
#include "base/text.hpp"
#include "bridge/storage_api_vantle.hpp"
#include "engine/hal/command/ata_commands.hpp"
#include "engine/hal/command/command_requests.hpp"
#include "engine/hal/command/scsi_commands.hpp"
#include "engine/hal/device_kind.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/thread.hpp"

namespace hal {

namespace {

using Interface::SysMod::Command::ATARequest;
using Interface::SysMod::Command::SCSIRequest;

constexpr std::size_t ata_block = 512;
constexpr int most_news = Core::SysMod::Patience::mostNews;
constexpr int activation = 0x0F;  ///< the mode that activates an image that was sent before

/// "Inquiry page 0x" and 0xB1: "Inquiry page 0xB1".
std::string with_hex(std::string_view text, int number) {
  return std::string(text) + Extensions::Number::toHex(number, true);
}

constexpr std::uint8_t ata_error = 0x01, ata_aborted = 0x04, ata_data_request = 0x08;

/// A sense key. An ATA drive aborts what it doesn't know, and also what it can't do at the moment: it is asked twice.
constexpr std::uint8_t aborted_command = 0x0B;

/// Whether sense data in descriptor format has the registers of an ATA drive: its error at 11 and its status at 21.
bool has_registers(std::span<const std::uint8_t> sense) {
  constexpr std::uint8_t ata_return = 0x09;
  return sense[7] >= 14 && sense[8] == ata_return && sense[9] >= 12;
}

/// Whether the device doesn't know the command, or has nothing of the kind.
bool tells_unknown(std::span<const std::uint8_t> sense) {
  const SenseData told = SenseData::parse(sense);
  return Core::SysMod::ending_of(0, 0, 0, told) == Core::SysMod::Ending::answered ||
         (has_registers(sense) && sense[11] & ata_aborted);
}

/// What a device says by the way in which it didn't carry out a command.
DeviceCommands::Readiness answer_of(std::uint8_t status, const SenseData& sense) {
  return {.answers = status != 0 || sense.key != 0, .status = status, .sense = sense};
}

/// Whether the command brings a piece of an image. Its answer may not come because the device is at work with that.
bool brings_firmware(const CDB& block) {
  constexpr std::uint8_t write_buffer = 0x3B, download_microcode = 0x92;
  return block.opCode() == write_buffer ||
         (block.opCode() == ata_pass_through_16 && block.get()[14] == download_microcode);
}

/// A command of the engine as the storage library takes it. One that fails is sent a second time, unless the device
/// doesn't know it, or may be at work.
class EngineCommand : public ScsiCommand {
 public:
  EngineCommand(const CDB& block, std::span<std::uint8_t> data) : block_(block), data_(data) {}

  bool is_answered() const { return is_unknown_ || isAnswered(); }

 protected:
  bool sendCommand(SCSIDevice& device) override {
    if (send_once(device)) return true;
    const bool is_final = is_unknown_ && SenseData::parse(Request().sense).key != aborted_command;
    return !is_final && !brings_firmware(block_) && send_once(device);
  }

 private:
  bool send_once(SCSIDevice& device) {
    const std::span<std::uint8_t> sense = Request().sense;
    std::ranges::fill(sense, 0);  // not every driver fills it again
    Request() = SCSIRequestSupport::build(block_, data_, sense);
    const bool is_done = device.sendSCSICommand(*this) && Request().good();
    is_unknown_ = !is_done && tells_unknown(Request().sense);
    return is_done;
  }

  const CDB& block_;
  const std::span<std::uint8_t> data_;
  bool is_unknown_ = false;  ///< to the device: an ATA drive says so only by its registers
};

bool is_whole(const SCSIRequest& request) {
  return request.rest == 0 && request.commandStatus != SCSIRequest::fewer_bytes;
}

/// Whether the sense data that came with a good status is an ATA drive's way to say that all went well.
bool tells_of_success(std::span<const std::uint8_t> sense) {
  constexpr std::uint8_t descriptor_format = 0x72, aborted = 0x04;
  return sense[0] == descriptor_format && has_registers(sense) && !(sense[11] & aborted) && !(sense[21] & ata_error);
}

struct AtaVerdict {
  bool good, asks_for_data;
};

/// By the registers that came back, which can speak for a command that was taken for a failure. One whose status is 0
/// came from no drive, and speaks for nothing.
AtaVerdict verdict_of(std::span<const std::uint8_t> sense, bool performed) {
  const auto is_good = [&](std::uint8_t status) { return !(status & ata_error) && (performed || status != 0); };
  switch (sense[0]) {
    case 0x70:
    case 0x71: return {is_good(sense[4]), false};
    case 0x72:
    case 0x73: return {has_registers(sense) && sense[11] == 0 && is_good(sense[21]), false};
    default: {  // the registers themselves
      const bool asks_for_data = sense[6] & ata_data_request;
      return {sense[0] == 0 && !asks_for_data && is_good(sense[6]), asks_for_data};
    }
  }
}

/// The sense data up to its last byte that isn't 0, for the log.
std::string sense_words(std::span<const std::uint8_t> sense) {
  std::string lines, filled;
  for (int offset = 0; offset + 4 <= static_cast<int>(sense.size()); offset += 4) {
    const unsigned word = record_at<le32>(sense, static_cast<std::size_t>(offset));
    char line[64];
    std::snprintf(line, sizeof line, "    senseData %02d:%02d ..... 0x%08X\n", offset + 3, offset, word);
    lines += line;
    if (word != 0) filled = lines;
  }
  return filled;
}

}  // namespace

void StorageApiVantle::log_table(ConstBytes data) const {
  if (log_) log("\n%s\n", byte_table(data.first(std::min<std::size_t>(data.size(), 64))).c_str());
}

void StorageApiVantle::log_bytes(const char* label, ConstBytes data) const {
  std::string bytes;
  for (const std::uint8_t byte : data) bytes += with_hex(byte < 0x10 ? "0" : "", byte) + " ";
  log("%u: %s[00:%02zu] %s\n", CommonThread::getCurrentThreadID(), label, data.size() - 1, bytes.c_str());
}

StorageApiVantle::Road StorageApiVantle::road_to(const Device& device, Road otherwise) const {
  const Device controller = findControllerParent(device);
  const std::string kind = controller ? attribute(*controller, names::ATTR_NAME_ADAPTER_TYPE) : "";
  if (kind == names::ATTR_VALUE_ADAPTER_TYPE_GENERIC_HBA && device->hasOperation(names::OPERATION_SEND_ATA_COMMAND))
    return Road::ata;
  return is_adapter(device_type(kind)) ? Road::request : otherwise;
}

bool StorageApiVantle::send(Core::Device& device, Road road, const CDB& block, std::span<std::uint8_t> data,
                            const std::string& description, bool* asksForData) const {
  told_ = {};
  is_answered_ = is_whole_ = true;  // as far as one can tell
  if (road == Road::ata) return send_ata(device, block, data, description, asksForData);
  const unsigned thread = CommonThread::getCurrentThreadID();
  log("\n%u: Sending %s %s to device %s\n", thread, description.c_str(), road == Road::request ? "request" : "command",
      id_of(device).c_str());
  log_bytes("CDB", block.get());

  if (road != Road::request) {
    EngineCommand command(block, data);
    const auto result = perform(
        device, device, road == Road::read ? names::OPERATION_READ_SCSI_COMMAND : names::OPERATION_WRITE_SCSI_COMMAND,
        {{names::ATTR_NAME_SCSI_COMMAND, static_cast<ScsiCommand*>(&command)}});
    is_answered_ = command.is_answered();
    told_ = answer_of(command.bScsiStatus(), {command.bSenseKey(), command.bASC(), command.bASCQ(), {}});
    is_whole_ = is_whole(command.Request());
    return result && judge(*result, command, description);
  }
  std::array<std::uint8_t, 32> sense{};
  SCSIRequest request = SCSIRequestSupport::build(block, data, sense);
  const auto result =
      perform(device, device, names::OPERATION_WRITE_SCSI_COMMAND, {{names::ATTR_NAME_SCSI_REQUEST, &request}});
  is_answered_ = tells_unknown(sense);
  const std::string status = result ? result->getValueFor(names::ATTR_NAME_SCSI_STATUS) : "";
  told_ = answer_of(leading_number<std::uint8_t>(status), SenseData::parse(sense));
  is_whole_ = is_whole(request);
  if (!result) return false;
  const bool performed = static_cast<bool>(*result),
             succeeded = performed && (sense[0] == 0 || tells_of_success(sense));
  log("%u: %s request %s %c\n", thread, description.c_str(), succeeded ? "succeeded" : "failed",
      performed == succeeded ? ' ' : '*');
  if (!performed) log_failure(*result);
  if (!succeeded) log("%s", sense_words(sense).c_str());
  return succeeded;
}

bool StorageApiVantle::send_ata(Core::Device& drive, const CDB& block, std::span<std::uint8_t> data,
                                const std::string& description, bool* asksForData) const {
  if (block.opCode() != ata_pass_through_16) return false;
  const unsigned thread = CommonThread::getCurrentThreadID();
  log("\n%u: Sending direct %s request to device %s\n", thread, description.c_str(), id_of(drive).c_str());
  std::array<std::uint8_t, 32> sense{};
  ATARequest request = AtaRequest::build(SCSIRequestSupport::build(block, data, sense));
  if (request.previous != ATARequest::TaskFile{}) log_bytes("PreviousTaskFile", request.previous);
  log_bytes("CurrentTaskFile", request.current);
  const auto result =
      perform(drive, drive, names::OPERATION_SEND_ATA_COMMAND, {{names::ATTR_NAME_ATA_REQUEST, &request}});
  if (!result) return false;
  const bool performed = static_cast<bool>(*result);
  const auto [good, asks_for_data] = verdict_of(sense, performed);
  const bool has_registers_only = sense[0] == 0;
  constexpr SenseData aborted{aborted_command, 0, 0, {}};
  told_ = answer_of(request.scsiStatus, has_registers_only && sense[6] & ata_error ? aborted : SenseData::parse(sense));
  const bool succeeded = good && request.lowLevelStatus == 0 && request.commandStatus == 0;
  if (asksForData) *asksForData = asks_for_data;
  log("%u: %s command %s %c\n", thread, description.c_str(), succeeded ? "succeeded" : "failed",
      performed == succeeded ? ' ' : '*');
  if (succeeded) return true;
  if (request.lowLevelStatus) log("    i32LowLevelStatus ... 0x%08X\n", static_cast<unsigned>(request.lowLevelStatus));
  if (request.commandStatus) log("    wCommandStatus ......     0x%04X\n", request.commandStatus);
  if (request.scsiStatus) log("    bScsiStatus .........       0x%02X\n", request.scsiStatus);
  log("%s", sense_words(sense).c_str());
  return false;
}

std::optional<DeviceCommands::Bytes> StorageApiVantle::receive(const std::string& id, const CDB& block,
                                                               std::size_t size, const std::string& description) {
  const Lock lock(*this);
  const Device device = findDevice(id);
  if (!device) return std::nullopt;
  const Road road = road_to(device, Road::read);
  bool is_repeated = road != Road::request, was_cut = false;  // on the other roads a command repeats itself
  for (int news = 0;;) {
    Bytes data(size);
    if (send(*device, road, block, data, description)) {
      const bool is_cut = !is_whole_ && block.opCode() == ata_pass_through_16;  // which brings whole blocks
      if (is_cut && !std::exchange(was_cut, true)) continue;
      log_table(data);
      return data;
    }
    if (told_.has_news() && news++ < most_news) continue;
    const bool is_final = is_answered_ && told_.sense.key != aborted_command;
    if (is_final || std::exchange(is_repeated, true)) break;
  }
  if (!is_answered_) left_open_.insert(id);
  return std::nullopt;
}

ImageSent StorageApiVantle::send_image(const Device& drive, const std::vector<CDB>& blocks, ConstBytes image,
                                       const std::string& description, int mode, bool* asksForData) const {
  ImageSent sent{.all = true, .any = true};
  for (const CDB& block : blocks) {
    const bool has_data = block.direction() != EnTransferType::None;
    for (int repeats = 0;; ++repeats) {
      sent.all = send(*drive, road_to(drive, Road::write), block, has_data ? host::outgoing(image) : host::Bytes(),
                      with_hex(description, has_data ? mode : activation), has_data ? asksForData : nullptr);
      const bool is_busy = is_busy_status(told_.status);
      if (sent || repeats == most_news || !(is_busy || told_.has_news())) break;
      if (is_busy) host::machine().sleep(std::chrono::seconds(1));
    }
    if (sent) continue;
    sent.refused = told_.sense.is_refusal();
    sent.all_but_last = !sent.refused && &block == &blocks.back();
    sent.any = &block != &blocks.front() || sent.all_but_last;
    break;
  }
  return sent;
}

DeviceCommands::Readiness StorageApiVantle::SCSI_TestUnitReady(const std::string& id) {
  const Lock lock(*this);
  const Device device = findDevice(id);
  if (!device) return {};
  const bool done = send(*device, Road::request, TestUnitReady(), {}, "SCSI Test Unit Ready");
  return done ? Readiness{.answers = true, .is_ready = true} : told_;
}

std::optional<DeviceCommands::Bytes> StorageApiVantle::SCSI_Inquiry(const std::string& id) {
  constexpr std::size_t size = 95;
  return receive(id, Inquiry(size, false, 0), size, "SCSI Inquiry");
}

std::optional<DeviceCommands::Bytes> StorageApiVantle::SCSI_GetVPDPage(const std::string& id, int page,
                                                                       std::size_t size) {
  return receive(id, Inquiry(size, true, page), size, with_hex("SCSI Inquiry VPD page 0x", page));
}

std::optional<DeviceCommands::Bytes> StorageApiVantle::SCSI_ModeSense(const std::string& id, int page, int subpage,
                                                                      std::size_t size) {
  return receive(id, ModeSense10(size, page, subpage, PC_CURRENT, true, false), size,
                 with_hex("SCSI Mode Sense, page 0x", page) + (subpage ? with_hex(" subpage 0x", subpage) : ""));
}

/// Drives aren't asked: the modes that are usual for their kind are tried one after another.
std::optional<_WriteBufferModes> StorageApiVantle::SCSI_GetSupportedWriteBufferModes(const std::string&) {
  const Lock lock(*this);
  log("Report Supported Operation Codes for Write Buffer mode field skipped & failed\n");
  return std::nullopt;
}

std::optional<DeviceCommands::Bytes> StorageApiVantle::SCSI_ReadBuffer(const std::string& id, int mode,
                                                                       std::size_t size) {
  const Lock lock(*this);
  const Device drive = findDevice(id);
  if (!drive) return std::nullopt;
  Bytes data(size);
  for (const CDB& block : ReadBuffer(mode, size))
    if (!send(*drive, road_to(drive, Road::read), block, data, with_hex("SCSI Read Buffer mode 0x", mode)))
      return std::nullopt;
  return data;
}

ImageSent StorageApiVantle::SCSI_WriteBuffer(const std::string& id, ConstBytes image, int mode, int modeSpecific,
                                             bool activate) {
  const Lock lock(*this);
  const Device drive = findDevice(id);
  if (!drive) return {};
  std::vector<CDB> blocks = WriteBuffer(mode, image.size(), modeSpecific);
  const bool deferred = mode == 0x0E || mode == 0x0D;
  if (deferred && (activate || isNvmeDevice(attribute(*drive, names::ATTR_NAME_INTERFACE))))
    blocks.push_back(WriteBuffer(activation, 0, 0).front());
  ImageSent sent = send_image(drive, blocks, image, "SCSI Write Buffer mode 0x", mode);
  const bool last_activates = activate && (deferred || mode == 0x05 || mode == 0x07);
  sent.may_run = sent.all_but_last && last_activates;
  return sent;
}

bool StorageApiVantle::are_whole_blocks(std::size_t size) const {
  if (size != 0 && size % ata_block == 0) return true;
  log("size (%zu) is not an integral number of 512-byte blocks\n", size);
  return false;
}

std::optional<DeviceCommands::Bytes> StorageApiVantle::ATA_IdentifyDevice(const std::string& id) {
  return receive(id, ATAIdentifyDevice(), ata_block, "ATA Identify Device");
}

std::optional<DeviceCommands::Bytes> StorageApiVantle::ATA_ReadLogExt(const std::string& id, int log, int page,
                                                                      std::size_t size) {
  if (!are_whole_blocks(size)) return std::nullopt;
  return receive(id, ATAReadLogExt(log, page, size / ata_block), size,
                 with_hex("ATA ReadLogExt 0x", log) + with_hex("/0x", page));
}

std::optional<DeviceCommands::Bytes> StorageApiVantle::ATA_SMARTReadLog(const std::string& id, int log, int page,
                                                                        std::size_t size) {
  if (!are_whole_blocks(size)) return std::nullopt;
  const std::size_t before = static_cast<std::size_t>(page) * ata_block;  // the command always begins with page 0
  auto pages = receive(id, ATASMARTReadLog(log, page, (before + size) / ata_block), before + size,
                       with_hex("ATA SMARTReadLog 0x", log) + with_hex("/0x", page));
  if (pages) pages->erase(pages->begin(), pages->begin() + static_cast<std::ptrdiff_t>(before));
  return pages;
}

bool StorageApiVantle::ATA_DeviceReset(const std::string& id) {
  const Lock lock(*this);
  const Device drive = findDevice(id);
  return drive && send(*drive, road_to(drive, Road::read), ATADeviceReset(), {}, "ATA Device Reset");
}

ImageSent StorageApiVantle::ATA_DownloadMicrocode(const std::string& id, ConstBytes image, int mode, bool activate) {
  const Lock lock(*this);
  const Device drive = findDevice(id);
  if (!drive || !are_whole_blocks(image.size())) return {};
  if (mode == 0x0D) return {.refused = true};  // only WRITE BUFFER has that mode: there may be another one
  bool asks_for_data = false;
  const auto download = [&](std::size_t segment) {
    std::vector<CDB> blocks = ATADownloadMicrocode(mode, image.size() / ata_block, segment);
    if (activate && mode == 0x0E) blocks.push_back(ATADownloadMicrocode(activation, 0).front());
    ImageSent sent = send_image(drive, blocks, image, "ATA Download Microcode mode 0x", mode, &asks_for_data);
    sent.may_run = sent.all_but_last && activate;
    return sent;
  };
  constexpr std::size_t usual_segment = 64, single_block = 1;
  const ImageSent sent = download(usual_segment);
  // A drive that waits for more than a segment has takes the image only in single blocks.
  return asks_for_data && mode != 0x07 ? download(single_block) : sent;
}

std::string StorageApiVantle::boot_strap_label(const Core::Device& controller, const char* request) const {
  const std::string id = id_of(controller), label = id + request;
  log("\n%u: Sending%srequest to device %s\n", CommonThread::getCurrentThreadID(), label.c_str(), id.c_str());
  return label;
}

std::optional<DeviceCommands::Bytes> StorageApiVantle::KA_ReadBootStrap(const std::string& id, std::size_t size) {
  const Lock lock(*this);
  const Device controller = findDevice(id);
  if (!controller) return std::nullopt;
  Bytes data(size);
  const std::string label = boot_strap_label(*controller, " Kestro Array Read Boot Strap ");
  if (!send(*controller, Road::request, ReadI2CDevice(size), data, label) || !is_whole_) return std::nullopt;
  return data;
}

bool StorageApiVantle::KA_WriteBootStrap(const std::string& id, ConstBytes data, std::size_t offset) {
  const Lock lock(*this);
  const Device controller = findDevice(id);
  return controller && send(*controller, Road::write, WriteI2CDevice(offset, data.size()), host::outgoing(data),
                            boot_strap_label(*controller, " Kestro Array Write Boot Strap "));
}

}  // namespace hal
