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
/// expressions are evaluated, also when the first one settles the result.
class XmlBooleanExpression {
 public:
  using Operator = std::function<bool(const XmlHandlerElement&)>;
  /// Gets an expression's result and returns what is to take its place.
  using EndHandler = std::function<bool(bool)>;

  FW_EXCEPTION(MalformedExpressionException, RuntimeExceptionBase, "malformed XML expression tag detected");

  static constexpr const char* expressionTag = "expr";

  /// The expression must outlive this object.
  explicit XmlBooleanExpression(const XmlHandlerElement& expression);
  XmlBooleanExpression(const XmlBooleanExpression&) = delete;
  XmlBooleanExpression& operator=(const XmlBooleanExpression&) = delete;
  virtual ~XmlBooleanExpression() = default;

  /// Adds an operator, or replaces one.
  void setupExpressionHandler(const std::string& name, Operator handler);
  /// Makes elements of that name expressions as those named "expr" are, with something to follow.
  void setupEndExpressionHandler(const std::string& name, EndHandler handler);

  bool solve() const { return evalExpression(expression_); }

 protected:
  /// What a text in lhs or rhs stands for.
  virtual std::string evalOperand(const std::string& operand) const { return operand; }

 private:
  bool evalExpression(const XmlHandlerElement& element) const;
  bool evalDefaultExpression(const XmlHandlerElement& element) const;

  const XmlHandlerElement& expression_;
  std::map<std::string, Operator> operators_;
  std::map<std::string, EndHandler> end_handlers_;
};

}  // namespace Xml
