#include "storage/flash/sep_controllers.hpp"

#include <algorithm>

#include "storage/core/relatives.hpp"
#include "storage/flash/sep_products.hpp"
#include "storage/schema/host_bus_adapter.hpp"

namespace Operations {

using namespace names;

namespace {

constexpr ControllerFamily families[] = {
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_BALMORVEN, 1.94f, true},
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_KORBINAL, 1.54f, true},
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_MKA_GORVEL, 1.54f, true},
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_ARDENVIK, 0.02f, false},
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_MIRVOSTAN, 0.01f, false},
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_OKRALUN, 0, false},
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_ZANTRO, 0, false},
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_CRENSHOLM, 0, false},
    {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_TELMIRA, 0, false},
};
/// Of another family only this model does.
constexpr ControllerFamily special_model = {"ATTR_VALUE_CONTROLLER_NAME_SAS_103C_3225", 1.72f, true};

}  // namespace

const ControllerFamily* familyForProcessors(const Core::AttributeSource& controller) {
  if (controller.hasAttributeAndIs(ATTR_NAME_CONTROLLER_NAME, special_model.name)) return &special_model;
  const auto known = std::ranges::find(families, controller.getValueFor(ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY),
                                       &ControllerFamily::name);
  return known == std::end(families) ? nullptr : known;
}

bool hasUnfitAdapter(Core::Device& device) {
  const auto adapter = Core::findUp<Schema::HostBusAdapter>(device);
  return adapter && !adapter->hasAttributeAndIs(ATTR_NAME_ADAPTER_TYPE, ATTR_VALUE_ADAPTER_TYPE_CSMI_HBA);
}

bool hasUnfitController(Core::Device& device) {
  if (Core::findUp<Schema::HostBusAdapter>(device)) return false;  // its firmware doesn't matter
  const auto controller = Core::findUp<Schema::ArrayController>(device);
  const ControllerFamily* const family = controller ? familyForProcessors(*controller) : nullptr;
  return !family || version_number(*controller, ATTR_NAME_FIRMWARE_VERSION) < family->firmware;
}

}  // namespace Operations
