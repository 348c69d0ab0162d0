// Conditions on a device, written as XML.
#pragma once

#include <string>

#include "engine/hal/device_base.hpp"
#include "engine/xml/xml_boolean_expression.hpp"

namespace Xml {

/// In lhs and rhs, "device:" and an attribute's symbol stand for the device's value of that attribute, "attr:" and a
/// symbol for the text behind the symbol:
///
///   <expr operator="eq" lhs="device:CtrlAttrStatus" rhs="attr:CtrlAttrStatusValueOk"/>
///
/// The model of a SAS or SATA drive has its maker in front, filled up to 8 characters: "ATA     SATA400" is what the
/// menu calls SATA400.
///
/// The operators firmware_eq, firmware_ne, firmware_lt, firmware_le, firmware_gt and firmware_ge compare the firmware
/// that the device runs with the version in the element's text.
class XmlDeviceMatcher : public XmlBooleanExpression {
 public:
  FW_EXCEPTION(InvalidAttributeSymbol, RuntimeExceptionBase, "Unknown attribute symbol in expression");

  explicit XmlDeviceMatcher(const XmlHandlerElement& expression);

  /// Whether the expression holds for the device.
  bool match(const hal::DeviceBase& device);

 private:
  std::string evalOperand(const std::string& operand) const override;
  static std::string text_of(std::string_view symbol);

  const hal::DeviceBase* device_ = nullptr;
};

}  // namespace Xml
