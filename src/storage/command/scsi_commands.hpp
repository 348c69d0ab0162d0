// SCSI commands. Those that read something from a device are a row each: what the reply holds, how many bytes are asked
// for, and the command block. Only the members that someone reads have a name; the rest of a reply is in its bytes().
#pragma once

#include <array>
#include <bitset>
#include <map>

#include "storage/command/command.hpp"

template <MadeOfBytes Record, std::size_t Length, std::uint8_t... Block>
class SCSIQuery : public Query<ScsiCommand, Record> {
  static_assert(sizeof...(Block) == 6 || sizeof...(Block) == 10 || sizeof...(Block) == 16);

 public:
  SCSIQuery() : Query<ScsiCommand, Record>(Length, std::vector<std::uint8_t>{Block...}) {}
};

// Who a device is.

struct StandardInquiry {
  std::uint8_t type;  ///< 0: a disk that is there
  std::uint8_t removable;
  std::uint8_t version;
  std::uint8_t flags[5];
  char vendor[8];
  char product[16];
  char revision[4];
};
template <>
inline constexpr std::size_t leastReply<StandardInquiry> = sizeof(StandardInquiry);
using SCSIIdentify = SCSIQuery<StandardInquiry, 96, 0x12, 0, 0, 0, 96, 0>;

struct VPDPageHeader {
  std::uint8_t type;
  std::uint8_t page;
  be16 length;  ///< of what follows
};
/// A page that ends before it says is asked for again, and then counts as it is: some devices tell a wrong length.
template <std::uint8_t Page, MadeOfBytes Record, std::uint8_t Length>
class SCSIReadVPDPage : public SCSIQuery<Record, Length, 0x12, 1, Page, 0, Length, 0> {
  using Question = SCSIQuery<Record, Length, 0x12, 1, Page, 0, Length, 0>;

 protected:
  bool sendCommand(SCSIDevice& device) override {
    if (!Question::sendCommand(device)) return false;
    const std::size_t told = sizeof(VPDPageHeader) + record_at<VPDPageHeader>(this->result().bytes()).length,
                      missing = this->Request().rest;
    return missing == 0 || told + missing <= Length || Question::sendCommand(device);
  }
};

/// The pages that a device has.
class SupportedVPDPages : public SCSIReadVPDPage<0x00, VPDPageHeader, 96> {
 public:
  std::bitset<256> pages() const;
};

class VPDPage80 : public SCSIReadVPDPage<0x80, VPDPageHeader, 255> {
 public:
  std::string serialNumber() const;
};

/// How the device and its ports are called.
class VPDPage83 : public SCSIReadVPDPage<0x83, VPDPageHeader, 157> {
 public:
  struct IdentifierData {
    std::uint8_t codeSet;
    std::uint8_t type;
    std::span<const std::uint8_t> identifier;  ///< within the command
  };
  static constexpr std::uint8_t binary = 1, ascii = 2, utf8 = 3;                   // code sets
  static constexpr std::uint8_t vendorSpecific = 0, eui64 = 2, naa = 3, name = 8;  // types

  std::vector<IdentifierData> identifiers() const;
};

/// Succeeds only when the volume has an identifier.
class VolumeIdentification : public VPDPage83 {
 public:
  // Within the command.
  std::span<const std::uint8_t> identifier() const;                ///< 16 bytes
  std::span<const std::uint8_t> vendorSpecificIdentifier() const;  ///< 4 bytes; empty when there is none

 protected:
  bool sendCommand(SCSIDevice& device) override { return VPDPage83::sendCommand(device) && !identifier().empty(); }
};

struct ExtendedInquiry {
  VPDPageHeader header;
  std::uint8_t activation;  ///< in the upper two bits: 1 new firmware runs at once, 2 after a reset
};
using VPDPage86 = SCSIReadVPDPage<0x86, ExtendedInquiry, 64>;

struct BlockDeviceCharacteristics {
  VPDPageHeader header;
  be16 rotationRate;  ///< 1: a solid-state drive
};
using VPDPageB1 = SCSIReadVPDPage<0xB1, BlockDeviceCharacteristics, 64>;

