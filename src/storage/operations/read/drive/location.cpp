// Where a drive sits, and the ways that lead to it.
#include "storage/operations/connectors.hpp"
#include "storage/operations/read/drive/publishers.hpp"

namespace Operations {

namespace {

std::string_view port_of(const DriveReply& reply) {
  const DriveStatus& s = reply.status;
  if (!reply.controllerHas(names::ATTR_NAME_LONG_BOX_CONNECTOR_NAME_SUPPORTED))
    return connector_name(reply.controller, s);
  const std::string_view name = trimmed(field_text(s.bLongBoxConnectorName));
  return name.empty() ? field_text(s.sPhysicalPort) : name;
}

/// One model has a bay right beside the server's memory, and one far from it.
std::string_view location_hint(const DriveReply& reply) {
  constexpr unsigned model = 0x103C324A;
  if (!reply.controller.hasAttributeAndIs(names::ATTR_NAME_SUBSYSTEM_ID, std::to_string(model)) ||
      reply.status.bPhysicalBox != 0)
    return "NONE";
  return reply.status.bPhysicalBay == 6   ? "FARTHEST_FROM_MEMORY"
         : reply.status.bPhysicalBay == 7 ? "CLOSEST_TO_MEMORY"
                                          : "NONE";
}

void publish_paths(const DriveReply& reply) {
  const auto& [drive, controller, s] = reply;
  const std::uint8_t present = s.bRedundantPathPresentMap | s.bRedundantPathFailureMap;
  auto paths = paths_to(controller, s, present, path_bit(s.bActivePathNumber));
  for (Core::AttributeSource& path : paths) path.Receive(names::ATTR_NAME_BAY, s.bPhysicalBay);
  drive.Publish(names::ATTR_NAME_MULTI_DOMAIN_PATH_ACTIVE_PATH, s.bActivePathNumber);
  drive.Publish(names::ATTR_NAME_MULTI_DOMAIN_PATH_TOTAL_PATHS, paths.size());
  drive.Publish(names::ATTR_NAME_MULTI_DOMAIN_PATHS, std::move(paths));  // when there are several

  constexpr std::string_view first_paths[] = {
      names::ATTR_NAME_MULTI_DOMAIN_PATH_0, names::ATTR_NAME_MULTI_DOMAIN_PATH_1, names::ATTR_NAME_MULTI_DOMAIN_PATH_2,
      names::ATTR_NAME_MULTI_DOMAIN_PATH_3};
  for (std::uint8_t path = 0; path < std::size(first_paths); ++path)
    if (s.bRedundantPathPresentMap & path_bit(path))
      drive.Publish(first_paths[path], std::string(field_text(s.bMultiPathPort[path].text)) + ":" +
                                           std::to_string(s.bMultiPathBox[path]) + ":" +
                                           std::to_string(s.bPhysicalBay));
}

}  // namespace

void publishLocation(const DriveReply& reply) {
  const auto& [drive, controller, s] = reply;
  publish_port(drive, port_of(reply));
  publish_place(drive, names::ATTR_NAME_BOX, s.bPhysicalBox);
  publish_place(drive, names::ATTR_NAME_BAY, s.bPhysicalBay);
  drive.PublishChoice(names::ATTR_NAME_LOCATION_HINT, location_hint(reply));

  if (reply.controllerHas(names::ATTR_NAME_MULTI_PATH_SUPPORTED)) publish_paths(reply);
  if (s.bRedundantPathPresentMap != 0)
    drive.PublishChoice(names::ATTR_NAME_MULTI_DOMAIN_STATUS, s.bRedundantPathFailureMap == 0 ? "OK" : "PATH_FAILURE");
}

}  // namespace Operations
