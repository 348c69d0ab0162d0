#include "engine/service/infix_to_prefix_parser.hpp"

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "engine/xml/xml_boolean_expression.hpp"

TEST(InfixToPrefixParser, MakesExpressionsOfText) {
  const auto in_short = [](const Xml::XmlHandlerElement& element, const auto& self) -> std::string {
    std::string text = element["operator"] + "(" + element["lhs"];
    if (element.hasAttribute("rhs")) text += "," + element["rhs"];
    for (const auto& each : element.getElements()) text += self(each, self);
    return text + ")";
  };
  const std::pair<const char*, const char*> cases[] = {
      {"a eq b", "eq(a,b)"},
      {" a lt 5 AND\tb ge 1 OR c ne d ", "AND(lt(a,5)OR(ge(b,1)ne(c,d)))"},
      {"(a lt 5 AND b ge 1)OR c ne d", "OR(AND(lt(a,5)ge(b,1))ne(c,d))"},
      {"NOT(NOT (a eq b)) AND c gt d", "AND(NOT(NOT(eq(a,b)))gt(c,d))"},
  };
  for (const auto& [text, expression] : cases)
    EXPECT_EQ(in_short(Xml::InfixToPrefixParser::parse(text), in_short), expression) << text;
  const Xml::XmlHandlerElement condition = Xml::InfixToPrefixParser::parse("10 gt 9 AND NOT (a eq b)");
  EXPECT_TRUE(Xml::XmlBooleanExpression(condition).solve());

  const std::pair<const char*, const char*> faults[] = {
      {"", "Reach end of expression too early"},
      {"(a eq b", "(/) mismatch"},
      {"a eq b)", "(/) mismatch"},
      {"a eq", "Missing token"},
      {"a eq b AND", "Missing token"},
      {"a", "Unknown token a"},
      {"a eq b c", ""},
      {"NOT a eq b", ""},
  };
  for (const auto& [text, problem] : faults) {
    try {
      Xml::InfixToPrefixParser::parse(text);
      ADD_FAILURE() << text;
    } catch (const Xml::InfixToPrefixParser::MalformedExpressionException& error) {
      EXPECT_EQ(error.getMessage(), "Invalid/Malformed expression" + (*problem ? std::string("\n\t") + problem : ""))
          << text;
    }
  }
}
