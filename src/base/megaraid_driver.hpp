// The drivers of MegaRAID controllers: the ioctls of the older ones' device nodes, the calls that the native one takes
// through its management interface, and the packet by which both bring a command to a controller's firmware.
#pragma once

#include <cstddef>

#include "base/bytes.hpp"

enum class MegaraidIoctl : std::uint32_t {
  driver_version = 0x80604D07,
  find_adapter = 0xC0104D05,
  command = 0xC1944D01,
  software_raid_command = 0xC1945201,  ///< the same of the driver for software RAID
};

enum class MegaraidCallback : std::uint64_t {
  driver_version = 16,
  pci_info = 17,
  find_adapter = 18,
  driver_abilities = 22,
  command = 23,
};

/// The adapter with the number that was asked for.
struct Megaraid_Adapter {
  le32 number;
  std::uint8_t bus;
  std::uint8_t device;
  std::uint8_t function;
  std::uint8_t unread1;
  le16 host;  ///< by which the driver knows it in all other questions
  std::uint8_t unread2[6];
};
static_assert(sizeof(Megaraid_Adapter) == 16);

struct Megaraid_PciInfo {
  le16 host;
  std::uint8_t unread1[82];
  le32 domain;
  std::uint8_t unread2[28];
};
static_assert(sizeof(Megaraid_PciInfo) == 116 && offsetof(Megaraid_PciInfo, domain) == 84);

struct Megaraid_DriverVersion {
  char date[32];
  char version[32];
  std::uint8_t unread[32];
};
static_assert(sizeof(Megaraid_DriverVersion) == 96);

struct Megaraid_DriverAbilities {
  std::uint8_t unread1[2];
  std::uint8_t flags;  ///< bit 0: takes commands for NVMe drives; bit 1: serves programs of 64 bits
  std::uint8_t unread2[5];
};
static_assert(sizeof(Megaraid_DriverAbilities) == 8);

/// A command as the firmware takes it. Which buffers it has stands in a list, behind what the kind of command needs.
struct Megaraid_Frame {
  enum Kind : std::uint8_t { logical_scsi = 3, scsi = 4, direct = 5, nvme = 9 };
  enum Flags : std::uint16_t { to_device = 0x08, from_device = 0x10 };
  static constexpr std::uint8_t unfinished = 0xFF;

  std::uint8_t kind;
  std::uint8_t senseLength;
  std::uint8_t status;  ///< the firmware's word: 0 done
  std::uint8_t scsiStatus;
  le16 drive;  ///< SCSI: the number of a logical unit in the upper byte
  std::uint8_t cdbLength;
  std::uint8_t buffers;  ///< how many are in the list
  std::uint8_t unused[8];
  le16 flags;
  le16 timeout;  ///< seconds
  le32 dataLength;
  std::uint8_t rest[104];  ///< one of the structures below, and the list
};
static_assert(sizeof(Megaraid_Frame) == 128 && offsetof(Megaraid_Frame, flags) == 16);

struct Megaraid_ScsiPart {
  le64 senseAddress;
  std::uint8_t cdb[16];
};

struct Megaraid_DirectPart {
  le32 opcode;
  le32 word;  ///< begins the mailbox: what the opcode is about, for example the number of a drive
  std::uint8_t more[8];
};

struct Megaraid_NvmePart {
  le32 dataLength;
};

/// The buffers' list in a frame.
struct Megaraid_FrameBuffer {
  le64 address;
  le32 length;
};

/// What goes with a command for an NVMe drive, in a buffer of its own before the data.
struct Megaraid_NvmeCommand {
  std::uint8_t version;
  std::uint8_t commandLength;
  std::uint8_t completionLength;
  std::uint8_t replyLength;
  std::uint8_t command[128];
  std::uint8_t completion[32];
  std::uint8_t reply[48];
};
static_assert(sizeof(Megaraid_NvmeCommand) == 212);

struct Megaraid_Packet {
  enum Result : std::uint8_t { done = 0, busy = 3 };

  le16 host;
  std::uint8_t unused;
  std::uint8_t result;  ///< what came of the call to the native driver
  le32 listOffset;      ///< within the frame
  le32 buffers;
  le32 senseOffset;  ///< within the frame, of the address
  le32 senseLength;
  Megaraid_Frame frame;
  struct Buffer {
    le64 address;
    le64 length;
  } list[16];
};
static_assert(sizeof(Megaraid_Packet) == 404 && offsetof(Megaraid_Packet, list) == 148);

/// Where things stand in a packet.
constexpr std::size_t megaraid_rest = offsetof(Megaraid_Packet, frame) + offsetof(Megaraid_Frame, rest);
constexpr std::size_t megaraid_buffer(std::size_t number) {
  return offsetof(Megaraid_Packet, list) + number * sizeof(Megaraid_Packet::Buffer);
}
