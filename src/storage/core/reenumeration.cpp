// How the tree of devices is brought up to date with the hardware: what Device::Refresh and Device::Reenumerate do.
#include <atomic>
#include <utility>

#include "storage/common/debug_logger.hpp"
#include "storage/common/output_streams.hpp"
#include "storage/core/device.hpp"
#include "storage/core/device_event_publisher.hpp"
#include "storage/core/device_operation.hpp"
#include "storage/core/module.hpp"
#include "storage/core/operation_registry.hpp"
#include "storage/core/tree_dump.hpp"

using Common::DebugLogger;

namespace Core {

namespace {

void writeDebugFile(Device& device) {
  auto root = device.getDevicePtr();
  while (auto parent = root->pParent()) root = std::move(parent);
  Common::OutputStreamToFile file("application.exe.xml", false);
  DumpXML(*root, file);
}

}  // namespace

/// One run over a device and what is below it. Each pass goes over all devices before the next one begins: what links
/// devices needs all of them read, and what decides on write operations needs all of them linked.
class Reenumeration {
 public:
  explicit Reenumeration(const Device::ReenumeratePredicate& predicate) : predicate_(predicate) {}

  std::vector<OperationReturn> run(Device& device);
  /// Makes the devices of a run that an exception ended usable again.
  static void recover(Device& device);

 private:
  static constexpr int progress = 4;

  template <class Pass>
  void forChildren(Device& device, Pass pass) {
    if (predicate_.canReenumerateChildrenFor(device))
      for (const auto& child : device.children()) (this->*pass)(*child);
  }

  void begin(Device& device);
  void topDown(Device& device);
  void associate(Device& device);
  void bottomUp(Device& device);
  void registerWriteOperations(Device& device);
  void perform(Device& device, const OperationRow& operation);

  const Device::ReenumeratePredicate& predicate_;
  OperationContext context_;
  std::vector<OperationReturn> results_;
};

std::vector<OperationReturn> Reenumeration::run(Device& device) {
  const Common::Synchronization::Timer timer;
  context_.sourceDeviceId = device.toString();
  DebugLogger::LogMessage(progress, "Reenumerate Start: " + std::string(Interface::VantleMod::Version));
  begin(device);
  DebugLogger::LogMessage(progress, "Top-Down Reenumerate");
  topDown(device);
  DebugLogger::LogMessage(progress, "CreateAssociations");
  associate(device);
  DebugLogger::LogMessage(progress, "Bottom-Up Reenumerate");
  context_.isBottomUp = true;
  bottomUp(device);
  DebugLogger::LogMessage(progress, "RegisterWriteOperations");
  registerWriteOperations(device);

  OperationReturn summary;
  summary.Publish(names::ATTR_NAME_UNIQUE_ID, device.toString());
  summary.Publish(names::ATTR_NAME_OPERATION_NAME, names::OPERATION_DEVICE_INTERFACE);
  if (Interface::VantleMod::profilingEnabled()) summary.Publish(names::ATTR_NAME_PERFORM_TIME, timer.elapsedSeconds());
  results_.push_back(std::move(summary));
  DebugLogger::LogMessage(progress, "Reenumerate Complete");
  if (Interface::VantleMod::debugXMLFileEnabled()) writeDebugFile(device);
  return std::move(results_);
}

void Reenumeration::recover(Device& device) {
  device.RefreshOperations();
  for (const auto& child : device.children_) {
    child->deleted_ = false;
    recover(*child);
  }
}

void Reenumeration::begin(Device& device) {
  device.associations_.clear();
  for (const auto& child : device.children_) child->awaited_ = device.reenumeration();
  forChildren(device, &Reenumeration::begin);
}

void Reenumeration::topDown(Device& device) {
  DebugLogger::LogMessage(progress, "Processing device: " + device.toString());
  device.operations_.clear();
  device.unavailable_.clear();
  device.write_operations_pending_ = false;
  const bool removes_stale = predicate_.canRemoveStaleChildrenFor(device);
  if (removes_stale)
    for (const auto& child : device.children_) child->deleted_ = true;

  for (const OperationRow* each : registeredOperations(device.type())) {
    if ((each->kind != Kind::read && each->kind != Kind::discover) || !device.offers(*each)) continue;
    device.operations_.push_back(each);
    const bool wanted = each->kind == Kind::read ? predicate_.canPerformReadFor(device, each->name)
                                                 : predicate_.canPerformDiscoverFor(device, each->name);
    if (wanted && each->modifier != EnTypeModifier::on_request) perform(device, *each);
  }
  if (removes_stale) device.removeStaleChildren();
  forChildren(device, &Reenumeration::topDown);
}

void Reenumeration::associate(Device& device) {
  for (const OperationRow* each : registeredOperations(device.type())) {
    if (each->kind == Kind::association && each->modifier != EnTypeModifier::on_request &&
        predicate_.canPerformAssociateFor(device, each->name) && device.offers(*each))
      perform(device, *each);
  }
  forChildren(device, &Reenumeration::associate);
}

void Reenumeration::bottomUp(Device& device) {
  forChildren(device, &Reenumeration::bottomUp);
  for (const OperationRow* each : registeredOperations(device.type())) {
    if (each->kind == Kind::read && each->modifier == EnTypeModifier::twice &&
        predicate_.canPerformReadFor(device, each->name) && !each->filter.refusal(device))
      perform(device, *each);
  }
}

void Reenumeration::registerWriteOperations(Device& device) {
  device.write_operations_pending_ = true;
  if (!predicate_.deferWriteOperationRegistration()) device.registerWriteOperations(predicate_);
  forChildren(device, &Reenumeration::registerWriteOperations);
}

void Reenumeration::perform(Device& device, const OperationRow& operation) {
  DeviceOperation run(operation, context_);
  results_.push_back(device.perform(run));
}

std::vector<OperationReturn> Device::Reenumerate(const ReenumeratePredicate& predicate) {
  static std::atomic<unsigned> runs = 0;
  static auto& reenumMutex = *new Common::Synchronization::ProcessMutex;  // trees can have the same hardware
  const Lock held = lock();
  const std::lock_guard alone(reenumMutex);
  OnBeforeReenumerateEventPublisher.Notify(getDevicePtr());
  const std::shared_ptr<Tree> tree = tree_;
  tree->reenumeration = ++runs;
  const auto end = [&](auto*) { tree->reenumeration = 0; };
  const std::unique_ptr<Tree, decltype(end)> ended(tree.get(), end);
  try {
    return Reenumeration(predicate).run(*this);
  } catch (...) {  // its thread was given up, and may have paused a controller that is to go on
    Reenumeration::recover(*this);
    throw;
  }
}

std::vector<OperationReturn> Device::Refresh() {
  struct : ReenumeratePredicate {
    bool canPerformDiscoverFor(Device&, std::string_view) const override { return false; }
    bool canReenumerateChildrenFor(Device&) const override { return false; }
    bool canRemoveStaleChildrenFor(Device&) const override { return false; }
  } refresh;
  return Reenumerate(refresh);
}

std::vector<OperationReturn> Device::Reset() {
  struct : ReenumeratePredicate {
    bool canPerformReadFor(Device&, std::string_view) const override { return false; }
    bool canPerformDiscoverFor(Device&, std::string_view) const override { return false; }
    bool canPerformAssociateFor(Device&, std::string_view) const override { return false; }
    bool canRegisterWriteOperationsFor(Device&, std::string_view) const override { return false; }
  } reset;
  return Reenumerate(reset);
}

}  // namespace Core
