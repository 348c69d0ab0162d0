/*
 * Checks how conditions written in XML are evaluated, first as plain boolean expressions and then
 * against the attributes and firmware of a drive. Each expression is embedded in a small task
 * file, parsed by Restriction and handed as an element to XmlBooleanExpression or
 * XmlDeviceMatcher. Callers can add handlers for elements of their own, and a handler may throw to
 * say that its answer isn't known. The tests cover results, error messages and the order of
 * evaluation.
 */
#include "engine/xml/xml_device_matcher.hpp"

#include <gtest/gtest.h>

#include "engine/direct/direct_device.hpp"
#include "engine/hal/flash_device.hpp"
#include "engine/xml/task_xml_handler.hpp"
#include "tests/support/hardware.hpp"

namespace {

using Malformed = Xml::XmlBooleanExpression::MalformedExpressionException;

/// The expression as TASK.xml holds it.
class Restriction : public KestroComponent::TaskXmlHandler {
 public:
  // The task handler refuses a file without the online attribute, so the expression is put behind
  // a minimal valid installation element.
  explicit Restriction(const std::string& expression) {
    parse("<t><installation><install><install_caps online='no'/></install></installation>" + expression + "</t>");
  }
  // The expression is the last child of the root. The reference points into the parsed document,
  // so the Restriction must outlive whatever uses it.
  const Xml::XmlHandlerElement& operator*() const { return getNode("").getElements().back(); }
};

bool holds(const std::string& expression) {
  // A named object, so that the parsed document lives until solve has returned.
  const Restriction restriction(expression);
  return Xml::XmlBooleanExpression(*restriction).solve();
}

// The content starts inside the opening tag: it must bring any further attributes and the closing
// bracket before operands or text.
std::string expr(const std::string& name, const std::string& content) {
  return "<expr operator='" + name + "'" + content + "</expr>";
}

TEST(XmlBooleanExpression, CombinesComparisons) {
  const std::string yes = expr("eq", " lhs='' rhs=''>"), no = expr("ne", " lhs='a' rhs='a'>");
  // Equality compares text, so 1.0 and 1 differ, while the ordering operators compare numbers: 1.0
  // is at most 1, and 10 isn't less than 9. A word counts as more than -1. The operator attribute
  // outranks the element's name, which is why the last row asks whether 10 is greater than 9.
  const std::pair<std::string, bool> cases[] = {
      {yes, true},
      {no, false},
      {expr("AND", ">" + yes + yes + no), false},
      {expr("AND", ">" + yes + yes + yes), true},
      {expr("OR", ">" + no + no + yes), true},
      {expr("OR", ">" + no + no), false},
      {expr("NOT", ">" + no), true},
      {expr("NOT", ">" + expr("OR", ">" + yes + no)), false},
      {expr("eq", " lhs='1.0' rhs='1'>"), false},
      {expr("lt", " lhs='10' rhs='9'>"), false},
      {expr("le", " lhs='1.0' rhs='1'>"), true},
      {expr("gt", " lhs='word' rhs='-1'>"), true},
      {expr("ge", " lhs='2.5' rhs='2.6'>"), false},
      {"<NOT operator='NOT'>" + no + "</NOT>", true},
      {"<lt operator='gt' lhs='10' rhs='9'/>", true},
  };
  for (const auto& [expression, result] : cases) EXPECT_EQ(holds(expression), result) << expression;
}

TEST(XmlBooleanExpression, SaysWhatIsMalformed) {
  const std::string yes = expr("eq", " lhs='' rhs=''>");
  // AND needs at least two operands, NOT exactly one, and a comparison both sides. Operators are
  // sensitive to case, and an element named after one still needs the attribute.
  const std::pair<std::string, std::string> cases[] = {
      {expr("AND", ">" + yes), "Unexpected/missing expression operand at <expr operator=\"AND\">\n"},
      {expr("NOT", ">" + yes + yes), "Unexpected/missing expression operand at "},
      {expr("eq", " lhs=''>"), "Unexpected/missing expression operand at "},
      {"<AND>" + yes + yes + "</AND>", "Unexpected/missing expression operator at <AND>\n"},
      {expr("and", ">" + yes + yes), "Unexpected operator < and > in tag <expr> in expression"},
      {"<any/>", "Unexpected node <any> in expression"},
  };
  for (const auto& [expression, problem] : cases) {
    try {
      holds(expression);
      ADD_FAILURE() << expression;
    } catch (const Malformed& error) {
      // Looks for a part of the message, since some rows give only the beginning of the problem.
      EXPECT_NE(std::string(error.what()).find("malformed XML expression tag detected\n\t" + problem),
                std::string::npos)
          << error.what();
    }
  }
}

TEST(XmlBooleanExpression, HasElementsWithSomethingToFollow) {
  const std::string yes = expr("eq", " lhs='' rhs=''>"), no = expr("ne", " lhs='x' rhs='x'>");
  // An AND whose first operand is false and whose second, the deferred OR, is true.
  const Restriction restriction("<expr operator='AND'>" + no + "<expr-defer operator='OR'>" + no + yes +
                                "</expr-defer></expr>");
  Xml::XmlBooleanExpression expression(*restriction);
  std::vector<bool> results;
  // Receives an element's result and returns what is to count instead. Here that is the opposite,
  // so the deferred OR is recorded as true but enters the AND as false.
  const auto remember = [&](const auto&, bool result) {
    results.push_back(result);
    return !result;
  };
  expression.setupEndExpressionHandler("expr-defer", remember);
  EXPECT_FALSE(expression.solve());
  EXPECT_EQ(results, std::vector<bool>{true}) << "also evaluated after a false expression";
  std::string sides;
  // Turns both ne comparisons true. The AND is still false, because remember reverses the deferred
  // element's result.
  expression.setupEndExpressionHandler("ne", [&](const auto& element, bool) {
    sides += element["lhs"];
    return true;
  });
  EXPECT_FALSE(expression.solve());
  EXPECT_EQ(sides, "xx") << "an operator's handler hears of each of its expressions";
  // Without its handler the element's name is unknown, and solve throws. The AND's first operand
  // has been evaluated by then, which adds the third x.
  expression.teardownEndExpressionHandler("expr-defer");
  EXPECT_THROW(expression.solve(), Malformed);
  // With ne itself gone, solve throws before anything is added to sides.
  expression.teardownExpressionHandler("ne");
  EXPECT_THROW(expression.solve(), Malformed);
  EXPECT_EQ(sides, "xxx");

  // The operator is itself the name of a handled element, so following it would lead back to the
  // same place forever. It must end in an exception.
  const Restriction endless("<expr operator='expr-defer'/>");
  Xml::XmlBooleanExpression refused(*endless);
  refused.setupEndExpressionHandler("expr-defer", remember);
  EXPECT_THROW(refused.solve(), Malformed);
}

// A condition may be unanswerable, which the handler shows by throwing. That must not matter if
// the other operand settles the result, whichever comes first: true settles an OR and false an
// AND. NOT can't settle anything by itself.
TEST(XmlBooleanExpression, IsOpenOnlyWhereTheRestDoesNotSettleIt) {
  const std::string yes = expr("eq", " lhs='' rhs=''>"), no = expr("ne", " lhs='' rhs=''>"), open = "<open/>";
  // An empty optional means that the result stays open.
  const std::pair<std::string, std::optional<bool>> cases[] = {
      {expr("OR", ">" + open + yes), true},
      {expr("OR", ">" + yes + open), true},
      {expr("OR", ">" + open + no), {}},
      {expr("AND", ">" + open + no), false},
      {expr("AND", ">" + yes + open), {}},
      {expr("NOT", ">" + open), {}},
      {expr("NOT", ">" + expr("AND", ">" + no + open)), true},
      {expr("OR", ">" + no + expr("NOT", ">" + open)), {}},
  };
  for (const auto& [text, result] : cases) {
    const Restriction restriction(text);
    Xml::XmlBooleanExpression expression(*restriction);
    // Stands for a question that the device can't answer.
    expression.setupExpressionHandler("open", [](const auto&) -> bool { throw DirectDevice::UntoldException(); });
    // With no result expected, the handler's own exception has to come out of solve, not one about
    // a malformed expression.
    if (result)
      EXPECT_EQ(expression.solve(), *result) << text;
    else
      EXPECT_THROW(expression.solve(), DirectDevice::UntoldException) << text;
  }
}

TEST(XmlDeviceMatcher, LooksAtAttributesAndFirmware) {
  Hardware hardware;
  // All drives have the same firmware, QNG1, so different results stem from the vendor or type
  // alone.
  const auto add_drive = [&](const char* id, std::string_view type, std::string_view vendor) {
    hardware.add(id, type, {{names::PhysicalDriveAttrVendor, vendor}, {names::ATTR_NAME_FIRMWARE_REVISION, "QNG1"}});
  };
  add_drive("maker's", names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE, names::PhysicalDriveAttrVendorValueQN);
  add_drive("other", names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE, "OTHER");
  add_drive("4k", names::PhysicalDrive4knAttrNameType, names::PhysicalDriveAttrVendorValueQN);
  const hal::FlashDevice::Disk makers("maker's", &hardware), other("other", &hardware), block_4k("4k", &hardware);

  struct Case {
    std::string expression;
    bool makers, other, block_4k;
  };
  // The columns are the expected results for the three drives. The prefix device: must be in lower
  // case; with a capital the text is compared as it stands, so even the drive whose vendor is
  // OTHER doesn't match. Leading zeros don't count, which makes QNG01 equal to QNG1.
  const Case cases[] = {
      {expr("eq", " lhs='device:PhysicalDriveAttrVendor' rhs='attr:PhysicalDriveAttrVendorValueQN'>"), true, false,
       true},
      {expr("eq", " lhs='Device:PhysicalDriveAttrVendor' rhs='OTHER'>"), false, false, false},
      // The letters count for the maker's drives only: G1 is newer than D9, but 1 is older than 9.
      {"<firmware_gt>QND9</firmware_gt>", true, false, false},
      {"<firmware_le>QND9</firmware_le>", false, true, true},
      {expr("firmware_lt", ">QND9"), false, true, true},
      {"<firmware_eq>QNG01</firmware_eq>", true, true, true},
      {"<firmware_ne>QNG01</firmware_ne>", false, false, false},
      {"<firmware_ge>QNG1</firmware_ge>", true, true, true},
  };
  for (const Case& each : cases) {
    const Restriction restriction(each.expression);
    // One matcher serves all three drives, so nothing of an earlier device may influence the next
    // match.
    Xml::XmlDeviceMatcher matcher(*restriction);
    EXPECT_EQ(matcher.match(makers), each.makers) << each.expression;
    EXPECT_EQ(matcher.match(other), each.other) << each.expression;
    EXPECT_EQ(matcher.match(block_4k), each.block_4k) << each.expression;
  }
  // A prefix without a name is an error. It must not be read as an empty text, which would equal
  // the other side.
  const Restriction unknown(expr("eq", " lhs='attr:' rhs=''>"));
  EXPECT_THROW(Xml::XmlDeviceMatcher(*unknown).match(makers), Xml::XmlDeviceMatcher::InvalidAttributeSymbol);
}

}  // namespace
