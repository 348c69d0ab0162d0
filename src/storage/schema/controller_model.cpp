/*
 * Looks controllers up in a constant table built from the model list, either by PCI identifiers or
 * by name. Both ways go through first(), so the order of the rows decides between several that
 * fit.
 */
#include "storage/schema/controller_model.hpp"

#include <algorithm>

#include "base/attribute_names.hpp"
#include "storage/common/debug_logger.hpp"

namespace Schema {

namespace {

constexpr int identification = 8;  // the log's level

// Each MODEL entry becomes one row. The trailing arguments fill the marketing name and, if given,
// hostBusAdapter, which otherwise stays false.
constexpr ControllerModel models[] = {
#define MODEL(device, board, name, family, oemId, ...)    \
  {device,                                                \
   board,                                                 \
   "ATTR_VALUE_CONTROLLER_NAME_" #name,                   \
   names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_##family, \
   names::ATTR_VALUE_CONTROLLER_OEM_ID_##oemId,           \
   __VA_ARGS__},
#include "storage/schema/controller_models.def"
#undef MODEL
};

template <class Fits>
const ControllerModel* first(Fits fits) {
  // A row with wildcards hides the more exact ones behind it, so those have to stand before it.
  const auto model = std::ranges::find_if(models, fits);
  return model != std::end(models) ? model : nullptr;
}

}  // namespace

const ControllerModel* controllerModel(std::uint32_t device, std::uint32_t board) {
  constexpr std::uint32_t maker = 0xFFFF0000;
  const ControllerModel* const model = first([&](const ControllerModel& each) {
    // A row with board 0x12340000 fits 0x12345678, since only the upper halves are compared; a row
    // with 0x12345678 fits that board alone.
    const bool every_board = (each.board & ~maker) == 0;
    return (each.device == 0 || each.device == device) &&
           (every_board ? each.board == (board & maker) : each.board == board);
  });
  // A row without a device was chosen by its board alone; it is still returned, and the log keeps
  // the real identifiers.
  if (model && model->device == 0)
    Common::DebugLogger::Log(identification,
                             "Controller (%s) with DeviceID/SSdeviceID: 0x%08x/0x%08x not found in static table.",
                             std::string(model->name).c_str(), device, board);
  return model;
}

const ControllerModel* controllerModel(std::string_view name) {
  return first([&](const ControllerModel& each) { return each.name == name; });
}

std::vector<std::string_view> controllerNames() {
  std::vector<std::string_view> found;
  for (const ControllerModel& each : models) found.push_back(each.name);
  return found;
}

}  // namespace Schema
