// How a SCSI or controller command ended, in numbers and as the text that an operation reports.
#pragma once

#include <string_view>

#include "base/requests.hpp"
#include "base/sense_data.hpp"
#include "storage/system/patience.hpp"

/// Describes the last run of the command that it is a part of.
class SCSIStatus {
 public:
  /// Not 0: the command didn't reach the device, and nothing else is known.
  std::int32_t i32LowLevelStatus() const { return lowLevelStatus_; }
  std::uint16_t wCommandStatus() const { return commandStatus_; }
  std::uint8_t bScsiStatus() const { return scsiStatus_; }
  std::uint8_t bSenseKey() const { return sense_.key; }
  std::uint8_t bASC() const { return sense_.asc; }
  std::uint8_t bASCQ() const { return sense_.ascq; }
  /// What the device adds to the sense key: of one that isn't ready, how far it is, in parts of 65536.
  std::uint16_t wSenseKeyInfo() const {
    return static_cast<std::uint16_t>(sense_.key_specific[1] << 8 | sense_.key_specific[2]);
  }

  /// A device that doesn't know the command, or has nothing of the kind, has answered too.
  Core::SysMod::Ending ending() const;
  bool isAnswered() const { return ending() == Core::SysMod::Ending::answered; }
  /// Whether the device or its driver won't do it, for whatever reason but that it isn't ready.
  bool isRefused() const;

  /// One of the values of ATTR_NAME_STATUS. A command that failed is never described as a success.
  std::string_view statusDescription() const;

  /// Gives a failure a description of its own, in place of an earlier one for the same five values. FFFFh stands for
  /// any command status, FFh for any of the others; the first description that fits is taken. The modules add theirs
  /// while they start, before any command runs.
  static void AddStatusDescription(std::uint16_t commandStatus, std::uint8_t scsiStatus, std::uint8_t senseKey,
                                   std::uint8_t asc, std::uint8_t ascq, std::string_view text);
  static void RemoveStatusDescription(std::uint16_t commandStatus, std::uint8_t scsiStatus, std::uint8_t senseKey,
                                      std::uint8_t asc, std::uint8_t ascq);
  /// The same for a command that didn't reach the device, by its low-level status.
  static void AddStatusDescription(std::int32_t lowLevelStatus, std::string_view text);
  static void RemoveStatusDescription(std::int32_t lowLevelStatus);

 protected:
  /// Takes over how a run ended and returns whether it succeeded. `sent` is what the device's send function returned:
  /// without it no status counts.
  bool conclude(bool sent, const Interface::SysMod::Command::Outcome& outcome);

 private:
  bool succeeded_ = false;
  std::int32_t lowLevelStatus_ = 0;
  std::uint16_t commandStatus_ = 0;
  std::uint8_t scsiStatus_ = 0;
  SenseData sense_;
};