struct SanitizePage {
  VPDPageHeader header;
  std::uint8_t others1[24];
  be16 overwriteTime;
  be16 blockEraseTime;
  be16 cryptoEraseTime;
  std::uint8_t others2[8];
  std::uint8_t supported;  ///< bit 1 overwrite, 2 block erase, 3 crypto erase
  std::uint8_t others3[3];
  std::uint8_t overwriteUnrestricted;  ///< bit 0, as in the next two
  std::uint8_t blockEraseUnrestricted;
  std::uint8_t cryptoEraseUnrestricted;
};
using VPDPageD0 = SCSIReadVPDPage<0xD0, SanitizePage, 60>;

/// MODE SENSE, without descriptors of blocks. The header of the reply has eight bytes.
template <std::uint8_t Page, MadeOfBytes Record, std::uint16_t Length, std::uint8_t Subpage = 0>
using SCSIModeSense = SCSIQuery<Record, Length, 0x5A, 8, Page, Subpage, 0, 0, 0, (Length >> 8), (Length & 0xFF), 0>;

struct RigidDiskGeometry {
  std::uint8_t header[8];
  std::uint8_t page;  ///< in the low six bits
  std::uint8_t others[19];
  be16 rotationRate;
};
using RigidDiskGeometryModePage = SCSIModeSense<0x04, RigidDiskGeometry, 32>;

struct ModeHeader {
  be16 length;  ///< of what follows these two bytes
  std::uint8_t medium;
  std::uint8_t deviceSpecific;
  std::uint8_t others[2];
  be16 blockDescriptorLength;
};
/// All mode pages of a device. It fails when the device names a length that can't be.
class ModeSense10 : public SCSIQuery<ModeHeader, 0xFC00, 0x5A, 0, 0x3F, 0, 0, 0, 0, 0xFC, 0, 0> {
 public:
  using Bytes = std::span<const std::uint8_t>;  ///< within the command

  /// What stands before the pages: the header with the descriptors of blocks. Empty without pages.
  Bytes header() const;
  /// By their codes, each with its own two bytes of code and length. Of several with the same code the last counts.
  std::map<std::uint8_t, Bytes> pages() const;

 protected:
  bool sendCommand(SCSIDevice& device) override { return SCSIQuery::sendCommand(device) && !header().empty(); }
};

struct Capacity10 {
  be32 lastBlock;  ///< all ones: too many for this command
  be32 blockSize;
};
using SCSIReadCapacity10 = SCSIQuery<Capacity10, 8, 0x25, 0, 0, 0, 0, 0, 0, 0, 0, 0>;
struct Capacity16 {
  be64 lastBlock;
  be32 blockSize;
};
using SCSIReadCapacity16 = SCSIQuery<Capacity16, 32, 0x9E, 0x10, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 32, 0, 0>;

// How a drive is.

class TestUnitReady : public ScsiCommand {
 public:
  TestUnitReady() : ScsiCommand({0, 0, 0, 0, 0, 0}) {}
};

struct LogPageHeader {
  std::uint8_t page;
  std::uint8_t subpage;
  be16 length;  ///< of what follows
};
inline constexpr std::uint8_t cumulative = 0x40;  ///< of the values that a page can hold, those since ever

/// LOG SENSE. `Wanted` is the length that the drive is told, at times more than is read.
template <std::uint8_t Page, MadeOfBytes Record, std::uint16_t Length, std::uint16_t Wanted = Length,
          std::uint8_t FirstParameter = 0>
using SCSIReadLogPage =
    SCSIQuery<Record, Length, 0x4D, 0, Page, 0, 0, 0, FirstParameter, (Wanted >> 8), (Wanted & 0xFF), 0>;

std::bitset<256> pagesListedIn(const Reply<LogPageHeader>& page);
template <std::uint8_t Page, std::uint16_t Length>
class SupportedLogPages : public SCSIReadLogPage<Page, LogPageHeader, Length> {
 public:
  std::bitset<256> pages() const { return pagesListedIn(this->result()); }
};
using ReadSupportedLogPages = SupportedLogPages<0x00, 256>;
using ReadNVMESupportedLogPages = SupportedLogPages<cumulative, 512>;  ///< of an NVMe drive that takes SCSI commands

struct SolidStateMediaPage {
  std::uint8_t others[11];
  std::uint8_t percentUsed;
};
using ReadSSMLogPage = SCSIReadLogPage<cumulative | 0x11, SolidStateMediaPage, 12, 256>;

struct BackgroundScanPage {
  std::uint8_t others[8];
  be32 powerOnMinutes;
};
using ReadPDLogPage = SCSIReadLogPage<cumulative | 0x15, BackgroundScanPage, 20>;

