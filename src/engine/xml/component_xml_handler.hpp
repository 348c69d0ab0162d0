// The package's description, the file CP*.xml: what the package is called, which version it holds, for which devices.
#pragma once

#include <string>
#include <string_view>

#include "engine/hal/flash_device.hpp"
#include "engine/xml/xml_handler_base.hpp"

namespace KestroComponent {

class ComponentXmlHandler : public Xml::XmlHandlerBase {
 public:
  /// Each of these elements names one device model: "sw_key/name" is the model, "sw_key/sw_key_expectedpath" what kind
  /// of device it is.
  static constexpr std::string_view xmlPathToTargetModels = "sw_keys/sw_keys_and";

  /// Whether the file describes a package, well or badly, and isn't a document of another kind.
  static bool is_description(const std::string& path);

  std::string getFilename() const { return root_.getElementValue("filename"); }
  /// Such as "firmware:sd:SAS".
  std::string getType() const;
  /// A language as "en". Empty when there is no name in it.
  std::string getName(const std::string& language) const;
  std::string getAltName(const std::string& language) const;
  std::string getVersion() const { return root_.getAttributeValue("version/value"); }
  /// The version in the name of the directory's image for the device; without any, that of the package.
  std::string getVersion(const hal::FlashDeviceBase& device, const std::string& directory) const;
  /// The image for drives that the engine's tree of devices doesn't know. Empty when the package has none.
  std::string getFirmwareImageName() const;

 private:
  void check() const override;
};

}  // namespace KestroComponent
