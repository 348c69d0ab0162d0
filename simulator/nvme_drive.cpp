// An NVMe drive. It has one slot for firmware beside the one that runs.
#include "base/nvme_driver.hpp"
#include "simulator/devices.hpp"
#include "simulator/firmware.hpp"

namespace simulator {
namespace {

constexpr std::uint16_t invalid_opcode_status = 0x001;
constexpr std::uint16_t invalid_field_status = 0x002;
constexpr std::uint16_t invalid_slot = 0x106;
constexpr std::uint16_t invalid_image = 0x107;
constexpr std::uint16_t needs_reset = 0x111;
constexpr std::uint16_t overlapping_range = 0x114;

struct ControllerData {
  le16 vendor;
  le16 subsystem_vendor;
  char serial[20];
  char model[40];
  char firmware[8];
  std::uint8_t rest1[188];
  std::uint8_t firmware_updates;  ///< slots in bits 1 to 3; bit 4: activates without a reset
  std::uint8_t rest2[255];
  le32 namespaces;
  std::uint8_t rest3[3576];
};
static_assert(sizeof(ControllerData) == 4096 && offsetof(ControllerData, firmware_updates) == 260 &&
              offsetof(ControllerData, namespaces) == 516);

struct NamespaceData {
  le64 size;
  le64 capacity;
  le64 used;
  std::uint8_t rest1[104];
  le32 format;  ///< the block size is a power of two: its exponent stands in bits 16 to 23
  std::uint8_t rest2[3964];
};
static_assert(sizeof(NamespaceData) == 4096 && offsetof(NamespaceData, format) == 128);

class NvmeDrive : public Device {
 public:
  explicit NvmeDrive(Declaration& declaration)
      : Device(declaration),
        model_(declaration.get("model", "NVME800")),
        serial_(declaration.serial()),
        by_reset_(declaration.choose<bool>("activation", {{"at-once", false}, {"by-reset", true}})),
        firmware_(declaration, "SN01", 8) {
    declaration.get("stored", "");
  }

  Answer execute(const Command& command) override {
    const auto block = record_at<Nvme_PassThrough>(command.block);
    switch (block.opcode) {
      case 0x06: return identify(block, command.wanted);
      case 0x10: return {.nvme_status = commit(block.dword10 >> 3 & 7)};
      case 0x11: return {.nvme_status = download(block, command.sent)};
      default: return {.nvme_status = invalid_opcode_status};
    }
  }

 private:
  Answer identify(const Nvme_PassThrough& block, std::size_t wanted) const {
    if (wanted != 4096) return {.nvme_status = invalid_field_status};
    const std::uint32_t of_a_namespace = 0, of_the_controller = 1;
    if (block.dword10 == of_the_controller) {
      ControllerData data{.vendor = 0x1234, .subsystem_vendor = 0x5678, .namespaces = 1};
      put(data.serial, serial_);
      put(data.model, model_);
      put(data.firmware, firmware_.running());
      data.firmware_updates = activates_at_once() ? 0x14 : 0x04;
      return {bytes_of(data)};
    }
    if (block.dword10 != of_a_namespace || block.namespaceId != 1) return {.nvme_status = invalid_field_status};
    const le64 blocks = 1'562'824'368;
    return {bytes_of(NamespaceData{.size = blocks, .capacity = blocks, .used = blocks, .format = 9u << 16})};
  }

  /// Pieces may leave a gap: that shows when the image is committed.
  std::uint16_t download(const Nvme_PassThrough& block, std::span<const std::uint8_t> piece) {
    const std::size_t offset = 4 * std::size_t{block.dword11};
    if (piece.size() != 4 * (std::size_t{block.dword10} + 1)) return invalid_field_status;
    if (offset != 0 && offset < firmware_.image().size()) return overlapping_range;
    firmware_.receive(offset, piece);
    return 0;
  }

  std::uint16_t commit(unsigned action) {
    enum { store, store_and_activate_at_reset, activate_at_reset, activate_now };
    if (action > activate_now) return invalid_field_status;
    const bool new_image = !firmware_.image().empty() && action != activate_at_reset;
    if (!new_image && action < activate_at_reset) return invalid_image;
    if (new_image) {
      if (!firmware_.whole()) return invalid_image;
      declaration_.set("stored", firmware_.version());
      firmware_.discard();
    }
    if (action == store) return 0;
    const std::string stored = declaration_.get("stored", "");
    if (stored.empty()) return invalid_slot;
    declaration_.set("pending", stored);
    if (action != activate_now) return 0;
    if (!activates_at_once()) return needs_reset;
    firmware_.activate();
    return 0;
  }

  bool activates_at_once() const { return !by_reset_; }

  std::string model_;
  std::string serial_;
  bool by_reset_;
  Firmware firmware_;
};

}  // namespace

std::unique_ptr<Device> make_nvme_drive(Declaration& declaration) { return std::make_unique<NvmeDrive>(declaration); }

}  // namespace simulator
