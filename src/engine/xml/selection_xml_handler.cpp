#include "engine/xml/selection_xml_handler.hpp"

#include "engine/direct/direct_drive.hpp"

namespace KestroComponent {
namespace {

using Xml::XmlHandlerElement;

constexpr std::string_view action = "fw_item/action/value";
constexpr std::string_view takes_effect = "fw_item/takes_effect/value";
constexpr std::string_view tree_device;  ///< the kind of devices that the engine's tree knows

bool is_time(const std::string& text) { return text == "immediate" || text == "deferred"; }

std::string_view kind_of(std::string_view id) {
  for (const std::string_view kind : {DunmarDrive::kind, PelloxDrive::kind})
    if (id.starts_with(kind)) return kind;
  return tree_device;
}

}  // namespace

void UserOption::generate(XmlHandlerElement& parent) const {
  parent.addElement("user_option").addAttribute("name", Xml::escaped(name)).addAttribute("value", Xml::escaped(value));
}

std::vector<UserOption> SelectionXmlHandler::getOptions() const {
  std::vector<UserOption> options;
  for (const XmlHandlerElement& option : root_.getElement(UserOption::xmlPathToUserOptions).getElements())
    options.push_back({option["name"], option["value"]});
  return options;
}

hal::FlashDevices SelectionXmlHandler::filter(const hal::FlashDevices& candidates) const {
  using FlashType = hal::FlashDeviceBase::FlashType;
  hal::FlashDevices selected;
  for_each_selected(tree_device, [&](const XmlHandlerElement& entry, const std::string& id) {
    const auto is_named = [&](const hal::FlashDeviceBase* device) {
      const std::string own = Xml::legible(device->getID());
      return own == id || own == "F" + id;  // the controller AC:1 is called FAC:1 while it doesn't answer
    };
    hal::FlashDevices named;  // identities that differ in control characters only look the same in a file
    std::ranges::copy_if(candidates, std::inserter(named, named.end()), is_named);
    if (named.size() != 1) return named.size();
    const bool immediate = entry.getAttributeValue(takes_effect) == "immediate";
    (*named.begin())->setFlashType(immediate ? FlashType::ndu : FlashType::deferred, false);
    selected.merge(named);
    return std::size_t{1};
  });
  return selected;
}

void SelectionXmlHandler::for_each_selected(std::string_view kind, const Select& select) const {
  for (const XmlHandlerElement& entry : root_.getElement("devices").getElements()) {
    const std::string& id = entry["id"];
    if (kind_of(id) != kind || entry.getAttributeValue(action) == "skip") continue;
    const std::size_t named = select(entry, id);
    if (named > 1) throw MissingSelectionDeviceException() << "More than one device looks like " << id;
    if (named == 1) continue;
    const auto reason = std::ranges::find_if(reasons, [&](const auto& each) { return Xml::legible(each.first) == id; });
    throw MissingSelectionDeviceException()
        << "Could not find device " << id << (reason == reasons.end() ? "" : "\n" + reason->second);
  }
}

void SelectionXmlHandler::check() const {
  const auto require = [](const XmlHandlerElement& element, std::string_view path, const char* problem) {
    if (!element.hasAttribute(path)) throw InvalidOrMissingTagException() << problem;
  };
  if (!root_.hasElement("devices")) throw InvalidOrMissingTagException() << "Missing device list element";
  require(root_, "takes_effect/value", "Missing attribute for global firmware takes_effect");
  if (const std::string& time = root_["takes_effect/value"]; !is_time(time))
    throw InvalidOrMissingTagException() << "Invalid attribute value <" << time << "> <takes_effect> attribute";
  for (const XmlHandlerElement& entry : root_.getElement("devices").getElements()) {
    require(entry, "id", "Missing attribute for device ID");
    require(entry, action, "Missing attribute for device action");
    require(entry, takes_effect, "Missing attribute for device firmware takes_effect");
    if (const std::string time = entry.getAttributeValue(takes_effect); !is_time(time))
      throw InvalidOrMissingTagException()
          << "Invalid attribute value <" << time << ">for device " << entry["id"] << " <takes_effect>";
  }
}

}  // namespace KestroComponent
