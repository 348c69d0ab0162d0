// Conditions written as XML:
//
//   <expr operator="AND">
//     <expr operator="eq" lhs="a" rhs="b"/>
//     <expr operator="NOT"> ... </expr>
//   </expr>
#pragma once

#include <functional>
#include <map>
#include <string>

#include "engine/runtime/exception.hpp"
#include "engine/xml/xml_handler_element.hpp"

namespace Xml {

/// Knows AND and OR of two or more expressions, NOT of one, and eq, ne, lt, le, gt and ge of the attributes lhs and
/// rhs. eq and ne compare texts, the others numbers; a word counts as 0. An operator can also be an element's name, but
/// the element must have the attribute all the same, and where they differ the attribute counts. All of an element's
/// expressions are evaluated, also when the first one settles the result. One about what a device doesn't tell throws
/// DirectDevice::UntoldException, and so does the whole where the others don't settle it.
class XmlBooleanExpression {
 public:
  using Operator = std::function<bool(const XmlHandlerElement&)>;
  /// Gets an expression and its result, and returns what is to take the result's place.
  using EndHandler = std::function<bool(const XmlHandlerElement&, bool)>;

  FW_EXCEPTION(MalformedExpressionException, RuntimeExceptionBase, "malformed XML expression tag detected");

  static constexpr const char* expressionTag = "expr";

  /// The expression must outlive this object.
  explicit XmlBooleanExpression(const XmlHandlerElement& expression);
  XmlBooleanExpression(const XmlBooleanExpression&) = delete;
  XmlBooleanExpression& operator=(const XmlBooleanExpression&) = delete;
  virtual ~XmlBooleanExpression() = default;

  /// Adds an operator, or replaces one.
  void setupExpressionHandler(const std::string& name, Operator handler);
  /// Has something follow each expression whose element, or else whose operator, has that name. An element that isn't
  /// named after an operator becomes an expression by it, as those named "expr" are.
  void setupEndExpressionHandler(const std::string& name, EndHandler handler);
  void teardownExpressionHandler(const std::string& name) { operators_.erase(name); }
  void teardownEndExpressionHandler(const std::string& name) { end_handlers_.erase(name); }

  bool solve() const { return evalExpression(expression_); }

 protected:
  /// What a text in lhs or rhs stands for.
  virtual std::string evalOperand(const std::string& operand) const { return operand; }

 private:
  bool evalExpression(const XmlHandlerElement& element) const;
  bool evalDefaultExpression(const XmlHandlerElement& element) const;
  bool evalEndExpression(const XmlHandlerElement& element, bool result) const;

  const XmlHandlerElement& expression_;
  std::map<std::string, Operator> operators_;
  std::map<std::string, EndHandler> end_handlers_;
};

}  // namespace Xml
