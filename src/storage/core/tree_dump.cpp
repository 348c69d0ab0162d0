#include "storage/core/tree_dump.hpp"

#include <algorithm>
#include <cctype>

#include "base/local_time.hpp"
#include "storage/core/device_operation.hpp"
#include "storage/core/module.hpp"
#include "storage/core/relatives.hpp"

namespace Core {

namespace {

std::string xml_attributes(const AttributeSource& source) {
  std::string text;
  for (const auto& [name, value] : source.attributes()) text += " " + name + "=\"" + value.toString() + "\"";
  return text;
}

std::string xml_of(const Capability& capability) {
  const std::string type(capability.type());
  std::string text = "<" + type + xml_attributes(capability) + ">\n";
  for (const Capability& child : capability.children()) text += xml_of(child);
  return text + "</" + type + ">\n";
}

std::string without(std::string text, std::string_view part) {
  for (std::size_t at = 0; (at = text.find(part, at)) != text.npos;) text.erase(at, part.size());
  return text;
}

/// "OPERATION_READ_PORT_INFO" without its prefix becomes "Read Port Info".
std::string readableText(std::string_view text) {
  std::string readable;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const auto character = static_cast<unsigned char>(text[i] == '_' ? ' ' : text[i]);
    if (i > 0 && !std::isprint(character)) break;
    const bool begins_word = i > 1 && readable.back() == ' ';
    const int shown = i == 0 ? std::toupper(character) : begins_word ? character : std::tolower(character);
    readable += static_cast<char>(shown);
  }
  return readable;
}

std::string TranslateOperation(std::string_view name) { return readableText(without(std::string(name), "OPERATION_")); }

std::string escaped(std::string_view text) {
  std::string safe;
  for (const char c : text) {
    switch (c) {
      case '&': safe += "&amp;"; break;
      case '<': safe += "&lt;"; break;
      case '>': safe += "&gt;"; break;
      case '"': safe += "&quot;"; break;
      case '\'': safe += "&#x27;"; break;
      case '/': safe += "&#x2F;"; break;
      case '%': safe += "&#x25;"; break;
      case '|': safe += "&#x7C;"; break;
      default: safe += c;
    }
  }
  return safe;
}

/// ATTR_VALUE_STATUS_OK of ATTR_NAME_STATUS is "Ok". Other values are shown as they are.
std::string TranslateValue(std::string_view attribute, const std::string& value) {
  const std::string prefix = "ATTR_VALUE_" + without(std::string(attribute), "ATTR_NAME_") + "_";
  const std::string text = escaped(value);
  return text.find(prefix) == text.npos ? text : readableText(without(text, prefix));
}

std::string TranslateValue(std::string_view attribute, const AttributeValue& value) {
  const auto list = value.get<std::vector<AttributeValue>>();
  if (list.empty()) return TranslateValue(attribute, value.toString());
  std::string text;
  for (const AttributeValue& each : list)
    text += (text.empty() ? "" : ", ") + TranslateValue(attribute, each.toString());
  return text;
}

std::string DumpOperationsAvailAndNot(Device& device, const std::string& heading) {
  std::string text;
  if (auto offered = device.operations(); !offered.empty()) {
    std::ranges::sort(offered);
    text += "\n\t" + heading + std::string(device.type()) + " Supported Operations\n\t" + std::string(50, '-') + "\n";
    for (const std::string_view name : offered) {
      text += "\t\t" + TranslateOperation(name) + "\n";
      const std::string arguments = device.getOperation(name)->getCapability(device).getCapsTree(3);
      if (!arguments.empty()) text += "\t\t" + std::string(63, '.') + "\n" + arguments + "\n";
    }
    text += "\n";
  }
  if (const auto& refused = device.unavailableOperationReasons(); !refused.empty()) {
    text += "\tUnsupported Operations\n\t" + std::string(50, '-') + "\n";
    for (const auto& [name, reason] : refused) {
      constexpr std::string_view why = names::ATTR_NAME_UNAVAILABLE_REASON;
      text += "\t\t" + TranslateOperation(name) + " :\t" + TranslateValue(why, reason.getValueFor(why)) + "\n";
      const std::string& comment = reason.getValueFor(names::ATTR_NAME_UNAVAILABLE_REASON_COMMENT);
      if (!comment.empty()) text += "\t\t\tComment: " + comment + "\n";
    }
    text += "\n\n";
  }
  return text;
}

constexpr const char* double_line = " \n================================================================\n\n";

/// `name` and `slot` are those of the device at the top.
std::string PrintAttributes(Device& device, const std::string& name, const std::string& slot,
                            const std::string& label) {
  std::string text;
  for (const auto& [attribute, value] : device.attributes())
    text += "\t" + readableText(without(attribute, "ATTR_NAME_")) + " : " + TranslateValue(attribute, value) + "\n";
  text += "\n" + DumpOperationsAvailAndNot(device, name + " " + slot + " " + label + " Device: ") + "\n";
  if (const auto associations = device.associations(); !associations.empty()) {
    text += "\tDevice Associations\n\t" + std::string(38, '-') + "\n";
    for (const std::string& association : associations) {
      text += "\t\t" + readableText(without(association, "ASSOCIATION_")) + "\n";
      for (const auto& other : device.getAssociation(association)) text += "\t\t\t" + other->toString() + "\n";
    }
    text += "\n";
  }
  text += "\n";
  for (const auto& child : device.children())
    text += label + ": " + name + " Slot " + slot + "\tDevice: " + std::string(child->type()) + double_line +
            PrintAttributes(*child, name, slot, "Controller");
  return text + "\n";
}

std::string DumpServer(Device& server) {
  const std::string& name = server.getValueFor(names::ATTR_NAME_PRODUCT_NAME);
  return "Server:    " + name + double_line + "Server Attributes\n" + std::string(21, '-') + "\n" +
         PrintAttributes(server, name, "", "Server") + "\n\n";
}

std::string DumpController(Device& controller) {
  const std::string& name = controller.getValueFor(names::ATTR_NAME_MARKETING_NAME);
  const std::string& slot = controller.getValueFor(names::ATTR_NAME_SLOT);
  const std::string heading = "Controller:    " + name + "\tSlot:" + slot;
  return "\n" + std::string(80, '=') + "\n" + heading + "\n\nController Attributes\n" + std::string(47, '-') + "\n" +
         PrintAttributes(controller, name, slot, "Controller") + DumpOperationsAvailAndNot(controller, heading);
}

}  // namespace

