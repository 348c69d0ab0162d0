#include "storage/core/capability.hpp"

#include <algorithm>
#include <iterator>
#include <utility>

namespace Core {

CapabilityClass::CapabilityClass(std::string_view name, std::string_view instanceType, std::string_view cardinality,
                                 std::string_view action, std::string_view instanceRange)
    : Capability(names::ATTR_NAME_CAPABILITY_CLASS) {
  Receive(names::ATTR_NAME_ATTRIBUTE_NAME, name);
  Receive(names::ATTR_NAME_INSTANCE_TYPE, instanceType);
  Receive(names::ATTR_NAME_CARDINALITY, cardinality);
  Receive(names::ATTR_NAME_ACTION, action);
  Receive(names::ATTR_NAME_INSTANCE_RANGE, instanceRange);
}

CapabilityInstance::CapabilityInstance(AttributeValue value, bool isDefault, bool isCurrent)
    : Capability(names::ATTR_NAME_CAPABILITY_INSTANCE) {
  Receive(names::ATTR_NAME_CAPABILITY_INSTANCE, std::move(value));
  if (isCurrent) PublishFlag(names::ATTR_NAME_CURRENT_VALUE, true);
  if (isDefault) PublishFlag(names::ATTR_NAME_DEFAULT_VALUE, true);
}

Capability& Capability::Subscribe(Capability&& child) {
  if (type_ == names::ATTR_NAME_CAPABILITY_CLASS && child.type_ == names::ATTR_NAME_CAPABILITY_INSTANCE) {
    const std::string argument = getValueFor(names::ATTR_NAME_ATTRIBUTE_NAME);
    const std::string value = child.getValueFor(names::ATTR_NAME_CAPABILITY_INSTANCE);
    child.Receive(argument, value);
    child.Clear(names::ATTR_NAME_CAPABILITY_INSTANCE);
    std::erase_if(children_, [&](const Capability& older) { return older.hasAttributeAndIs(argument, value); });
  }
  return children_.emplace_back(std::move(child));
}

void Capability::Unsubscribe(const Capability& child) {
  std::erase_if(children_, [&](const Capability& each) { return &each == &child; });
}

std::vector<const Capability*> Capability::find(std::string_view name, std::string_view text) const {
  std::vector<const Capability*> found;
  for (const Capability& child : children_)
    if (child.hasAttributeAndIs(name, text)) found.push_back(&child);
  return found;
}

std::string Capability::tree(int level, int indent) const {
  std::string text;
  for (const Capability& child : children_) text += child.line(level) + "\n" + child.tree(level + 1 + indent, indent);
  return text;
}

std::string Capability::line(int level) const {
  constexpr std::string_view unprinted[] = {names::ATTR_NAME_ACTION,
                                            names::ATTR_NAME_CURRENT_VALUE,
                                            names::ATTR_NAME_DEFAULT_VALUE,
                                            names::ATTR_NAME_MAXIMUM_VALUE,
                                            names::ATTR_NAME_MINIMUM_VALUE,
                                            names::ATTR_NAME_CARDINALITY,
                                            names::ATTR_NAME_CARDINALITY_MULTIPLE_INCREMENT,
                                            names::ATTR_NAME_CARDINALITY_MULTIPLE_MAXIMUM,
                                            names::ATTR_NAME_CARDINALITY_MULTIPLE_MINIMUM,
                                            names::ATTR_NAME_INSTANCE_TYPE,
                                            names::ATTR_NAME_INSTANCE_RANGE};
  const bool is_class = type_ == names::ATTR_NAME_CAPABILITY_CLASS;
  const bool is_instance = type_ == names::ATTR_NAME_CAPABILITY_INSTANCE;
  std::string text;
  std::string indentation;  // grows with each attribute
  for (const auto& [name, value] : attributes()) {
    if (std::ranges::count(unprinted, name)) continue;
    indentation.append(3 * level, ' ');
    text += indentation + (is_class ? "Class: " : is_instance ? "Instance: " : "Unknown: ") + value.toString();
    if (is_class) text += ' ';
  }
  if (hasAttributeAndIsTrue(names::ATTR_NAME_DEFAULT_VALUE)) {
    const std::size_t blank = text.rfind(' ');
    text = blank == text.npos ? "default, not text" : text.insert(blank, "\t") + " (default)";
  }
  const std::string& minimum = getValueFor(names::ATTR_NAME_MINIMUM_VALUE);
  const std::string& maximum = getValueFor(names::ATTR_NAME_MAXIMUM_VALUE);
  if (!minimum.empty() || !maximum.empty()) text += " [MIN: " + minimum + " MAX: " + maximum + "]";
  return text;
}

}  // namespace Core
