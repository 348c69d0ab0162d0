// What the firmware of a MegaRAID controller tells, and what it is told, by direct commands.
#pragma once

#include <algorithm>
#include <cstddef>
#include <iterator>
#include <span>

#include "base/bytes.hpp"

enum class MegaraidCommand : std::uint32_t {
  controller_info = 0x01010000,
  host_info = 0x010C0700,
  take_drive_offline = 0x01130100,  ///< the word: 1 before firmware is sent to an NVMe drive, 0 afterwards
  prepare_drive_firmware = 0x01130200,
  drive_list = 0x02010000,
  drive_info = 0x02020000,
  logical_drive_list = 0x03010000,
  logical_drive_info = 0x03020000,
  battery_status = 0x05010000,
  software_raid_version = 0xF0010100,
};

/// Controllers that can have more than 64 logical drives speak of all of them only when an opcode asks for that, by a 1
/// in this byte of its mailbox.
struct Megaraid_ManyDrives {
  std::uint32_t opcode;
  std::size_t byte;
};
constexpr Megaraid_ManyDrives megaraid_many_drives[] = {
    {0x01010000, 0}, {0x01070200, 0}, {0x01070300, 0}, {0x01140200, 0}, {0x01140300, 0}, {0x01170200, 0},
    {0x03010000, 0}, {0x03010100, 2}, {0x03010200, 0}, {0x03040010, 4}, {0x03070100, 4}, {0x03090000, 5},
    {0x030D0000, 0}, {0x030D0100, 2}, {0x03100200, 4}, {0x03100300, 4}, {0x03150200, 0}, {0x03150400, 0},
    {0x04010000, 0}, {0x04020000, 0}, {0x04030000, 1}, {0x04060200, 1}, {0x04060300, 1}, {0x04060400, 1},
    {0x04060500, 1}, {0x04070000, 0}};

struct Megaraid_ControllerInfo {
  std::uint8_t unread1[1344];
  char product[80];
  char serialNumber[32];
  std::uint8_t unread2[72];
  std::uint8_t activities;  ///< bit 0: it waits for a drive's firmware
  std::uint8_t unread3[495];
  std::uint8_t abilities;  ///< bit 5: 256 logical drives
  std::uint8_t unread4[423];
};
static_assert(sizeof(Megaraid_ControllerInfo) == 2448 && offsetof(Megaraid_ControllerInfo, serialNumber) == 1424 &&
              offsetof(Megaraid_ControllerInfo, activities) == 1528 &&
              offsetof(Megaraid_ControllerInfo, abilities) == 2024);

struct Megaraid_HostInfo {
  std::uint8_t slot;
  std::uint8_t unread[63];
};
static_assert(sizeof(Megaraid_HostInfo) == 64);

/// The drives and the enclosures, which have their own number for that of their enclosure.
struct Megaraid_DriveList {
  struct Entry {
    le16 drive;
    le16 enclosure;
    std::uint8_t unread1;
    std::uint8_t slot;
    std::uint8_t unread2[18];
  };
  le32 size;
  le32 count;
  Entry entries[256];
};
static_assert(sizeof(Megaraid_DriveList) == 6152);

struct Megaraid_DriveInfo {
  enum Interface : std::uint8_t { sas = 2, sata = 3, nvme = 5 };

  le16 drive;
  std::uint8_t unread1[2];
  struct Inquiry {
    std::uint8_t peripheral;  ///< in the lower five bits the type of device
    std::uint8_t unread1[7];
    char vendor[8];
    char product[16];
    char revision[4];
    char serialNumber[32];
    std::uint8_t unread2[28];
  } inquiry;
  std::uint8_t unread2[56];
  char name[8];
  std::uint8_t unread3[20];
  le16 state;
  std::uint8_t unread4[3];
  std::uint8_t interface;  ///< in the upper four bits
  std::uint8_t unread5[42];
  le64 blocks;
  std::uint8_t unread6[54];
  char secondName[8];
  std::uint8_t unread7[60];
  std::uint8_t refusals;  ///< bit 0: it can't get firmware now
  std::uint8_t unread8[41];
  le16 blockSize;
  std::uint8_t unread9[106];
};
static_assert(sizeof(Megaraid_DriveInfo) == 512 && offsetof(Megaraid_DriveInfo, name) == 156 &&
              offsetof(Megaraid_DriveInfo, state) == 184 && offsetof(Megaraid_DriveInfo, interface) == 189 &&
              offsetof(Megaraid_DriveInfo, blocks) == 232 && offsetof(Megaraid_DriveInfo, secondName) == 294 &&
              offsetof(Megaraid_DriveInfo, refusals) == 362 && offsetof(Megaraid_DriveInfo, blockSize) == 404);

struct Megaraid_LogicalDriveList {
  struct Entry {
    std::uint8_t target;
    std::uint8_t unread[15];
  };
  le32 count;
  std::uint8_t unread[4];
  Entry entries[256];
};
static_assert(sizeof(Megaraid_LogicalDriveList) == 4104);

/// Those of a list that are there, whatever the controller counted.
template <class List>
auto megaraid_entries(const List& list) {
  return std::span(list.entries).first(std::min<std::size_t>(list.count, std::size(list.entries)));
}

struct Megaraid_LogicalDriveInfo {
  std::uint8_t unread1[20];
  std::uint8_t wantedCache;  ///< bits 0 and 4: data may be written later
  std::uint8_t unread2[2];
  std::uint8_t cache;  ///< the same, as it is
  std::uint8_t unread3[14];
  std::uint8_t state;  ///< 3: optimal
  std::uint8_t unread4[345];
};
static_assert(sizeof(Megaraid_LogicalDriveInfo) == 384 && offsetof(Megaraid_LogicalDriveInfo, state) == 38);

struct Megaraid_BatteryStatus {
  std::uint8_t unread1[8];
  le32 status;
  std::uint8_t unread2[52];
};
static_assert(sizeof(Megaraid_BatteryStatus) == 64);

/// Goes ahead of a drive's firmware.
struct Megaraid_DownloadPlan {
  static constexpr std::size_t piece = 32768;

  std::uint8_t pieces;  ///< the low byte of their number
  std::uint8_t unused1[3];
  le32 size;
  std::uint8_t unused2[32];
};
static_assert(sizeof(Megaraid_DownloadPlan) == 40);

/// What the driver for software RAID tells of itself.
struct Megaraid_SoftwareRaidVersion {
  std::uint8_t unread1[60];
  char version[32];
  std::uint8_t unread2[20];
};
static_assert(sizeof(Megaraid_SoftwareRaidVersion) == 112);
