// The SCSI generic interface of device nodes: one ioctl (SG_IO) with a record for plain SCSI nodes and another for the
// nodes of the block layer (/dev/bsg).
#pragma once

#include <cstddef>

#include "base/bytes.hpp"

constexpr unsigned long scsi_generic_ioctl = 0x2285;

struct ScsiGeneric_Plain {
  enum Direction : std::int32_t { none = -1, out = -2, in = -3, both = -4 };

  le32 interfaceId;  ///< 'S'
  le32 direction;
  std::uint8_t cdbLength;
  std::uint8_t senseSize;
  le16 segments;
  le32 dataLength;
  le64 data;
  le64 cdb;
  le64 sense;
  le32 timeout;  ///< milliseconds
  std::uint8_t unread1[20];
  std::uint8_t scsiStatus;
  std::uint8_t unread2[3];
  le16 hostStatus;
  le16 driverStatus;  ///< not 0 also when there is sense data
  std::uint8_t unread3[16];
};
static_assert(sizeof(ScsiGeneric_Plain) == 88 && offsetof(ScsiGeneric_Plain, data) == 16 &&
              offsetof(ScsiGeneric_Plain, timeout) == 40 && offsetof(ScsiGeneric_Plain, scsiStatus) == 64 &&
              offsetof(ScsiGeneric_Plain, hostStatus) == 68);

struct ScsiGeneric_Block {
  le32 guard;  ///< 'Q'
  std::uint8_t protocol[8];
  le32 cdbLength;
  le64 cdb;
  std::uint8_t unused1[20];
  le32 senseSize;
  le64 sense;
  le32 outSegments;
  le32 outLength;
  le32 inSegments;
  le32 inLength;
  le64 outData;
  le64 inData;
  le32 timeout;  ///< milliseconds
  std::uint8_t unused2[16];
  le32 driverStatus;  ///< not 0 also when there is sense data
  le32 transportStatus;
  le32 scsiStatus;
  std::uint8_t unread[40];
};
static_assert(sizeof(ScsiGeneric_Block) == 160 && offsetof(ScsiGeneric_Block, cdb) == 16 &&
              offsetof(ScsiGeneric_Block, senseSize) == 44 && offsetof(ScsiGeneric_Block, outLength) == 60 &&
              offsetof(ScsiGeneric_Block, outData) == 72 && offsetof(ScsiGeneric_Block, timeout) == 88 &&
              offsetof(ScsiGeneric_Block, driverStatus) == 108 && offsetof(ScsiGeneric_Block, scsiStatus) == 116);