struct WearPage {
  std::uint8_t others1[18];
  be16 powerOnHours;
  std::uint8_t others2[6];
  be16 hundredthsOfPercentUsed;
  be16 logFull;  ///< all ones: it is
};
using ReadWLLPage = SCSIReadLogPage<cumulative | 0x36, WearPage, 260, 4096>;

struct InformationalExceptions {
  std::uint8_t others[8];
  std::uint8_t asc;
  std::uint8_t ascq;
};
using ReadWLLSmartPageParam0 = SCSIReadLogPage<cumulative | 0x2F, InformationalExceptions, 16>;
struct PowerCycles {
  std::uint8_t others[8];
  be32 count;
};
using ReadWLLSmartPageParam4 = SCSIReadLogPage<cumulative | 0x2F, PowerCycles, 12, 256, 4>;

/// Asks how a device is. The answer is never taken from the cache.
template <std::uint8_t Length>
class SCSIRequestSense : public SCSIQuery<std::uint8_t, Length, 0x03, 0, 0, 0, Length, 0> {
 public:
  SCSIRequestSense() {
    this->NoCache(true);
    this->PassThrough(true);
  }
  SenseData sense() const { return SenseData::parse(this->result().bytes()); }
};

struct OperationCodeSupport {
  std::uint8_t reserved;
  std::uint8_t support;  ///< 3 in the low three bits: as the standard has it
  be16 length;
  std::uint8_t usage[12];  ///< which bits of the command block the device heeds
};
/// Whether a device has a command with this service action. The answer is never taken from the cache.
class SCSIReportSupportedOpCodes : public Query<ScsiCommand, OperationCodeSupport> {
 public:
  SCSIReportSupportedOpCodes(std::uint8_t opcode, std::uint8_t serviceAction);
};

/// A block that tells the length of the data that goes with it. More data than it can tell of isn't sent.
class SCSIParameters : public ScsiCommand {
 protected:
  /// The block's first four bytes. The data is lent.
  SCSIParameters(const std::array<std::uint8_t, 4>& beginning, host::ConstBytes data);
};

/// Settings of a device, made of mode pages unless it is an old one. Saved ones outlast a reset.
class SCSIModeSelect : public SCSIParameters {
 public:
  SCSIModeSelect(host::ConstBytes data, bool hasPages, bool save)
      : SCSIParameters({0x55, static_cast<std::uint8_t>(hasPages << 4 | save)}, data) {}
};
class ModeSelect6 : public ScsiCommand {
 public:
  explicit ModeSelect6(host::ConstBytes data);
};

/// Sets what a device counts: by the data, or with a page, for which no data is sent, all that the page has.
class SCSILogSelect : public SCSIParameters {
 public:
  struct Options {
    std::uint8_t page = 0, subpage = 0;
    std::uint8_t values = 0;  ///< 0 thresholds, 1 counters; 2 and 3 the defaults of both
    bool reset = false, save = false;
  };
  SCSILogSelect(host::ConstBytes data, const Options& options);
};

/// Makes a drive erase ALL THAT IT HOLDS, for good. The drive answers at once and goes on by itself. Should it fail, it
/// does nothing else until it is erased after all; only one that was erased unrestricted can be let go.
class SCSISanitize : public SCSIParameters {
 public:
  enum Method : std::uint8_t { overwrite = 1, block_erase = 2, crypto_erase = 3 };
  SCSISanitize(Method method, bool unrestricted);

 private:
  static host::ConstBytes parameters(Method method);
};

/// Lets a drive go whose sanitize operation failed. It erases nothing.
class SCSIExitSanitizeFailure : public ScsiCommand {
 public:
  SCSIExitSanitizeFailure() : ScsiCommand({0x48, 0x80 | 0x1F, 0, 0, 0, 0, 0, 0, 0, 0}) {}
};

/// Has a controller look for its devices.
class CISSScan : public ScsiCommand {
 public:
  CISSScan() : ScsiCommand({2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, EnTransferType::Message) {}
};

// Blocks from any address on. Both fail unless the caller's buffer holds whole blocks.
class SCSIReadBlocks : public ScsiCommand {
 public:
  SCSIReadBlocks(std::uint64_t lba, host::Bytes data, std::uint16_t blockSize);
};
class SCSIWriteBlocks : public ScsiCommand {
 public:
  SCSIWriteBlocks(std::uint64_t lba, host::ConstBytes data, std::uint16_t blockSize);
};