void DumpXML(Device& device, Common::OutputStream& stream) {
  const std::string type(device.type());
  std::string text = "<" + type + ">\n";
  for (const auto& [name, value] : device.attributes())
    text += "<Attribute " + name + "=\"" + value.toString() + "\" />\n";
  for (const std::string_view name : device.operations()) {
    text += "<Operation Name=\"" + std::string(name) + "\">";
    const Capability arguments = device.getOperation(name)->getCapability(device);
    if (!arguments.children().empty()) text += xml_of(arguments);
    text += "</Operation>\n";
  }
  for (const auto& [name, reason] : device.unavailableOperationReasons())
    text += "<UnavailableOperation " + xml_attributes(reason) + "/>\n";
  for (const std::string& association : device.associations()) {
    text += "<Association name=\"" + association + "\">";
    for (const auto& other : device.getAssociation(association))
      text += "<device ATTR_NAME_UNIQUE_ID=\"" + other->toString() + "\" />\n";
    text += "</Association>\n";
  }
  stream.Accept(text);
  for (const auto& child : device.children()) DumpXML(*child, stream);
  stream.Accept("</" + type + ">\n");
}

std::string DumpOperations(Device& root) {
  namespace Module = Interface::VantleMod;
  constexpr struct {
    std::string_view type;
    std::string (*dump)(Device&);
  } sections[] = {{names::ATTR_VALUE_TYPE_SERVER, DumpServer},
                  {names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER, DumpController},
                  {names::ATTR_VALUE_TYPE_HBA, DumpController}};
  const auto held = root.lock();
  root.Reenumerate();
  std::string text = "Date captured: " + local_time_text("%a %b %e %H:%M:%S %Y\n\n");
  text += "VANTLEAPI Version: " + std::string(Module::Version) + "-" + std::string(Module::SCMRevision) + " " +
          std::string(Module::BuildDate) + "\n\n\n";
  const auto devices = findDown<Device>(root);
  for (const auto& [type, dump] : sections)
    for (const auto& device : devices)
      if (device->type() == type) text += dump(*device);
  return text;
}

}  // namespace Core
