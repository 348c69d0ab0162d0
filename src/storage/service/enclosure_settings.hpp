// What an enclosure keeps: its settings, serial number and memories, read and written by way of its processor. Where
// nothing is known of a record it is an array of bytes, and goes back as it came, with what is to be changed.
#pragma once

#include "storage/command/scsi_commands.hpp"

template <std::size_t Length, std::uint8_t... Block>
using SCSIBytes = SCSIQuery<std::array<std::uint8_t, Length>, Length, Block...>;

using ReadSEPConfigurationMode = SCSIBytes<4, 0x26, 0, 0, 0, 0, 0, 0x11, 0, 4, 0>;
using ReadSEPZoning = SCSIBytes<2, 0x26, 0, 0, 0, 0, 0, 0x11, 0, 2, 0>;

class WriteSEPConfigurationMode : public ScsiCommand {
 public:
  explicit WriteSEPConfigurationMode(std::uint8_t mode)
      : ScsiCommand({0x27, 0, mode, 0, 0, 0, 0x10, 0, 0, 0}, EnTransferType::Out) {}
};
class WriteSEPZoning : public WriteSEPConfigurationMode {
 public:
  explicit WriteSEPZoning(bool zoned) : WriteSEPConfigurationMode(zoned ? 2 : 0) {}
};

using ReadSwitchConfiguration = SCSIBytes<0x160, 0x3C, 1, 1, 0, 0, 0, 0, 0x01, 0x60, 0>;
using ReadChassisSerialNumber = SCSIBytes<32, 0x08, 0, 0, 0x93, 32, 0>;

/// Writes a record, and waits until the device is ready again, as long as that may take. The command succeeds when the
/// device took the record, ready or not.
class EnclosureWrite : public ScsiCommand {
 protected:
  struct Wait {
    unsigned attempts;    ///< how often it is asked
    unsigned pause;       ///< milliseconds between them
    unsigned margin = 0;  ///< before and after them
  };
  EnclosureWrite(std::vector<std::uint8_t> block, host::ConstBytes record, Wait wait)
      : ScsiCommand(std::move(block), EnTransferType::Out), record_(record.begin(), record.end()), wait_(wait) {}

  bool sendCommand(SCSIDevice& device) override;

 private:
  std::vector<std::uint8_t> record_;
  Wait wait_;
};
class WriteSwitchConfiguration : public EnclosureWrite {
 public:
  explicit WriteSwitchConfiguration(const std::array<std::uint8_t, 0x160>& configuration)
      : EnclosureWrite({0x3B, 1, 1, 0, 0, 0, 0, 0x01, 0x60, 0}, configuration, {120, 2000}) {}
};
class WriteChassisSerialNumber : public EnclosureWrite {
 public:
  explicit WriteChassisSerialNumber(const std::array<std::uint8_t, 32>& page)
      : EnclosureWrite({0x0A, 0xE0, 0, 0x93, 32, 0}, page, {59, 500, 500}) {}
};

struct ExpanderAsic {
  std::uint8_t others[20];
  be32 revision;
};
using ReadExpanderAsicRevision = SCSIQuery<ExpanderAsic, 24, 0x3C, 1, 0xD0, 0, 0, 0, 0, 0, 24, 0>;

/// Fills the caller's buffer from the memory of a part. `bufferId` says of which.
class ReadSEPSubComponentNVRAM : public ScsiCommand {
 public:
  ReadSEPSubComponentNVRAM(std::uint8_t bufferId, host::Bytes data);
};

/// Fails, too, when the enclosure's memory doesn't hold the number.
class ReadAutoRevNumber : public ScsiCommand {
 public:
  std::uint8_t number() const { return number_; }

 protected:
  bool sendCommand(SCSIDevice& device) override;

 private:
  std::uint8_t number_ = 0;
};

struct SOBHeader {
  le32 version;
  le32 byteOrder;
  le32 length;  ///< of all that there is, in bytes
};
/// Words that read as little-endian, whichever way the device has them. From version 2 on only the first 1024 bytes are
/// words.
class ReadSOB : public ScsiCommand {
 public:
  const Reply<SOBHeader>& result() const { return reply_; }

 protected:
  bool sendCommand(SCSIDevice& device) override;

 private:
  Reply<SOBHeader> reply_;
};
