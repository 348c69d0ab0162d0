#include "storage/schema/controller_model.hpp"

#include <algorithm>

#include "base/attribute_names.hpp"

namespace Schema {

namespace {

constexpr ControllerModel models[] = {
    {0x9005028F, 0x90050800, "ATTR_VALUE_CONTROLLER_NAME_ZANTRO_9005_028F_9005_0800",
     names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_ZANTRO, names::ATTR_VALUE_CONTROLLER_OEM_ID_PMC},
};

template <class Matches>
const ControllerModel* find(Matches matches) {
  const auto model = std::ranges::find_if(models, matches);
  return model != std::end(models) ? model : nullptr;
}

}  // namespace

const ControllerModel* controllerModel(std::uint32_t device, std::uint32_t subsystem) {
  return find([&](const ControllerModel& each) { return each.device == device && each.subsystem == subsystem; });
}

const ControllerModel* controllerModel(std::string_view name) {
  return find([&](const ControllerModel& each) { return each.name == name; });
}

}  // namespace Schema
