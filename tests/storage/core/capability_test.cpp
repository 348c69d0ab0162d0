/*
 * Builds a small tree of argument classes and their allowed instances, then checks printing,
 * removal and searching on it. The same tree serves as the capabilities of a write operation,
 * whose default arguments are worked out from it for a device. The tests on the tree call tree()
 * for a fresh copy, and the operation gets its own through the function in its row.
 */
#include "storage/core/capability.hpp"

#include <gtest/gtest.h>

#include "storage/core/device_operation.hpp"
#include "storage/service/capability_finder.hpp"

using Core::Capability;
using Core::CapabilityClass;
using Core::CapabilityInstance;

namespace {

CapabilityClass argument(const char* name, std::string_view action) {
  return {name, names::ATTR_VALUE_INSTANCE_TYPE_STRING, names::ATTR_VALUE_CARDINALITY_SINGLE, action,
          names::ATTR_VALUE_INSTANCE_RANGE_CLOSED};
}

/// Takes "size" with "small" or "large", of which "large" takes "speed"; and any of the colours.
Capability tree() {
  Capability root;
  Capability& size = root.Subscribe(argument("size", names::ATTR_VALUE_ACTION_ABSOLUTE));
  // This entry is replaced below. The replacement is printed behind "small", so it goes to the end
  // and doesn't inherit the old place.
  size.Subscribe(CapabilityInstance("large"));
  size.Subscribe(CapabilityInstance("small"));
  Capability& large = size.Subscribe(CapabilityInstance("large", true));  // in place of the first
  Capability& speed = large.Subscribe(argument("speed", names::ATTR_VALUE_ACTION_BOTH));
  // No minimum is set, which is why the printed range has a blank after "MIN:".
  speed.Receive(names::ATTR_NAME_MAXIMUM_VALUE, 9);
  speed.Subscribe(CapabilityInstance(5, true));
  Capability& colours = root.Subscribe(argument("colour", names::ATTR_VALUE_ACTION_RELATIVE));
  colours.Subscribe(CapabilityInstance("red"));
  colours.Subscribe(CapabilityInstance("blue", true, true));
  return root;
}

TEST(Capability, IsPrintedAsATree) {
  // A level is three spaces wide and each step down the tree adds four levels: starting from 3,
  // the text is indented at 3, 7, 11 and 15.
  const auto indent = [](std::size_t level) { return std::string(3 * level, ' '); };
  EXPECT_EQ(tree().getCapsTree(3), indent(3) + "Class: size \n" + indent(7) + "Instance: small\n" + indent(7) +
                                       "Instance:\t large (default)\n" + indent(11) + "Class: speed  [MIN:  MAX: 9]\n" +
                                       indent(15) + "Instance:\t 5 (default)\n" + indent(3) + "Class: colour \n" +
                                       indent(7) + "Instance: red\n" + indent(7) + "Instance:\t blue (default)\n");
}

TEST(Capability, LosesOnlyTheChildThatIsTakenBack) {
  Capability root;
  root.Subscribe(CapabilityInstance("red"));
  // Two instances with the same value both stay under a bare root, so value alone can't say which
  // of them is meant.
  const Capability& second = root.Subscribe(CapabilityInstance("red"));
  // Equal in value to both children but not one of them, so taking it back must leave the root
  // unchanged.
  const Capability stranger = CapabilityInstance("red");
  root.Unsubscribe(stranger);
  EXPECT_EQ(root.children().size(), 2);
  root.Unsubscribe(root.children().front());
  ASSERT_EQ(root.children().size(), 1);
  // The remaining child still has its old address, so references returned by Subscribe outlive the
  // removal of a sibling.
  EXPECT_EQ(&root.children().front(), &second);
}

TEST(Capability, IsFoundAnywhereInTheTreeWithItsPath) {
  const std::string_view argument = names::ATTR_NAME_ATTRIBUTE_NAME, by_default = names::ATTR_NAME_DEFAULT_VALUE,
                         is_default = names::ATTR_VALUE_DEFAULT_VALUE_TRUE;
  const struct {
    // A name is either that of an attribute or that of a class, whose value is then the instance.
    // All pairs must hold for the same capability: "default" finds large and blue, and adding
    // colour=blue leaves blue alone.
    std::vector<std::pair<std::string_view, std::string>> criteria;
    // The expected paths in tree order, each followed by a space. Without criteria just the two
    // classes directly below the root are found, and an unknown name finds nothing even when the
    // wanted text is empty.
    std::string paths;
  } cases[] = {{{{argument, "speed"}}, "ROOT|size|large|speed "},
               {{{argument, "size"}}, "ROOT|size "},
               {{{"speed", "5"}}, "ROOT|size|large|speed|5 "},
               {{{by_default, std::string(is_default)}}, "ROOT|size|large ROOT|colour|blue "},
               {{{by_default, std::string(is_default)}, {"colour", "blue"}}, "ROOT|colour|blue "},
               {{{by_default, std::string(is_default)}, {"colour", "red"}}, ""},
               {{{"colour", "Red"}}, ""},
               {{{"weight", ""}}, ""},
               {{}, "ROOT|size ROOT|colour "}};
  const Capability root = tree();
  for (const auto& [criteria, paths] : cases) {
    std::string found;
    for (const auto& [capability, path] : Core::findRecursive(root, criteria)) {
      found += path + " ";
      for (const auto& [name, text] : criteria) EXPECT_EQ(capability->getValueFor(name), text);
    }
    EXPECT_EQ(found, paths);
  }
}

void do_nothing(Core::Device&) {}
const Core::OperationRow paint_row = {
    "paint", Core::Kind::write, Core::on<do_nothing>, {}, [](Core::Device&) { return tree(); }};

struct Wall : Core::Device {
  Wall() : Device("wall") {}
  std::string key() const override { return ""; }
  std::string toStringImpl() const override { return "W"; }
};

TEST(DeviceOperation, LosesOnlyTheArgumentThatIsTakenBack) {
  using enum Core::DeviceOperation::EnAction;
  Core::DeviceOperation paint(paint_row);
  paint.SetArgument("colour", "red");
  paint.SetArgument("colour", "blue");
  // SetArgument stored the value as absolute, so the same name and value with another action is a
  // different argument and nothing is removed.
  paint.ClearArgument({"colour", "red", relative});
  EXPECT_EQ(paint.getArgValue("colour"), "red");
  paint.ClearArgument({"colour", "red", absolute});
  // While both were held the first one answered; with red gone, blue moves up.
  EXPECT_EQ(paint.getArgValue("colour"), "blue");
}

TEST(DeviceOperation, TakesItsDefaultArguments) {
  using Outcome = Core::DeviceOperation::EnSetDefaultArguments;
  Wall wall;
  const struct {
    // Null leaves the argument unset, so that the default has to be chosen.
    const char* size;
    Outcome outcome;
    // The leading number is the action's enum value. With no size given, large is the default and
    // brings its own speed=5; with small there is no speed to ask for. "none" is not an instance:
    // it is reported and left in place, and the colours are filled in all the same. Of these, red
    // is not a default and gets 4, blue is one and gets 1.
    const char* arguments;
  } cases[] = {{nullptr, Outcome::complete, "8 size=large, 8 speed=5, 4 colour=red, 1 colour=blue, "},
               {"small", Outcome::complete, "8 size=small, 4 colour=red, 1 colour=blue, "},
               {"none", Outcome::value_unknown, "8 size=none, 4 colour=red, 1 colour=blue, "}};
  for (const auto& each : cases) {
    Core::DeviceOperation paint(paint_row);
    if (each.size) paint.SetArgument("size", each.size);
    EXPECT_EQ(paint.setDefaultArguments(wall), each.outcome);
    std::string arguments;
    for (const auto& [name, value, action] : paint.arguments())
      arguments += std::to_string(static_cast<int>(action)) + " " + name + "=" + value.toString() + ", ";
    EXPECT_EQ(arguments, each.arguments);
  }
}

}  // namespace
