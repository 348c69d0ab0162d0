// Looks through all that an operation accepts:
//
//   for (const auto& [capability, path] : Core::findRecursive(tree, {{names::ATTR_NAME_CMD, value}}))
//     ...  // path is "ROOT|ATTR_NAME_CMD|" and the value
#pragma once

#include "storage/core/capability.hpp"

namespace Core {

struct FoundCapability {
  const Capability* capability;  ///< it belongs to the tree
  std::string path;
};

/// Those below the root that have all of these attributes with these texts, in the order of the tree. What is below one
/// that was found isn't looked at.
std::vector<FoundCapability> findRecursive(const Capability& root,
                                           const std::vector<std::pair<std::string_view, std::string>>& criteria);

}  // namespace Core
