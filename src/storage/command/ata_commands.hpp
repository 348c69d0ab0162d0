// ATA commands to SATA drives.
#pragma once

#include "storage/command/command.hpp"

struct ATAIdentifyData {
  std::uint8_t others1[20];
  char serialNumber[20];
  std::uint8_t others2[6];
  char firmwareRevision[8];
  char model[40];
  std::uint8_t others3[24];
  le16 sanitize;  ///< bit 13 crypto scramble, 14 overwrite, 15 block erase
  std::uint8_t others4[80];
  le64 blocks;
  std::uint8_t others5[4];
  le16 sectorSize;  ///< bit 12: sectors of more than 512 bytes
  std::uint8_t others6[2];
  std::uint8_t worldWideName[8];
  std::uint8_t others7[210];
  le16 rotationRate;  ///< 1: a solid-state drive
};

template <>
inline constexpr std::size_t leastReply<ATAIdentifyData> = sizeof(ATAIdentifyData);

/// Drives swap the bytes of each word of their texts; these read in order.
class ATATextsInOrder : public ATACommand {
 protected:
  bool sendCommand(ATADevice& device) override;
};
class ATAIdentify : public Query<ATATextsInOrder, ATAIdentifyData> {
 public:
  ATAIdentify();
};

struct ATALogDirectory {
  le16 pages[256];  ///< of each log; 0: the drive doesn't have it
};

// Pages of the log with a drive's statistics.
constexpr std::uint8_t ataStatisticsLog = 0x04;
struct ATAGeneralStatistics {
  std::uint8_t others[16];
  le32 powerOnHours;
  std::uint8_t flags[4];
};
struct ATASolidStateStatistics {
  std::uint8_t others[8];
  std::uint8_t percentUsed;
};

/// One page of a log.
template <MadeOfBytes Record>
class ATAReadLogExt : public Query<ATACommand, Record> {
 public:
  explicit ATAReadLogExt(std::uint8_t log, std::uint8_t page = 0) : Query<ATACommand, Record>(512) {
    this->Request().current = {0, 1, log, page, 0, 0, 0x2F};
  }
};

/// How a sanitize operation stands, or stood when it ended.
class ATAGetSanitizeStatus : public ATACommand {
 public:
  ATAGetSanitizeStatus() : ATAGetSanitizeStatus(0) {}

  /// The drive returned only the low registers, and whether the count goes on above them.
  bool isFixedFormat() const { return (Request().returned[11] & 0x7E) == 0x70; }
  bool GetUpperCount() const { return Request().returned[7] & 0x40; }
  std::uint16_t GetCount() const {
    return static_cast<std::uint16_t>(Request().returned[1] << 8 | Request().returned[2]);
  }
  /// The progress, in parts of 65536.
  std::uint16_t GetLBA() const {
    return static_cast<std::uint16_t>(Request().returned[6] << 8 | Request().returned[4]);
  }

 protected:
  explicit ATAGetSanitizeStatus(std::uint8_t count);
};

/// Lets a drive go whose sanitize operation failed. It erases nothing.
class ATAClearFailedSanitize : public ATAGetSanitizeStatus {
 public:
  ATAClearFailedSanitize() : ATAGetSanitizeStatus(1) {}
};

/// Makes a drive erase ALL THAT IT HOLDS, for good. The drive answers at once and goes on by itself. With
/// `failureMode` it can be let go should it fail; otherwise it does nothing else until it is erased after all. The key
/// keeps a drive from taking another command for this one.
template <std::uint8_t Method, std::uint64_t Key, std::uint8_t Passes = 0>
class ATASanitize : public ATACommand {
 public:
  explicit ATASanitize(bool failureMode) {
    const auto key = [](unsigned byte) { return static_cast<std::uint8_t>(Key >> 8 * byte); };
    const auto count = static_cast<std::uint8_t>(failureMode << 4 | Passes);
    Request().current = {Method, count, key(0), key(1), key(2), 0, 0xB4};
    Request().previous = {0, 0, key(3), key(4), key(5)};
  }
};
using ATASanitizeCryptoScramble = ATASanitize<0x11, 0x43727970>;
using ATASanitizeBlockErase = ATASanitize<0x12, 0x426B4572>;
using ATASanitizeOverwrite = ATASanitize<0x14, 0x4F57'0000'0000, 1>;

/// Whether a drive has something to say about how it is.
class ATARequestSense : public ATACommand {
 public:
  ATARequestSense() { Request().current = {0, 0, 0, 0, 0, 0, 0x0B}; }
  bool SenseDataAvailable() const { return Request().returned[10] & 1; }
};
