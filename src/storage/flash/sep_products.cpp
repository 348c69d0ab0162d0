#include "storage/flash/sep_products.hpp"

#include <algorithm>
#include <cstdlib>

#include "storage/core/capability_mask.hpp"
#include "storage/schema/enclosure_model.hpp"

namespace Operations {

std::vector<FlashProductInfo>& flashProducts() {
  static std::vector<FlashProductInfo> products = {{.productId = "GENERIC SEP     ", .rawImage = true}};
  return products;
}

const FlashProductInfo* lookupFlashInfo(Core::Device& processor) {
  const auto& products = flashProducts();
  const auto known = std::ranges::find(products, SepUtils::getProductId(processor), &FlashProductInfo::productId);
  if (known != products.end()) return &*known;
  return Interface::StorageMod::GlobalCapabilityMaskClass::m_EnableAnySEPFlash ? &products.front() : nullptr;
}

bool checkSEPFWVersion(Core::Device& processor) {
  const FlashProductInfo* const product = lookupFlashInfo(processor);
  return !product || product->minimumFirmware == 0 ||
         version_number(processor, names::ATTR_NAME_FIRMWARE_REVISION) >= product->minimumFirmware;
}

bool checkIsSEPModelResetable(Core::Device& processor) {
  const FlashProductInfo* const product = lookupFlashInfo(processor);
  return product && product->flashMode == FlashProductInfo::deferred_and_activated && checkSEPFWVersion(processor);
}

float version_number(const Core::AttributeSource& device, std::string_view attribute) {
  return std::strtof(device.getValueFor(attribute).c_str(), nullptr);
}

}  // namespace Operations
