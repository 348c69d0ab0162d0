/*
 * Holds the table of enclosure models and turns a device's product id into that of the model it is
 * a variant of. An id that the table doesn't know comes back unchanged.
 */
#include "storage/schema/enclosure_model.hpp"

#include <algorithm>

#include "base/attribute_names.hpp"
#include "storage/schema/storage_system.hpp"

namespace Schema {

std::vector<EnclosureModel>& enclosureModels() {
  static std::vector<EnclosureModel> models = {
#define MODEL(productId, variantOf, marketingName, processorName, parts) \
  {productId, variantOf, marketingName, processorName, EnclosureModel::parts},
#include "storage/schema/enclosure_models.def"
#undef MODEL
  };
  return models;
}

// An unknown id gives a default model instead of an error; getProductId() then sees an empty
// variantOf and keeps the device's own id.
EnclosureModel enclosureModel(std::string_view productId) {
  const auto model = std::ranges::find(enclosureModels(), productId, &EnclosureModel::productId);
  return model != enclosureModels().end() ? *model : EnclosureModel();
}

}  // namespace Schema

std::string SepUtils::getProductId(Core::Device& device) {
  const std::string id = device.getValueFor(names::ATTR_NAME_PRODUCT_ID);
  const std::string kind = id.substr(0, 3);
  // The blank belongs to the match: "IE 12" counts as an expander, "IE12" doesn't.
  const bool is_expander = kind == "IE " || kind == "EE ";
  if (is_expander) {
    const auto controller = Schema::arrayControllerFinder(device);
    if (!controller || !controller->hasAttributeAndIs(names::ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY,
                                                      names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_MKA_GORVEL))
      return id;
  }
  // Expanders are looked up by their three-character prefix, so the rest of their id makes no
  // difference; other devices need an exact match.
  const std::string_view model = Schema::enclosureModel(is_expander ? kind : id).variantOf;
  return model.empty() ? id : std::string(model);
}
