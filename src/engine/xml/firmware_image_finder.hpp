// Finds the firmware image for a device in a package. An image's name tells in hexadecimal digits what the image is
// for: its bytes are records of a letter, a text and a zero byte, where t is the type ("ctrl", "disk" or "sep"), i the
// model and v the version. 746469736b0069585931303000764131423200.bin is version A1B2 for drives of the model XY100.
#pragma once

#include <string>
#include <utility>

#include "engine/hal/flash_device.hpp"

namespace KestroComponent {

class FirmwareImageFinder {
 public:
  explicit FirmwareImageFinder(std::string directory) : directory_(std::move(directory)) {}

  /// The path of the image for the device, or nothing. One for its model comes before one for any model. The only image
  /// of a package fits all devices.
  std::string operator[](const hal::FlashDeviceBase& device) const;

  /// Empty when the name doesn't tell it.
  static std::string getImageVersion(const std::string& path);

 private:
  std::string directory_;
};

}  // namespace KestroComponent
