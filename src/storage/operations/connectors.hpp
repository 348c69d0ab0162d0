// Where a device hangs, as its controller tells it: by the connectors that lead to it. The controller numbers these
// paths from 0 to 7, for a drive in the reply to Identify Physical Drive and for a box in that to Sense Bus Parameters.
#pragma once

#include "base/text.hpp"
#include "storage/operations/operation.hpp"

namespace Operations {

inline constexpr std::size_t most_paths = 8;

/// No path's bit for a number that stands for none.
constexpr std::uint8_t path_bit(std::uint8_t path) {
  return static_cast<std::uint8_t>(path < most_paths ? 1 << path : 0);
}

/// The long name of a path's connector. Empty where the controller has none, as for those that only know short ones.
template <class Status>
std::string_view long_connector_name(const Core::Device& controller, const Status& status, std::uint8_t path) {
  if (path >= most_paths || !controller.hasAttributeAndIsTrue(names::ATTR_NAME_LONG_CONNECTOR_NAMES_SUPPORTED))
    return {};
  return trimmed(field_text(status.bLongConnectorName[path].text));
}

/// The connector of a path, by the name that the controller has for it.
template <class Status>
std::string_view path_connector(const Core::Device& controller, const Status& status, std::uint8_t path) {
  const std::string_view name = long_connector_name(controller, status, path);
  return name.empty() && path < most_paths ? trimmed(field_text(status.bMultiPathPort[path].text)) : name;
}

/// The connector that is in use.
template <class Status>
std::string_view connector_name(const Core::Device& controller, const Status& status) {
  const std::string_view name = long_connector_name(controller, status, status.bActivePathNumber);
  return name.empty() ? field_text(status.sPhysicalPort) : name;
}

inline void publish_port(Core::AttributeSource& device, std::string_view connector,
                         std::string_view attribute = names::ATTR_NAME_PORT) {
  if (connector == "??")  // the controller doesn't know it
    device.PublishChoice(attribute, "UNKNOWN");
  else
    device.Publish(attribute, connector);
}

/// The number of a box or a bay.
inline void publish_place(Core::AttributeSource& device, std::string_view attribute, std::uint8_t number) {
  if (number == 0xFF)  // the controller doesn't know it
    device.PublishChoice(attribute, "UNKNOWN");
  else
    device.Publish(attribute, number);
}

inline std::array<std::uint8_t, most_paths> boxes_on_paths(const payload::PHYSICAL_DRIVE_STATUS& drive) {
  return std::to_array(drive.bMultiPathBox);
}
inline std::array<std::uint8_t, most_paths> boxes_on_paths(const payload::SENSE_BUS_PARAMETERS& box) {
  return {box.bMultiPathBox1, box.bMultiPathBox2, box.bMultiPathBox3, box.bMultiPathBox4,
          box.bMultiPathBox5, box.bMultiPathBox6, box.bMultiPathBox7, box.bMultiPathBox8};
}

/// A list for ATTR_NAME_MULTI_DOMAIN_PATHS of the paths that are `present`, those that are `active` first.
template <class Status>
std::vector<Core::AttributeSource> paths_to(const Core::Device& controller, const Status& status, std::uint8_t present,
                                            std::uint8_t active) {
  std::vector<Core::AttributeSource> paths;
  for (const bool wanted : {true, false})
    for (std::uint8_t path = 0; path < most_paths; ++path) {
      const std::uint8_t bit = path_bit(path);
      if (!(present & bit) || ((active & bit) != 0) != wanted) continue;
      Core::AttributeSource& way = paths.emplace_back();
      way.Receive(names::ATTR_NAME_PORT, path_connector(controller, status, path));
      way.Receive(names::ATTR_NAME_BOX, boxes_on_paths(status)[path]);
      way.PublishChoice(names::ATTR_NAME_MULTI_DOMAIN_STATUS,
                        status.bRedundantPathFailureMap & bit ? "PATH_FAILURE" : "OK");
      way.PublishFlag(names::ATTR_NAME_IS_PATH_ACTIVE, wanted);
    }
  return paths;
}

}  // namespace Operations
