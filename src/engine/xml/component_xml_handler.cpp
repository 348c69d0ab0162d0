/*
 * Looks up the fields of a package's description in the tree under root_ and checks that the
 * required ones are filled. The getters and check share the path constants, so they look in the
 * same places. is_description works apart from that: it parses a file with a small handler of its
 * own.
 */
#include "engine/xml/component_xml_handler.hpp"

#include <cstddef>
#include <vector>

#include "engine/runtime/extensions.hpp"
#include "engine/xml/firmware_image_finder.hpp"

namespace KestroComponent {
namespace {

using Xml::XmlHandlerElement;

constexpr std::string_view type_path = "/sw_keys/sw_keys_and/sw_key/sw_key_expectedpath";
constexpr std::string_view name_path = "/name/name_xlate";
constexpr std::string_view alt_name_path = "/alt_name/alt_name_xlate";

std::vector<std::string> translations(const XmlHandlerElement& root, std::string_view path,
                                      const std::string& language) {
  std::vector<std::string> texts;
  // Elements with the same path are told apart by their index; the first index without one ends
  // the walk.
  for (std::size_t i = 0; root.hasElement(path, i); ++i)
    if (const XmlHandlerElement& each = root.getElement(path, i); each["lang"] == language)
      texts.push_back(each.getValue());
  return texts;
}

std::string translation(const XmlHandlerElement& root, std::string_view path, const std::string& language) {
  const auto texts = translations(root, path, language);
  // The first translation wins, and a language that isn't there gives an empty text.
  return texts.empty() ? std::string() : texts.front();
}

}  // namespace

bool ComponentXmlHandler::is_description(const std::string& path) try {
  // Its check demands nothing, so an incomplete description is judged by the two elements below
  // alone.
  struct : XmlHandlerBase {
    void check() const override {}
  } document;
  document.parseFile(path);
  // The root's own name is free, but no other file tells the package's program or the models that it fits.
  return document.getNode("").hasElement("filename") || document.getNode("").hasElement("sw_keys");
} catch (const std::exception&) {
  // A file whose parsing throws counts as no description, so the caller gets an answer and not an
  // exception.
  return false;
}

std::string ComponentXmlHandler::getType() const { return root_.getElementValue(type_path); }

std::string ComponentXmlHandler::getName(const std::string& language) const {
  return translation(root_, name_path, language);
}

std::string ComponentXmlHandler::getAltName(const std::string& language) const {
  return translation(root_, alt_name_path, language);
}

std::string ComponentXmlHandler::getVersion(const hal::FlashDeviceBase& device, const std::string& directory) const {
  const std::string version = FirmwareImageFinder::getImageVersion(FirmwareImageFinder(directory)[device]);
  // The version of the image found for the device goes first; the description's own stands in when
  // that is empty.
  return version.empty() ? getVersion() : version;
}

std::string ComponentXmlHandler::getFirmwareImageName() const {
  return root_.getElementValue("payload/Devices/Device/FirmwareImages/FileName");
}

void ComponentXmlHandler::check() const {
  // Throws at the first empty text, so the exception names one place even if several are wrong.
  const auto require = [](const std::string& text, std::string_view where, const char* what = "Element Value At: ") {
    if (text.empty()) throw InvalidOrMissingTagException() << what << where;
  };
  const auto require_english = [&](std::string_view path) {
    // One English text that isn't empty is enough. The separator has to be empty: with another,
    // two empty texts would join into something that passes.
    require(Extensions::Container::join(translations(root_, path, "en"), ""), path);
  };

  require(root_("/filename"), "/filename");
  require(root_(type_path), type_path);
  // With no model listed, this loop demands nothing.
  for (std::size_t i = 0; root_.hasElement(xmlPathToTargetModels, i); ++i) {
    const XmlHandlerElement& model = root_.getElement(xmlPathToTargetModels, i);
    require(model["sw_key/name"], "sw_keys/sw_keys_and/sw_key", "Attribute 'name' at: ");
    require(model("sw_key/sw_key_expectedpath"), type_path);
  }
  require_english(name_path);
  require_english(alt_name_path);
  // Square brackets read an attribute here, where the parentheses above read an element's value.
  require(root_["/version/value"], "/version/value", "Attribute Value At: ");
}

}  // namespace KestroComponent
