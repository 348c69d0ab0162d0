// Commands that bring firmware to drives and enclosure processors. Each sends the whole image, in pieces where the
// device wants pieces, and succeeds only when the device took every one of them:
//
//   FlashPhysicalDriveFirmware download(14, image, 32768), activation(15);
//   if (download(drive) && activation(drive)) ...
//
// An image that the command's fields can't carry is refused before anything is sent, and so is an empty one: `fits()`
// tells. The image isn't copied: it must outlive the command.
#pragma once

#include "host/host.hpp"
#include "storage/command/command.hpp"

/// Modes that the SCSI and ATA commands share.
namespace FirmwareMode {
inline constexpr std::uint8_t defer = 14;     ///< the device keeps the image, and runs what it has
inline constexpr std::uint8_t activate = 15;  ///< it runs the image that it kept
}  // namespace FirmwareMode

struct ImagePiece {
  std::size_t offset = 0;
  host::ConstBytes data;
};
/// In the order in which they are sent. Without any, the command refuses to run.
using ImagePieces = std::vector<ImagePiece>;

/// The block of the WRITE BUFFER command that brings the piece.
std::vector<std::uint8_t> write_buffer_block(std::uint8_t mode, std::uint8_t buffer_id, const ImagePiece& piece);

/// To a drive, by SCSI WRITE BUFFER. Modes 4 and 5 send the image at once, 1, 6, 7 and 14 in pieces; 15 activates what
/// mode 14 brought.
class FlashPhysicalDriveFirmware : public ScsiCommand {
 public:
  explicit FlashPhysicalDriveFirmware(std::uint8_t mode, host::ConstBytes image = {}, std::size_t pieceSize = 0,
                                      std::uint8_t bufferId = 0);

  bool fits() const;

 protected:
  bool sendCommand(SCSIDevice& device) override;

 private:
  std::uint8_t mode_;
  std::uint8_t bufferId_;
  ImagePieces pieces_;
};

/// To an enclosure processor, by SCSI WRITE BUFFER. Mode 5 sends the image at once, 1, 7 and 14 in pieces; 15 activates
/// what mode 14 brought, and names no buffer. Threads that flash several processors take turns, piece by piece.
class FlashSESFirmware : public ScsiCommand {
 public:
  /// Added to mode 7 or 14: the image is a text of S-records and goes out in blocks of whole records.
  static constexpr std::uint16_t records = 0x100;

  explicit FlashSESFirmware(std::uint16_t type, host::ConstBytes image = {}, std::size_t pieceSize = 0,
                            std::uint8_t bufferId = 0);

  bool fits() const;
  /// What the processor said besides, when it refused the last piece.
  std::uint32_t addtionalStatus() const { return additionalStatus_; }

 protected:
  bool sendCommand(SCSIDevice& device) override;

 private:
  bool trySendCommand(SCSIDevice& device, const ImagePiece& piece);

  std::uint16_t type_;
  std::uint8_t bufferId_;
  ImagePieces pieces_;
  std::uint32_t additionalStatus_ = 0;
};

/// To a SATA drive, by ATA DOWNLOAD MICROCODE in a SCSI command. Subcommand 7 sends the image at once, 3 and 14 in
/// pieces; 15 activates what 14 brought. The image and its pieces consist of blocks of 512 bytes.
class FlashATAPhysicalDriveFirmware : public ScsiCommand {
 public:
  explicit FlashATAPhysicalDriveFirmware(std::uint8_t subcommand, host::ConstBytes image = {},
                                         std::size_t pieceSize = 0);

  bool fits() const;

 protected:
  bool sendCommand(SCSIDevice& device) override;

 private:
  std::uint8_t subcommand_;
  ImagePieces pieces_;
};

/// To an NVMe drive, which runs it once it is committed. The image and its pieces consist of words of 4 bytes.
class NVMEFirmwareDownload : public NVMECommand {
 public:
  NVMEFirmwareDownload(host::ConstBytes image, std::size_t pieceSize);

  bool fits() const;

 protected:
  bool sendCommand(NVMEDevice& device) override;

 private:
  ImagePieces pieces_;
};

class NVMEFirmwareCommit : public NVMECommand {
 public:
  enum EnFirmwareCommitAction : std::uint8_t {
    replace = 0,
    replaceAndActivateOnReset = 1,
    activateOnReset = 2,
    activateWithoutReset = 3
  };

  /// Slot 0 leaves the choice to the drive.
  NVMEFirmwareCommit(EnFirmwareCommitAction action, std::uint8_t slot, std::uint32_t timeoutSeconds);
};
