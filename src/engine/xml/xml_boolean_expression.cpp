#include "engine/xml/xml_boolean_expression.hpp"

#include <exception>
#include <sstream>
#include <utility>

#include "engine/direct/direct_device.hpp"

namespace Xml {
namespace {

/// The decimal fraction that the text begins with; 0 when there is none.
long double decimal(const std::string& text) {
  std::istringstream stream(text);
  long double number = 0;
  return stream >> number ? number : 0;
}

}  // namespace

XmlBooleanExpression::XmlBooleanExpression(const XmlHandlerElement& expression) : expression_(expression) {
  const auto add = [this](const std::string& name, auto is_complete, auto evaluate) {
    setupExpressionHandler(name, [=, this](const XmlHandlerElement& element) -> bool {
      if (const std::string& attribute = element["operator"]; attribute != name) {
        const auto found = operators_.find(attribute);
        if (found != operators_.end()) return found->second(element);
        throw MalformedExpressionException() << "Unexpected/missing expression operator at " << element.toStr();
      }
      if (!is_complete(element))
        throw MalformedExpressionException() << "Unexpected/missing expression operand at " << element.toStr();
      return evaluate(element);
    });
  };

  const auto one = [](const XmlHandlerElement& element) { return element.getElements().size() == 1; };
  const auto several = [](const XmlHandlerElement& element) { return element.getElements().size() > 1; };
  // Whether one of an element's expressions has this result.
  const auto any = [this](const XmlHandlerElement& element, bool result) {
    bool found = false;
    std::exception_ptr open;
    for (const XmlHandlerElement& each : element.getElements()) {
      try {
        found = evalExpression(each) == result || found;
      } catch (const DirectDevice::UntoldException&) {
        open = std::current_exception();
      }
    }
    if (!found && open) std::rethrow_exception(open);
    return found;
  };
  add("AND", several, [=](const XmlHandlerElement& element) { return !any(element, false); });
  add("OR", several, [=](const XmlHandlerElement& element) { return any(element, true); });
  add("NOT", one, [=](const XmlHandlerElement& element) { return any(element, false); });

  const auto both_sides = [](const XmlHandlerElement& element) {
    return element.hasAttribute("lhs") && element.hasAttribute("rhs");
  };
  const auto compare = [&](const char* name, auto holds) {
    add(name, both_sides, [=, this](const XmlHandlerElement& element) {
      return holds(evalOperand(element["lhs"]), evalOperand(element["rhs"]));
    });
  };
  const auto compare_numbers = [&](const char* name, auto holds) {
    compare(name,
            [=](const std::string& left, const std::string& right) { return holds(decimal(left), decimal(right)); });
  };
  compare("eq", std::equal_to<>());
  compare("ne", std::not_equal_to<>());
  compare_numbers("lt", std::less<>());
  compare_numbers("le", std::less_equal<>());
  compare_numbers("gt", std::greater<>());
  compare_numbers("ge", std::greater_equal<>());
}

void XmlBooleanExpression::setupExpressionHandler(const std::string& name, Operator handler) {
  operators_[name] = std::move(handler);
}

void XmlBooleanExpression::setupEndExpressionHandler(const std::string& name, EndHandler handler) {
  end_handlers_[name] = std::move(handler);
}

bool XmlBooleanExpression::evalExpression(const XmlHandlerElement& element) const {
  const std::string& name = element.getName();
  if (const auto found = operators_.find(name); found != operators_.end())
    return evalEndExpression(element, found->second(element));
  if (name == expressionTag || end_handlers_.contains(name))
    return evalEndExpression(element, evalDefaultExpression(element));
  throw MalformedExpressionException() << "Unexpected node <" << name << "> in expression";
}

bool XmlBooleanExpression::evalEndExpression(const XmlHandlerElement& element, bool result) const {
  auto found = end_handlers_.find(element.getName());
  if (found == end_handlers_.end() && element.getName() == expressionTag)
    found = end_handlers_.find(element["operator"]);
  return found == end_handlers_.end() ? result : found->second(element, result);
}

bool XmlBooleanExpression::evalDefaultExpression(const XmlHandlerElement& element) const {
  const std::string& name = element["operator"];
  const auto found = operators_.find(name);
  if (found == operators_.end())
    throw MalformedExpressionException() << "Unexpected operator < " << name << " > in tag <" << element.getName()
                                         << "> in expression";
  return found->second(element);
}

}  // namespace Xml
