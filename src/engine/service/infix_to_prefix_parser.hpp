// Conditions written as text, made into the elements that XmlBooleanExpression evaluates.
#pragma once

#include <string_view>

#include "engine/runtime/exception.hpp"
#include "engine/xml/xml_handler_element.hpp"

namespace Xml {

/// Blanks and parentheses part the words, so no operand holds any. NOT binds tightest, then the comparisons, then AND
/// and OR, which are equals and group to the right. So a comparison is denied in parentheses:
///
///   const XmlHandlerElement condition = InfixToPrefixParser::parse("a eq b AND NOT (c lt 5)");
///   XmlBooleanExpression(condition).solve();
struct InfixToPrefixParser {
  FW_EXCEPTION(MalformedExpressionException, RuntimeExceptionBase, "Invalid/Malformed expression");

  static XmlHandlerElement parse(std::string_view text);
};

}  // namespace Xml
