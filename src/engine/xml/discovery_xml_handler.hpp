// The discovery file: what a package could flash on this system, for the update manager. A selection file is made from
// it.
#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "engine/direct/direct_drive.hpp"
#include "engine/hal/flash_device.hpp"
#include "engine/xml/component_xml_handler.hpp"
#include "engine/xml/selection_xml_handler.hpp"

namespace KestroComponent {

/// The package's description and the devices of the tree must outlive this object.
class DiscoveryXmlHandler {
 public:
  FW_EXCEPTION(ComponentXmlHandlerMissingTagException, RuntimeExceptionBase,
               "A required tag in the component XML is missing");
  FW_EXCEPTION(InvalidFirmwareDirectoryException, RuntimeExceptionBase, "The directory of firmware images has no name");

  explicit DiscoveryXmlHandler(const ComponentXmlHandler& component);

  /// Whether to tell where devices sit, and their serial numbers.
  void setZcommanline(bool wanted) { locations_ = wanted; }
  void addDevices(const hal::FlashDevices& devices) { devices_.insert(devices.begin(), devices.end()); }
  /// Takes DunmarDrive and PelloxDrive.
  template <class Drive>
  void addDrives(const std::vector<Drive>& drives) {
    for (const Drive& drive : drives) drives_.push_back(std::make_shared<Drive>(drive));
  }
  /// A folder of images, whose names tell the version that each device would get. The first one decides. Without any,
  /// all get the package's.
  void addDirectory(const std::string& directory);
  void addOption(std::string name, std::string value) { options_.push_back({std::move(name), std::move(value)}); }

  /// The file's text.
  std::string generate() const;

 private:
  struct Entry;

  Entry describe(const hal::FlashDeviceBase& device) const;
  Entry describe(const DirectDrive& drive) const;

  const ComponentXmlHandler& component_;
  bool locations_ = false;
  hal::FlashDevices devices_;
  std::vector<std::shared_ptr<const DirectDrive>> drives_;
  std::string directory_;
  std::vector<UserOption> options_;
};

}  // namespace KestroComponent
