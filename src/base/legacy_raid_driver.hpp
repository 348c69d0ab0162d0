// The legacy drivers of KestroArray controllers: the ioctls of their device nodes, and the records that go with them.
#pragma once

#include "base/ciss_command.hpp"

enum class LegacyIoctl : unsigned long {
  pci_info = 0x80084201,
  driver_version = 0x80044209,  ///< a number of 32 bits
  pass_through = 0xC058420B,
  large_pass_through = 0xC0604212,
  reset = 0x42170,  ///< the first byte says how
  register_new_disks = 0x420E,
};

struct Legacy_PciInfo {
  std::uint8_t bus;
  std::uint8_t deviceFunction;  ///< device in bits 7..3, function in bits 2..0
  le16 domain;
  le32 boardId;
};
static_assert(sizeof(Legacy_PciInfo) == 8);

struct Legacy_PassThrough {
  Ciss_Command command;
  le16 dataLength;
  std::uint8_t padding[2];
  le64 dataAddress;
};
static_assert(sizeof(Legacy_PassThrough) == 88 && offsetof(Legacy_PassThrough, dataAddress) == 80);

/// For more data than the length above can hold. The driver moves it in chunks, 32 at most.
struct Legacy_LargePassThrough {
  Ciss_Command command;
  le32 chunkSize;
  le32 dataLength;
  std::uint8_t padding[4];
  le64 dataAddress;
};
static_assert(sizeof(Legacy_LargePassThrough) == 96 && offsetof(Legacy_LargePassThrough, dataAddress) == 88);
