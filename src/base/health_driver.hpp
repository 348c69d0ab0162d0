// The health driver that a machine's maker gives it. Through its node a program reads and writes the variables that a
// BIOS keeps.
#pragma once

#include <string_view>

#include "base/bytes.hpp"

inline constexpr char CROM_DEVICE[] = "/dev/zrkhealth/crom";
inline constexpr unsigned long read_variable = 1, write_variable = 2;  ///< the ioctls

struct EV_IOCTL_STRUCT {
  char name[256];
  le32 reserved;
  le32 length;  ///< of the data; in a question as many bytes as are wanted, and then as many as the variable has
  std::uint8_t data[256];
};
static_assert(sizeof(EV_IOCTL_STRUCT) == 520);

/// In this variable the BIOS lists the RAID controllers. It boots the machine from the first.
inline constexpr std::string_view boot_records = "ZRHORD";
/// In this one stand the devices that it tries, by their places in its table.
inline constexpr std::string_view boot_order = "ZRHIPL";

struct BootRecord {
  be32 subsystemId;
  std::uint8_t slot;
  std::uint8_t unread[2];
  std::uint8_t used;  ///< 1
};
