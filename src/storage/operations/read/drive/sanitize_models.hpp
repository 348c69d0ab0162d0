// Drives that are known to sanitize well though neither they nor their controller say so, by their models. Which ones
// isn't known yet.
#pragma once

#include <string_view>
#include <vector>

namespace Operations {

/// A test may add some.
inline std::vector<std::string_view>& sanitizeModels() {
  static std::vector<std::string_view> models = {};
  return models;
}

}  // namespace Operations
