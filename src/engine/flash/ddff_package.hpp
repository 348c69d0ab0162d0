// Builds the package from which a KestroArray controller installs firmware on one of its drives. It names the drive and
// the version, and holds the image and the SCSI commands that send it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "engine/hal/flash_device.hpp"
#include "engine/runtime/exception.hpp"

namespace KestroComponent {

class DDFFPackage {
 public:
  FW_EXCEPTION(InvalidStringLengthException, RuntimeExceptionBase, "Received a string with an invalid length");
  FW_EXCEPTION(EmptyStringException, RuntimeExceptionBase, "Received an empty string");
  FW_EXCEPTION(DDFFOverflowException, RuntimeExceptionBase, "Failed attempt to write past Zephal command data");

  struct Order {
    std::string component;  ///< the name of the package that brings the firmware
    std::string version;
    hal::DeviceCommands::ConstBytes image;
    int mode;                ///< of WRITE BUFFER
    bool immediate;          ///< the firmware is to run at once
    std::size_t tableLimit;  ///< what the controller takes before the image
  };

  /// Reads what it needs to know of the drive. Throws when no package can be made of that.
  DDFFPackage(const hal::FlashDevice::Disk& disk, const Order& order);

  const std::vector<std::uint8_t>& get() const { return package_; }
  /// The mode that the program uses. It isn't the one in the order when the program would have been too long.
  int wbMode() const { return mode_; }
  /// All fields but the image, in lines for the log.
  std::string dump() const;

 private:
  int mode_;
  std::vector<std::uint8_t> package_;
};

}  // namespace KestroComponent
