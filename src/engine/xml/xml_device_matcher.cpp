#include "engine/xml/xml_device_matcher.hpp"

#include <compare>
#include <string_view>

#include "engine/runtime/version.hpp"

namespace Xml {
namespace {

/// Only the maker's drives have versions with letters that count.
VersionBase version_for(const hal::DeviceBase& device, const std::string& text) {
  const bool drive = device.isType(hal::TypeDrive) || device.isType(hal::TypeNonKestroDrive);
  if (drive && device.getAttr(names::PhysicalDriveAttrVendor) == names::PhysicalDriveAttrVendorValueQN)
    return QNDriveVersion(text);
  return SimpleVersion(text);
}

}  // namespace

XmlDeviceMatcher::XmlDeviceMatcher(const XmlHandlerElement& expression) : XmlBooleanExpression(expression) {
  const auto compare = [this](const char* name, bool (*holds)(std::strong_ordering)) {
    setupExpressionHandler(name, [=, this](const XmlHandlerElement& element) {
      return holds(version_for(*device_, device_->firmware()) <=> version_for(*device_, element.getValue()));
    });
  };
  compare("firmware_eq", [](std::strong_ordering order) { return order == 0; });
  compare("firmware_ne", [](std::strong_ordering order) { return order != 0; });
  compare("firmware_lt", [](std::strong_ordering order) { return order < 0; });
  compare("firmware_le", [](std::strong_ordering order) { return order <= 0; });
  compare("firmware_gt", [](std::strong_ordering order) { return order > 0; });
  compare("firmware_ge", [](std::strong_ordering order) { return order >= 0; });
}

bool XmlDeviceMatcher::match(const hal::DeviceBase& device) {
  device_ = &device;
  return solve();
}

std::string XmlDeviceMatcher::evalOperand(const std::string& operand) const {
  constexpr std::string_view symbol = "attr:", attribute = "device:";
  if (operand.starts_with(symbol)) return text_of(operand.substr(symbol.size()));
  if (operand.starts_with(attribute)) return device_->getAttr(text_of(operand.substr(attribute.size())));
  return operand;
}

std::string XmlDeviceMatcher::text_of(std::string_view symbol) {
  const std::string_view text = hal::meaning_of_symbol(symbol);
  if (text.empty()) throw InvalidAttributeSymbol() << "Attribute symbol: " << symbol;
  return std::string(text);
}

}  // namespace Xml
