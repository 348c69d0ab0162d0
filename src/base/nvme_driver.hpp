// The NVMe driver of ESXi: the records that it exchanges with a program through its management interface. The driver
// lists its adapters, and each adapter takes admin commands under a name of its own.
#pragma once

#include <algorithm>
#include <cstddef>
#include <span>

#include "base/bytes.hpp"

struct Nvme_AdapterEntry {
  char name[32];
  char signature[32];  ///< the name to which the adapter answers
  std::uint8_t unread[16];
};

struct Nvme_AdapterList {
  le32 count;
  Nvme_AdapterEntry entries[64];

  /// Those that are there, whatever the driver counted.
  std::span<const Nvme_AdapterEntry> adapters() const {
    const auto counted = static_cast<std::int32_t>(count.value());
    return std::span(entries).first(static_cast<std::size_t>(std::clamp(counted, 0, 64)));
  }
};
static_assert(sizeof(Nvme_AdapterList::entries) == 5120);

/// An admin command as a submission queue takes it, its completion, and what the driver needs to know.
struct Nvme_PassThrough {
  std::uint8_t opcode;
  std::uint8_t flags;
  le16 commandId;
  le32 namespaceId;
  le32 dword2;
  le32 dword3;
  std::uint8_t pointers[24];  ///< filled by the driver
  le32 dword10;
  le32 dword11;
  le32 dword12;
  le32 dword13;
  le32 dword14;
  le32 dword15;
  std::uint8_t unread[14];
  le16 completion;  ///< bit 0 is the phase
  std::uint8_t namespaceSelector;
  std::uint8_t fromDevice;  ///< 1: the data comes from the device; 0: it goes there
  le16 reserved;
  le32 driverStatus;  ///< not 0: the driver failed the command
  le32 dataLength;
  le32 metadataLength;
  le64 timeout;  ///< microseconds
  le64 dataAddress;
  le64 metadataAddress;

  /// What the drive says of the command: its status code, with the type of the code in bits 8 to 10. 0: done.
  std::uint16_t commandStatus() const { return completion >> 1 & 0x7FF; }
};
static_assert(sizeof(Nvme_PassThrough) == 120 && offsetof(Nvme_PassThrough, dword10) == 40 &&
              offsetof(Nvme_PassThrough, completion) == 78 && offsetof(Nvme_PassThrough, fromDevice) == 81 &&
              offsetof(Nvme_PassThrough, driverStatus) == 84 && offsetof(Nvme_PassThrough, timeout) == 96 &&
              offsetof(Nvme_PassThrough, dataAddress) == 104);
