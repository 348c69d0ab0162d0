// The commands by which a drive behind a MegaRAID controller gets an image. drive_flash.cpp decides when, and what
// follows from it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "engine/direct/direct_drive.hpp"
#include "engine/megaraid/controller.hpp"
#include "engine/runtime/component_logger.hpp"
#include "engine/runtime/signals.hpp"

namespace megaraid {

/// How a piece of the image is sent.
struct Way {
  const char* name;
  std::vector<std::uint8_t> (*block)(std::size_t offset, std::size_t length);
  std::size_t largest_image;  ///< which its offsets can reach
  std::size_t unit = 1;       ///< in which they count
};
extern const Way at_once;
extern const Way for_activation;  ///< the only one for NVMe drives
extern const Way by_ata;

class DriveDownload {
 public:
  /// All of them must outlive it.
  DriveDownload(const Controller& controller, const DunmarDrive& drive, std::span<const std::uint8_t> image,
                ComponentLogger& logger)
      : controller_(controller), drive_(drive), image_(image), logger_(logger) {}

  bool fits(const Way& way) const;
  /// Has the controller wait for the image of a SAS or SATA drive.
  Status PrepareForPDFirmwareDownload() const;
  /// Sends the image that the controller waits for.
  Status send_image(const Way& way);
  /// An NVMe drive is offline meanwhile. One that couldn't be brought back has failed, whatever it runs.
  Status DoPDFirmwareDownloadNVMe();

  /// Waits for a drive that changes over. It may not answer its last command, and then only its new version shows that
  /// it took all. Nothing when it stays silent.
  std::optional<bool> runs_new_firmware() const;

  bool has_begun() const { return has_begun_; }            ///< the drive took at least a piece of an image
  bool may_hold_image() const { return may_hold_image_; }  ///< all of it, though it may not have said so
  /// The run was told to end, and the drive gets nothing any more.
  bool is_cancelled() const { return !has_begun_ && StopSignals::last(); }

 private:
  /// Whether the controller comes to wait for the image, or not to wait for it any more.
  bool comes_to_wait(bool waiting, int questions) const;
  Status DoPDFirmwareDownload(const Way& way);
  Status send_piece(const Way& way, std::size_t offset);
  Status activate() const;
  Status sendEnableOfflineCmd(bool offline) const;
  template <class Work>
  Status while_offline(Work&& work) const;
  Status send_logged(const char* name, ScsiCommand& command) const;

  const Controller& controller_;
  const DunmarDrive& drive_;
  const std::span<const std::uint8_t> image_;
  ComponentLogger& logger_;
  bool has_begun_ = false;
  bool may_hold_image_ = false;
};

}  // namespace megaraid
