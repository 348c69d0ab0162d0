// Whether a spare takes over from a drive that is about to fail.
#include "storage/operations/read/logical_drive/publishers.hpp"
#include "storage/schema/storage_system.hpp"

namespace Operations {

void publishSpareInfo(Schema::LogicalDrive& drive, const Status& status) {
  using namespace names;
  constexpr Core::Rule<Status> rules[] = {
      {ATTR_NAME_VOLUME_SPARE_STATUS_PREDICTIVE_REBUILD_ACTIVE, Core::as_flag<&Status::bSpareStatus, 6>},
      {ATTR_NAME_VOLUME_SPARE_STATUS_PREDICTIVE_REBUILD_COMPLETE, Core::as_flag<&Status::bSpareStatus, 7>}};
  const auto controller = Schema::storageSystemFinder(drive);
  if (controller &&
      controller->hasAttributeAndIs(ATTR_NAME_PREDICTIVE_SPARE_REBUILD, ATTR_VALUE_PREDICTIVE_SPARE_REBUILD_ENABLED))
    Core::publish(drive, status, rules);
}

}  // namespace Operations
