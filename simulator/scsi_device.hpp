// What the devices that speak SCSI have in common: who they are, and how firmware reaches them.
#pragma once

#include <map>
#include <optional>

#include "simulator/absence.hpp"
#include "simulator/drive_state.hpp"
#include "simulator/firmware.hpp"

namespace simulator {

/// What a kind of device is when its line in the host file says nothing else.
struct ScsiIdentity {
  std::uint8_t peripheral_type;
  std::uint8_t device_type;  ///< as a controller reports it
  std::string_view vendor;
  std::string_view model;
  std::string_view firmware;
  std::size_t firmware_width = 4;  ///< how many characters a version can have
  std::uint32_t rpm = 0;           ///< of a disk
  std::uint64_t capacity = 0;      ///< of a disk, in bytes
  std::uint16_t phys = 1;
};

/// What a device tells of itself besides: the pages by their numbers, 80h with the serial number among them. They have
/// no header here.
using VitalPages = std::map<std::uint8_t, Bytes>;
inline VitalPages with_serial(std::string_view serial) { return {{0x80, {serial.begin(), serial.end()}}}; }
Answer inquiry(const Command& command, std::uint8_t peripheral_type, std::string_view vendor, std::string_view model,
               const std::string& firmware, const VitalPages& pages);

/// The blocks of a disk by their addresses. What was never written reads as zeros.
using Blocks = std::map<std::uint64_t, Bytes>;
/// The block of READ(16), operation 88h, and WRITE(16), 8Ah.
struct BlockTransfer {
  std::uint8_t operation;
  std::uint8_t flags;
  be64 first;
  be32 count;
  std::uint8_t rest[2];
};
Answer transfer_blocks(const Command& command, std::uint16_t block_size, Blocks& blocks);

class ScsiDevice : public Device {
 public:
  ScsiDevice(Declaration& declaration, const ScsiIdentity& identity);

  Answer execute(const Command& command) override;
  Answer answer(const Command& command) override;
  Clock::Time back_at() const override { return absence_.end(); }
  void power_on() override { news_ = has_greeted_ ? 0 : attentions_; }
  void greet_controller() override {
    has_greeted_ = true;
    power_on();
  }
  void replace(const std::string& model, const std::string& serial) override;
  void describe(payload::PHYSICAL_DRIVE_STATUS& status) const override;
  std::uint16_t erase_word() const override { return state_ ? state_->erase_word() : std::uint16_t{0}; }

  /// Whether it is a disk, which then erases itself.
  bool erase(std::uint16_t word) {
    if (state_) state_->erase(word);
    return state_.has_value();
  }

  const Firmware& firmware() const { return firmware_; }
  /// By a controller, on the bus. Firmware that waits for it runs from now on.
  void reset() { firmware_.activate(); }
  /// Has it do what it does after a command that concerned its firmware. Returns how long it took for that.
  Clock::Time follow_up();

  /// What it keeps of itself, by the log's number in the upper and the page's in the lower byte, for a test to change.
  /// The list of the logs isn't one of them.
  std::map<std::uint16_t, Bytes> logs;

 protected:
  Answer write_buffer(const Command& command);
  void describe_disk(payload::PHYSICAL_DRIVE_STATUS& status) const;
  Answer log_sense(std::uint8_t log) const;
  Answer read_capacity(bool large) const;

  ScsiIdentity identity_;
  std::string vendor_;
  std::string model_;
  std::string serial_;
  std::uint32_t rpm_ = 0;  ///< 1 for a solid-state drive
  std::uint16_t block_size_ = 0;
  std::uint64_t capacity_ = 0;    ///< in bytes
  std::uint32_t encryption_ = 0;  ///< by the drive itself, as a controller tells it
  Firmware firmware_;
  VitalPages vital_pages_;
  Firmware::Install when_taken_ = Firmware::Install::now;  ///< an image that isn't sent for a later activation
  std::optional<DriveState> state_;                        ///< of a disk
  Blocks blocks_;
  Absence absence_;
  const std::uint8_t attentions_;  ///< that it has to tell after each restart, one an answer
  unsigned news_ = attentions_;    ///< those that it hasn't told yet
  bool has_new_firmware_ = false;  ///< which is among them
  bool has_greeted_ = false;       ///< its controller
};

}  // namespace simulator
