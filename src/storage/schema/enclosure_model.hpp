// What is known of models of enclosures and their processors. The list itself is enclosure_models.def.
#pragma once

#include <string_view>
#include <vector>

#include "storage/core/device.hpp"

namespace Schema {

struct EnclosureModel {
  /// How the processor tells the versions of the enclosure's parts.
  enum Parts { untold, numbered, on_pages };

  std::string_view productId;
  std::string_view variantOf = {};  ///< another product id
  std::string_view marketingName = {};
  std::string_view processorName = {};
  Parts parts = untold;
};

/// A test may add some.
std::vector<EnclosureModel>& enclosureModels();

/// A row without content for a model that isn't known.
EnclosureModel enclosureModel(std::string_view productId);

}  // namespace Schema

namespace SepUtils {

/// What an enclosure or its processor tells, but the same for all variants of a model.
std::string getProductId(Core::Device& device);

}  // namespace SepUtils
