// Finds what a RAID controller does in the background: it scans the surfaces of its drives.
#include "storage/operations/operation.hpp"
#include "storage/schema/parts.hpp"

namespace Operations {

namespace {

void discover(Schema::ArrayController& controller) {
  constexpr char name[] = "SurfaceScan";
  const auto task = std::make_shared<Schema::Tasks>(name);
  task->Publish(names::ATTR_NAME_TASK_NAME, name);
  task->Publish(names::ATTR_NAME_TASK_TYPE, names::ATTR_VALUE_TASK_TYPE_SURFACE_SCAN);
  if (const auto reply = ask<SenseSurfaceStatusTrait>(controller))
    task->PublishChoice(names::ATTR_NAME_TASK_STATUS, reply->wSurfaceDelay == 0 ? "STOPPED" : "RUNNING");
  controller.receive(task);
}

const Core::OperationRows rows = {
    {names::OPERATION_DISCOVER_TASKS, Kind::discover, on<discover>, Schema::notDuringActivation}};

}  // namespace

}  // namespace Operations
