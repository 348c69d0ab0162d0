// Brings an image to a device by SCSI commands that have several modes for it. Whoever performs the operation chooses
// the mode, and how long the pieces are:
//
//   OperationReturn result;
//   const ImageTransfer transfer(operation, write_buffer, 7, 32768, result);
//   transfer.run<FlashPhysicalDriveFirmware>(drive, result);
#pragma once

#include <span>

#include "storage/command/device_command_return.hpp"
#include "storage/command/firmware_commands.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/flash/flash_arguments.hpp"

namespace Operations {

using FirmwareMode::defer, FirmwareMode::activate;
constexpr std::uint8_t defer_and_activate = 0xEF;  ///< no mode of a device: it stands for the two above

struct ImageMode {
  std::uint8_t number;
  bool at_once = false;  ///< the image goes in one piece
};

/// The commands that a kind of device takes.
struct ImageCommands {
  const char* name;
  std::string_view mode, piece_size;  ///< arguments
  std::span<const ImageMode> modes;
};

constexpr ImageCommands by_write_buffer(std::span<const ImageMode> modes) {
  return {"SCSI WRITE BUFFER", names::ATTR_NAME_SCSI_WRITE_BUFFER_MODE, names::ATTR_NAME_SCSI_WRITE_TRANSFER_SIZE,
          modes};
}

/// An image in the caller's memory, for operations that take no file. Empty when there is none, and the result tells
/// it.
host::ConstBytes image_in(const Core::DeviceOperation& operation, Core::OperationReturn& result);

class ImageTransfer {
 public:
  /// Without a usual mode the caller has to name one.
  ImageTransfer(const Core::DeviceOperation& operation, const ImageCommands& commands,
                std::optional<std::uint8_t> usual_mode, std::uint32_t usual_piece, Core::OperationReturn& result);

  std::uint8_t mode() const { return mode_; }
  std::uint32_t piece_size() const { return piece_size_; }

  /// What follows the result is handed to each command.
  template <class Command, class... Buffer>
  void run(SCSIDevice& device, Core::OperationReturn& result, Buffer... buffer) const {
    Command download(mode_ == defer_and_activate ? defer : mode_, image_, piece_size_, buffer...);
    if (!download.fits()) result.Fail(names::ATTR_VALUE_STATUS_ARGUMENT_INVALID);
    DeviceCommandReturn::executeCommand(download, device, result);
    if (result && mode_ == defer_and_activate) {
      Common::DebugLogger::Log(2, "Activating firmware %s", commands_.name);
      DeviceCommandReturn::executeCommand(Command(activate, {}, 0, buffer...), device, result);
    }
    Common::DebugLogger::Log(2, result ? "Flash succeeded" : "Flash failed");
  }

 private:
  const ImageCommands& commands_;
  std::uint8_t mode_;
  std::uint32_t piece_size_;
  host::ConstBytes image_;
};

/// Adds a mode to the choice of them, with the arguments that belong to it. The longest ones are in bytes.
void offer_mode(Core::Capability& modes, const ImageCommands& commands, const ImageMode& mode, bool is_usual,
                std::uint32_t usual_piece, std::uint32_t longest_piece, std::uint32_t longest_image);

}  // namespace Operations
