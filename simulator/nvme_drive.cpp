// An NVMe drive. It has one slot for firmware beside the one that runs.
#include "base/nvme_data.hpp"
#include "base/nvme_driver.hpp"
#include "simulator/absence.hpp"
#include "simulator/devices.hpp"
#include "simulator/firmware.hpp"

namespace simulator {
namespace {

// The low byte is the status code and the bits above it are its type, as NVMe defines them: 0x106
// is code 6 of type 1. The driver adds the phase bit later.
constexpr std::uint16_t invalid_opcode_status = 0x001;
constexpr std::uint16_t invalid_field_status = 0x002;
constexpr std::uint16_t invalid_slot = 0x106;
constexpr std::uint16_t invalid_image = 0x107;
constexpr std::uint16_t needs_reset = 0x111;
constexpr std::uint16_t overlapping_range = 0x114;

// New firmware passes through three stations: pieces gather in firmware_, a commit keeps the
// version as "stored" in the declaration, and an activation copies it to "pending". Commands enter
// through answer(), which puts time and absence around what execute() does.
class NvmeDrive : public Device {
 public:
  explicit NvmeDrive(Declaration& declaration)
      : Device(declaration),
        model_(declaration.get("model", "NVME800")),
        serial_(declaration.serial()),
        by_reset_(declaration.choose<bool>("activation", {{"at-once", false}, {"by-reset", true}})),
        firmware_(declaration, "SN01", 8),
        absence_(declaration) {
    declaration.get("stored", "");
  }

  void replace(const std::string& model, const std::string& serial) override {
    model_ = model;
    serial_ = serial;
  }

  Answer answer(const Command& command) override {
    if (auto other = absence_.answer(clock->now())) return *other;
    Answer answer = execute(command);
    const auto block = record_at<Nvme_PassThrough>(command.block);
    // The piece at offset 0 and the commit take as long as firmware_ says. This must be set before
    // the absence begins, because a restart starts only when the answer has been given, at now +
    // command_time + took.
    const bool makes_room = block.opcode == firmware_download && block.dword11 == 0;
    if (makes_room || block.opcode == firmware_commit) answer.took = firmware_.image_time;
    if (firmware_.last_event() == Firmware::Event::restart) absence_.begin(clock->now() + command_time + answer.took);
    return answer;
  }
  Clock::Time back_at() const override { return absence_.end(); }

  Answer execute(const Command& command) override {
    const auto block = record_at<Nvme_PassThrough>(command.block);
    switch (block.opcode) {
      case 0x02: return log_page(block);
      case 0x06: return identify(block, command.wanted);
      // The action is in bits 3 to 5 and the slot number below them is ignored: 0x19 gives 3,
      // activate_now.
      case firmware_commit: return {.nvme_status = commit(block.dword10 >> 3 & 7)};
      case firmware_download: return {.nvme_status = download(block, command.sent)};
      default: return {.nvme_status = invalid_opcode_status};
    }
  }

 private:
  static constexpr std::uint8_t firmware_commit = 0x10, firmware_download = 0x11;

  Answer identify(const Nvme_PassThrough& block, std::size_t wanted) const {
    if (wanted != 4096) return {.nvme_status = invalid_field_status};
    const std::uint32_t of_a_namespace = 0, of_the_controller = 1;
    if (block.dword10 == of_the_controller) {
      NvmeControllerData data{.vendor = 0x1234, .subsystemVendor = 0x5678, .namespaces = 1};
      put(data.serialNumber, serial_);
      put(data.model, model_);
      put(data.firmware, firmware_.running());
      // Bits 1 to 3 count the firmware slots, here 2, and bit 4 (0x10) tells that an image can be
      // activated without a reset. It must agree with what commit() does.
      data.firmwareUpdates = activates_at_once() ? 0x14 : 0x04;
      return {bytes_of(data)};
    }
    if (block.dword10 != of_a_namespace || block.namespaceId != 1) return {.nvme_status = invalid_field_status};
    // The format holds the block size as a power of two, 2^9 = 512 bytes, so the drive has
    // 800'166'076'416 bytes.
    return {bytes_of(NvmeNamespaceData{.blocks = 1'562'824'368, .format = 9u << 16})};
  }

  static Answer log_page(const Nvme_PassThrough& block) {
    // The low part is the log's number, 2, and the upper half the length in dwords less one: 0x7F
    // stands for 128 dwords, or 512 bytes.
    constexpr std::uint32_t health_information = 0x7F'0002;
    if (block.dword10 != health_information) return {.nvme_status = invalid_field_status};
    return {bytes_of(NvmeHealthLog{.kelvin = 300, .percentUsed = 3, .powerOnHours = 8760})};
  }

  /// Pieces may leave a gap: that shows when the image is committed.
  std::uint16_t download(const Nvme_PassThrough& block, std::span<const std::uint8_t> piece) {
    // Offset and length count dwords, and the length is one less than meant: 1023 stands for 4096
    // bytes. Widening before the addition keeps the largest length from wrapping to 0.
    const std::size_t offset = 4 * std::size_t{block.dword11};
    if (piece.size() != 4 * (std::size_t{block.dword10} + 1)) return invalid_field_status;
    // Offset 0 is exempt so that an image can be sent again from its start. With 4096 bytes
    // received, a piece at 2048 is refused and one at 8192 is taken.
    if (offset != 0 && offset < firmware_.image().size()) return overlapping_range;
    firmware_.receive(offset, piece);
    return 0;
  }

  std::uint16_t commit(unsigned action) {
    enum { store, store_and_activate_at_reset, activate_at_reset, activate_now };
    if (action > activate_now) return invalid_field_status;
    // Actions 0 and 1 need a received image. Action 2 leaves such an image alone and uses the
    // stored one; action 3 stores a received image first, or else takes what is stored.
    const bool new_image = !firmware_.image().empty() && action != activate_at_reset;
    if (!new_image && action < activate_at_reset) return invalid_image;
    if (new_image) {
      if (!firmware_.whole()) return invalid_image;
      // The version has to be read before the image is discarded.
      declaration_.set("stored", firmware_.version());
      firmware_.discard();
    }
    if (action == store) return 0;
    const std::string stored = declaration_.get("stored", "");
    if (stored.empty()) return invalid_slot;
    declaration_.set("pending", stored);
    if (action != activate_now) return 0;
    // The firmware is already pending here, so needs_reset reports a commit that has taken effect
    // as far as it can without a reset.
    if (!activates_at_once()) return needs_reset;
    firmware_.activate();
    return 0;
  }

  bool activates_at_once() const { return !by_reset_; }

  std::string model_;
  std::string serial_;
  bool by_reset_;
  Firmware firmware_;
  Absence absence_;
};

}  // namespace

std::unique_ptr<Device> make_nvme_drive(Declaration& declaration) { return std::make_unique<NvmeDrive>(declaration); }

}  // namespace simulator
