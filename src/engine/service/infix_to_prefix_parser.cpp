/*
 * Turns a condition into a tree of elements in three passes. tokens_in splits the text and accepts
 * whatever it finds, in_prefix_order moves the operators to the front and drops the parentheses,
 * and build consumes that list from its front, recursing for nested expressions. The later passes
 * throw when parentheses don't match or tokens are unknown, missing or left over.
 */
#include "engine/service/infix_to_prefix_parser.hpp"

#include <algorithm>
#include <array>
#include <cctype>
#include <ranges>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "engine/xml/xml_boolean_expression.hpp"

namespace Xml {
namespace {

using Tokens = std::vector<std::string>;
using Malformed = InfixToPrefixParser::MalformedExpressionException;

constexpr const char *opening = "(", *closing = ")";

// The order matters: in_prefix_order compares these values. A parenthesis counts as an operand,
// the lowest, so a waiting closing one stops operators from being taken out of its group.
enum Precedence { operand, junction, comparison, negation };

Precedence precedence(std::string_view token) {
  constexpr std::array<std::string_view, 6> comparisons = {"eq", "ne", "lt", "le", "gt", "ge"};
  if (token == "NOT") return negation;
  if (token == "AND" || token == "OR") return junction;
  return std::ranges::find(comparisons, token) != comparisons.end() ? comparison : operand;
}

Tokens tokens_in(std::string_view text) {
  Tokens tokens;
  // Whether the last character belongs to a word that the next one may extend.
  bool goes_on = false;
  for (const char c : text) {
    const bool is_blank = std::isspace(static_cast<unsigned char>(c)), stands_alone = c == '(' || c == ')';
    if (goes_on && !is_blank && !stands_alone)
      tokens.back() += c;
    else if (!is_blank)
      tokens.emplace_back(1, c);
    goes_on = !is_blank && !stands_alone;
  }
  return tokens;
}

/// Puts each operator before what it is about. Read from the end, equal operators group to the right.
Tokens in_prefix_order(const Tokens& tokens) {
  // For a eq b AND NOT (c lt 5), ordered collects 5 c lt NOT b a eq AND, which reversed is AND eq
  // a b NOT lt c 5.
  Tokens ordered, operators;
  const auto take = [&] {
    ordered.push_back(std::move(operators.back()));
    operators.pop_back();
  };
  for (const std::string& token : tokens | std::views::reverse) {
    // A waiting operator that binds as tightly as this one is taken first. So a OR b AND c becomes
    // OR a AND b c, with the right pair as the inner expression.
    const Precedence own = precedence(token);
    if (token == opening) {
      while (!operators.empty() && operators.back() != closing) take();
      // Reading backwards, the closing parenthesis should already be waiting when its opening one
      // comes.
      if (operators.empty()) throw Malformed() << "(/) mismatch";
      operators.pop_back();
    } else if (token == closing) {
      operators.push_back(token);
    } else if (own == operand) {
      ordered.push_back(token);
    } else {
      while (!operators.empty() && precedence(operators.back()) >= own) take();
      operators.push_back(token);
    }
  }
  for (; !operators.empty(); take())
    if (operators.back() == closing) throw Malformed() << "(/) mismatch";
  std::ranges::reverse(ordered);
  return ordered;
}

std::string next(std::span<const std::string>& tokens) {
  if (tokens.empty()) throw Malformed() << "Missing token";
  const std::string& token = tokens.front();
  tokens = tokens.subspan(1);
  return token;
}

/// Takes the tokens of one expression.
void build(XmlHandlerElement& element, std::span<const std::string>& tokens) {
  const std::string token = next(tokens);
  element.addAttribute("operator", token);
  switch (precedence(token)) {
    case operand: throw Malformed() << "Unknown token " << token;
    case comparison:
      for (const char* side : {"lhs", "rhs"}) element.addAttribute(side, next(tokens));
      break;
    // A junction has two inner expressions: the left one is built here and the right one by
    // falling through to the single one of NOT.
    case junction: build(element.addElement(XmlBooleanExpression::expressionTag), tokens); [[fallthrough]];
    case negation: build(element.addElement(XmlBooleanExpression::expressionTag), tokens);
  }
}

}  // namespace

XmlHandlerElement InfixToPrefixParser::parse(std::string_view text) {
  const Tokens ordered = in_prefix_order(tokens_in(text));
  // Not just an empty text ends here: "()" leaves no tokens either.
  if (ordered.empty()) throw Malformed() << "Reach end of expression too early";
  XmlHandlerElement expression(XmlBooleanExpression::expressionTag);
  std::span<const std::string> tokens = ordered;
  build(expression, tokens);
  // From "a eq b c" the comparison takes a and b, and c is left over.
  if (!tokens.empty()) throw Malformed();
  return expression;
}

}  // namespace Xml
