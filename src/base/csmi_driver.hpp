// The drivers of SAS host bus adapters: the CSMI ioctls of their device nodes, and the records that go with them.
// Frames for the devices behind an adapter also travel through array controllers, wrapped in a controller command.
#pragma once

#include <array>
#include <cstddef>

#include "base/bytes.hpp"

enum class CsmiIoctl : std::uint32_t {
  driver_info = 0xCC770001,
  controller_configuration = 0xCC770002,
  controller_status = 0xCC770003,
  phy_info = 0xCC770014,
  smp_pass_through = 0xCC770017,
  ssp_pass_through = 0xCC770018,
  pause_background_activity = 0xCC770031,
  resume_background_activity = 0xCC770032,
};

using SasAddress = std::array<std::uint8_t, 8>;

/// Begins the record of every ioctl.
struct Csmi_Header {
  le32 controller;
  le32 length;      ///< of the whole record
  le32 returnCode;  ///< 0: done
  le32 timeout;     ///< seconds
  le16 direction;   ///< 1: the record carries data to the device
  le16 padding;
};
static_assert(sizeof(Csmi_Header) == 20);

template <MadeOfBytes Body>
struct Csmi_Record {
  Csmi_Header header;
  Body body;
};

/// Begins a frame that an array controller passes on.
struct Csmi_WrappedHeader {
  le32 headerLength;
  std::uint8_t signature[8];
  le32 timeout;
  le32 controlCode;
  le32 returnCode;
  le32 length;  ///< of what follows
};
static_assert(sizeof(Csmi_WrappedHeader) == 28);

struct Csmi_DriverInfo {
  char name[81];
  char description[81];
  le16 revision[4];  ///< major, minor, build, release
  std::uint8_t unread[6];
};
static_assert(sizeof(Csmi_DriverInfo) == 176 && offsetof(Csmi_DriverInfo, revision) == 162);

struct Csmi_ControllerConfiguration {
  std::uint8_t unread1[16];
  le16 slot;  ///< FFFFh: unknown
  le16 unread2;
  std::uint8_t pciBus;
  std::uint8_t pciDevice;
  std::uint8_t pciFunction;
  std::uint8_t unread3[29];
  char serialNumber[81];
  std::uint8_t unread4;
  le16 firmwareRevision[4];  ///< major, minor, build, release
  le16 biosRevision[4];
  std::uint8_t unread5[30];
};
static_assert(sizeof(Csmi_ControllerConfiguration) == 180 && offsetof(Csmi_ControllerConfiguration, pciBus) == 20 &&
              offsetof(Csmi_ControllerConfiguration, serialNumber) == 52 &&
              offsetof(Csmi_ControllerConfiguration, firmwareRevision) == 134);

struct Csmi_ControllerStatus {
  le32 status;  ///< 1 good, 2 failed, 3 offline, 4 without power
  std::uint8_t unread[32];
};
static_assert(sizeof(Csmi_ControllerStatus) == 36);

struct Csmi_BackgroundActivity {
  SasAddress sasAddress;
  std::uint8_t unused[64];
};
static_assert(sizeof(Csmi_BackgroundActivity) == 72);

/// A phy of an adapter, and what is attached to it.
struct Csmi_Phy {
  std::uint8_t unread1[12];
  SasAddress sasAddress;
  std::uint8_t identifier;
  std::uint8_t unread2[7];
  std::uint8_t port;
  std::uint8_t linkRate;
  std::uint8_t unread3[6];
  std::uint8_t attachedType;  ///< 10h end device, 20h edge expander, 30h fan-out expander
  std::uint8_t unread4[2];
  std::uint8_t attachedProtocols;  ///< 01h SATA, 02h SMP, 04h STP, 08h SSP
  std::uint8_t unread5[8];
  SasAddress attachedSasAddress;
  std::uint8_t unread6[8];
};
static_assert(sizeof(Csmi_Phy) == 64 && offsetof(Csmi_Phy, identifier) == 20 && offsetof(Csmi_Phy, port) == 28 &&
              offsetof(Csmi_Phy, attachedType) == 36 && offsetof(Csmi_Phy, attachedSasAddress) == 48);

struct Csmi_PhyInfo {
  std::uint8_t count;
  std::uint8_t unread[3];
  Csmi_Phy phys[32];
};
static_assert(sizeof(Csmi_PhyInfo) == 2052);

/// A SCSI command for a device, and what came of it. The data follows.
struct Csmi_SspFrame {
  static constexpr std::uint8_t any_port = 0xFF, sense_present = 2;
  static constexpr std::uint32_t from_device = 1, to_device = 2, no_data = 4;
  static constexpr std::size_t wrapped_tail = 4;  ///< unused bytes behind the data of a frame that is passed on

  std::uint8_t phy;
  std::uint8_t port;
  std::uint8_t connectionRate;
  std::uint8_t padding1;
  SasAddress sasAddress;
  std::array<std::uint8_t, 8> lun;
  std::uint8_t cdbLength;
  std::uint8_t padding2[3];
  std::uint8_t cdb[16];
  le32 flags;  ///< which way the data goes
  std::uint8_t unused[24];
  le32 dataLength;
  std::uint8_t connectionStatus;  ///< not 0: no connection to the device
  std::uint8_t sspStatus;         ///< 2: completed; 3 and above: failed on its way, and the SCSI status means nothing
  std::uint8_t padding3[2];
  std::uint8_t dataPresent;
  std::uint8_t scsiStatus;
  be16 responseLength;
  std::uint8_t response[256];
  le32 dataBytes;  ///< how many came
};
static_assert(sizeof(Csmi_SspFrame) == 340 && offsetof(Csmi_SspFrame, lun) == 12 &&
              offsetof(Csmi_SspFrame, cdb) == 24 && offsetof(Csmi_SspFrame, flags) == 40 &&
              offsetof(Csmi_SspFrame, dataLength) == 68 && offsetof(Csmi_SspFrame, connectionStatus) == 72 &&
              offsetof(Csmi_SspFrame, response) == 80);

/// A request to an expander, and its answer.
struct Csmi_SmpFrame {
  std::uint8_t phy;
  std::uint8_t port;
  std::uint8_t connectionRate;
  std::uint8_t padding1;
  SasAddress sasAddress;
  le32 requestLength;
  std::uint8_t frameType;
  std::uint8_t function;
  std::array<std::uint8_t, 2> parameters;
  std::uint8_t request[1016];
  std::uint8_t connectionStatus;  ///< not 0: no connection to the expander
  std::uint8_t padding2[3];
  le32 responseLength;
  std::uint8_t responseType;
  std::uint8_t responseFunction;
  std::array<std::uint8_t, 2> returned;  ///< the function's result first
  std::uint8_t response[1016];
};
static_assert(sizeof(Csmi_SmpFrame) == 2064 && offsetof(Csmi_SmpFrame, requestLength) == 12 &&
              offsetof(Csmi_SmpFrame, request) == 20 && offsetof(Csmi_SmpFrame, connectionStatus) == 1036 &&
              offsetof(Csmi_SmpFrame, responseType) == 1044 && offsetof(Csmi_SmpFrame, response) == 1048);
