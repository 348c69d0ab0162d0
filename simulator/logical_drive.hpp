// What a KestroArray controller makes of its drives, and how it is. Its drives decide: one that fails degrades it, and
// a spare that is well takes over. Logical drives that share drives are an array, and lie there one behind the other.
#pragma once

#include <functional>

#include "simulator/scsi_device.hpp"

namespace simulator {

class LogicalDrive : public Device {
 public:
  explicit LogicalDrive(Declaration& declaration);

  /// A drive of the controller, and the number by which the controller knows it.
  struct Member {
    const Device* drive;
    std::uint16_t number;
  };
  /// Takes its drives out of the controller's, which its line counts from 1, and its place behind the earlier logical
  /// drives. Throws std::invalid_argument when it can't be made of them.
  void set_up(std::uint16_t number, const std::vector<Member>& drives, const std::vector<LogicalDrive*>& earlier,
              std::uint16_t max_drives);

  Answer execute(const Command& command) override;
  Blocks blocks;

  /// What its controller was told to make of it: only a drive's end is simulated.
  Answer configure(const payload::LOGICAL_DRIVE_CONFIG& wanted);
  bool is_deleted() const { return data_.empty(); }

  // What its controller tells of it.
  payload::LOGICAL_DRIVE_CONFIG configuration() const;
  payload::LOGICAL_DRIVE_STATUS status() const;
  payload::IDENTIFY_LOGICAL_DRIVE identity() const;
  payload::MIRROR_DRIVE_PAIR_INFO pairs() const;
  std::uint16_t erase_word() const override;
  /// A test can change the first two.
  std::function<void(payload::LOGICAL_DRIVE_CONFIG&, payload::LOGICAL_DRIVE_STATUS&)> tells;

 private:
  struct Level {
    std::uint8_t tolerance, distribution;  ///< as the controller numbers them
    std::uint8_t groups = 1, parity = 0;   ///< drives of each group that hold no data of their own
    std::uint8_t copies = 1;
  };
  std::uint16_t redundant_drives() const;
  std::uint8_t state() const;
  bool is_settling() const;
  std::uint16_t block_size() const;

  const Level level_;
  const std::uint8_t declared_state_, percent_;
  const std::string name_;
  const Clock::Time settle_time_;              ///< for which it is degraded after a drive was back from its absence
  std::uint16_t number_ = 0, max_drives_ = 0;  ///< the second of its controller
  std::uint32_t start_ = 0;                    ///< on each of its drives, in blocks
  std::vector<Member> data_, spares_;
};

}  // namespace simulator
