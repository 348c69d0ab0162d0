#include "storage/service/capability_finder.hpp"

#include <algorithm>

namespace Core {

namespace {

std::string name_of(const Capability& node) {
  if (node.type() == names::ATTR_NAME_CAPABILITY) return "ROOT";
  if (node.type() == names::ATTR_NAME_CAPABILITY_CLASS) return node.getValueFor(names::ATTR_NAME_ATTRIBUTE_NAME);
  for (const auto& [name, value] : node.attributes())  // an instance has its value under the argument's name
    if (name != names::ATTR_NAME_CURRENT_VALUE && name != names::ATTR_NAME_DEFAULT_VALUE) return value.toString();
  return "";
}

}  // namespace

std::vector<FoundCapability> findRecursive(const Capability& root,
                                           const std::vector<std::pair<std::string_view, std::string>>& criteria) {
  std::vector<FoundCapability> found;
  for (const Capability& child : root.children()) {
    const bool matches = std::ranges::all_of(
        criteria, [&](const auto& wanted) { return child.hasAttributeAndIs(wanted.first, wanted.second); });
    auto below = matches ? std::vector{FoundCapability{&child, name_of(child)}} : findRecursive(child, criteria);
    for (FoundCapability& each : below) found.push_back({each.capability, name_of(root) + '|' + each.path});
  }
  return found;
}

}  // namespace Core
