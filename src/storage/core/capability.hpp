// What an operation accepts: a tree that has a class below its root for each argument, below that an instance for each
// value, and below an instance the arguments that only it takes.
//
//   Core::Capability root;
//   auto& command = root.Subscribe(Core::CapabilityClass(names::ATTR_NAME_CMD, ...));
//   command.Subscribe(Core::CapabilityInstance(names::ATTR_VALUE_CMD_SIMPLE_FLASH, true));
#pragma once

#include <list>
#include <string>
#include <string_view>
#include <vector>

#include "base/attribute_names.hpp"
#include "storage/core/attributes.hpp"

namespace Core {

class Capability : public AttributeSource {
 public:
  explicit Capability(std::string_view type = names::ATTR_NAME_CAPABILITY) : type_(type) {}

  std::string_view type() const { return type_; }
  const std::list<Capability>& children() const { return children_; }
  /// Adds a child and returns it, so that it can be completed in its place. In a class an instance carries its value
  /// under the argument's name, and an older one with the same value is dropped.
  Capability& Subscribe(Capability&& child);
  /// Drops this very child, with all below it. Nothing else that is equal to it.
  void Unsubscribe(const Capability& child);
  /// The children whose attribute has this text.
  std::vector<const Capability*> find(std::string_view name, std::string_view text) const;
  /// A line for each node, `indent` and one times three blanks further in than the node above.
  std::string getCapsTree(int indent) const { return tree(indent, indent); }

 private:
  std::string tree(int level, int indent) const;
  std::string line(int level) const;

  std::string_view type_;
  std::list<Capability> children_;
};

/// An argument. Unless told otherwise it's one text of those that the instances name.
struct CapabilityClass : Capability {
  CapabilityClass(std::string_view name, std::string_view instanceType = names::ATTR_VALUE_INSTANCE_TYPE_STRING,
                  std::string_view cardinality = names::ATTR_VALUE_CARDINALITY_SINGLE,
                  std::string_view action = names::ATTR_VALUE_ACTION_ABSOLUTE,
                  std::string_view instanceRange = names::ATTR_VALUE_INSTANCE_RANGE_CLOSED);
};

struct CapabilityInstance : Capability {
  explicit CapabilityInstance(AttributeValue value, bool isDefault = false, bool isCurrent = false);
};

}  // namespace Core
