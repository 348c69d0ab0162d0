// Builds the package from which a KestroArray controller installs firmware on one of its drives. It names the drive and
// the version, and holds the image and the SCSI commands that send it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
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
  std::string dump() const { return dump(package_); }
  /// The same for any package, and for the status and request that a controller tells of one. What is wrong with the
  /// bytes stands in the last line.
  static std::string dump(std::span<const std::uint8_t> bytes);

  enum class Difference { none, first_is_empty, second_is_empty, some };
  /// What the controller writes into a package, its date and the checksums over them don't count. When one of the two
  /// begins with the status, the other's header doesn't either.
  static Difference diff(std::span<const std::uint8_t> first, std::span<const std::uint8_t> second);
  bool operator==(const DDFFPackage& other) const { return diff(package_, other.package_) == Difference::none; }

 private:
  int mode_;
  std::vector<std::uint8_t> package_;
};

}  // namespace KestroComponent
