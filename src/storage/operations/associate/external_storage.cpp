// Links a volume of other storage with the controllers of the box that it lies in.
#include "storage/schema/external_storage.hpp"

#include "storage/operations/operation.hpp"

namespace Operations {

namespace {

void link_controllers(Schema::RemoteVolume& volume) {
  const auto controller = Core::findUp<Schema::ArrayController>(volume);
  if (!controller) return;
  constexpr std::string_view box = names::ATTR_NAME_REMOTE_ENCLOSURE_BOX_INDEX;
  Core::buildAssociation<Schema::ExternalArrayController>(
      volume, names::ASSOCIATION_REMOTE_VOLUME_EXTERNAL_CONTROLLER, Core::Listing::both, *controller,
      [&](const Core::Device& external) { return external.hasAttributeAndIs(box, volume.getValueFor(box)); });
}

const Core::OperationRows rows = {
    {names::OPERATION_ASSOCIATION_REMOTE_VOLUME_EXTERNAL_CONTROLLER, Kind::association, on<link_controllers>}};

}  // namespace

}  // namespace Operations
