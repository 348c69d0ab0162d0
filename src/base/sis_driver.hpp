// The aacraid driver of older RAID controllers: the ioctls of its device nodes, and the records that go with them.
#pragma once

#include <cstddef>

#include "base/bytes.hpp"

enum class SisIoctl : unsigned long {
  send_fib = 0x42008,
  raw_srb = 0x4204C,
  revision_check = 0x420EC,
};

/// A message to the controller's firmware. The answer comes back in its place.
struct Sis_Fib {
  static constexpr std::uint16_t adapter_info = 703, supplemental_adapter_info = 706;

  le32 transferState = 1;
  le16 command;
  std::uint8_t structureType = 4;
  std::uint8_t unused = 0;
  le16 size = 4;
  le16 senderSize = 504;
  std::uint8_t unread[20] = {};
  std::uint8_t data[2016] = {};
};
static_assert(sizeof(Sis_Fib) == 2048 && offsetof(Sis_Fib, data) == 32);

/// The data of the answers, as far as it counts.
struct Sis_AdapterInfo {
  std::uint8_t unread[118];
  std::uint8_t features;  ///< bit 0: there is supplemental information
};
struct Sis_SupplementalAdapterInfo {
  std::uint8_t unread[224];
  le16 bus;  ///< with target and LUN: where the controller itself takes SCSI commands
  le16 target;
  le16 lun;
};

/// A SCSI command. Where it moves data, one segment says where that lies. The reply follows, at the offset `size`.
struct Sis_Srb {
  static constexpr std::uint32_t from_device = 0x40, to_device = 0x80;

  le32 function;
  le32 bus;
  le32 target;
  le32 lun;
  le32 timeout;
  le32 flags;  ///< which way the data goes
  le32 size;
  le32 retryLimit;
  le32 cdbLength;
  std::uint8_t cdb[16];
  le32 unused1;
  le32 segmentCount;
  le32 unused2;
};
static_assert(sizeof(Sis_Srb) == 64 && offsetof(Sis_Srb, cdb) == 36 && offsetof(Sis_Srb, segmentCount) == 56);

struct Sis_SrbSegment {
  le64 address;
  le32 length;
  le32 unused;
};

struct Sis_SrbReply {
  /// The status proper stands in the lower six bits.
  static constexpr std::uint8_t status_bits = 0x3F, first_failure = 0x02, last_failure = 0x11;

  le32 replyStatus;
  le32 srbStatus;
  le32 scsiStatus;
  le32 dataLength;
  le32 senseLength;
  std::uint8_t sense[30];
  std::uint8_t unused[2];
};
static_assert(sizeof(Sis_SrbReply) == 52);

struct Sis_SrbWithoutData {
  Sis_Srb request;
  Sis_SrbReply reply;
};
struct Sis_SrbWithData {
  Sis_Srb request;
  Sis_SrbSegment segment;
  Sis_SrbReply reply;
};
static_assert(offsetof(Sis_SrbWithData, segment) == 64 && offsetof(Sis_SrbWithData, reply) == 80);

struct Sis_Revision {
  std::uint8_t unread1[8];
  std::uint8_t dash;
  std::uint8_t unread2;
  std::uint8_t minor;
  std::uint8_t major;
  std::uint8_t unread3[4];
  le64 build;
};
static_assert(sizeof(Sis_Revision) == 24 && offsetof(Sis_Revision, build) == 16);
