// Brings new firmware to enclosure processors: to one, or to several behind a controller or host bus adapter. What each
// of them does is in sep_flash.hpp; here stands who is flashed, in which order, and what the controller does meanwhile.
#include <list>

#include "base/text.hpp"
#include "storage/command/scsi_commands.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/flash/flash_arguments.hpp"
#include "storage/flash/flash_choices.hpp"
#include "storage/flash/sep_controllers.hpp"
#include "storage/flash/sep_flash.hpp"
#include "storage/operations/operation.hpp"
#include "storage/schema/enclosure_model.hpp"
#include "storage/schema/host_bus_adapter.hpp"

namespace Operations {

using namespace names;
using Common::DebugLogger;
using Common::Synchronization::Sleep;
using Schema::ArrayController;
using Schema::HostBusAdapter;
using Schema::SEP;

namespace {

using Processors = std::vector<std::shared_ptr<SEP>>;

constexpr std::size_t longest_image = 2 << 24;  ///< a piece and its place have 24 bits each

bool can_be_flashed(const std::shared_ptr<SEP>& processor) {
  return lookupFlashInfo(*processor) && checkSEPFWVersion(*processor);
}

const Core::Filter filter =
    processorsInReach +
    Core::Filter{
        {[](Core::Device& device) {
           return device.type() != ATTR_VALUE_TYPE_SEP && device.type() != ATTR_VALUE_TYPE_ARRAY_CONTROLLER &&
                  device.type() != ATTR_VALUE_TYPE_HBA;
         },
         ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE},
        {[](Core::Device& device) { return device.type() == ATTR_VALUE_TYPE_SEP && !lookupFlashInfo(device); },
         ATTR_VALUE_UNAVAILABLE_REASON_SEP_NOT_FLASHABLE},
        {[](Core::Device& device) { return std::ranges::none_of(Core::findDown<SEP>(device), can_be_flashed); },
         ATTR_VALUE_UNAVAILABLE_REASON_SEP_FIRMWARE_BELOW_MINIMUM_REVISION}} +
    notWithOldController;

// --- What the operation accepts

void offer_reset(Core::Capability& parent, Core::Device& processor) {
  const FlashProductInfo* const product = lookupFlashInfo(processor);
  if (!product || !product->takesResetOption) return;
  offerSwitch(parent, ATTR_NAME_RESET_SEP, false);
  if (!Core::findUp<HostBusAdapter>(processor)) offerSwitch(parent, ATTR_NAME_DISABLE_HOTPLUG_EVENTS, true);
}

/// The processors can be chosen one by one, or by their product when all of it can be flashed.
Core::Capability choices(Core::Device& device) {
  Core::Capability root;
  if (device.type() == ATTR_VALUE_TYPE_SEP) {
    offerImageFile(root);
    offer_reset(root, device);
    return root;
  }
  std::map<std::string, Processors> products;
  for (const auto& processor : Core::findDown<SEP>(device))
    products[SepUtils::getProductId(*processor)].push_back(processor);

  Core::CapabilityClass by_product(ATTR_NAME_PRODUCT_ID);
  Core::CapabilityClass by_id(ATTR_NAME_UNIQUE_ID, ATTR_VALUE_INSTANCE_TYPE_DEVICE, ATTR_VALUE_CARDINALITY_MULTIPLE);
  for (const auto& [product, processors] : products) {
    for (const auto& processor : processors)
      if (can_be_flashed(processor)) by_id.Subscribe(Core::CapabilityInstance(processor->toString()));
    if (std::ranges::all_of(processors, can_be_flashed))
      offer_reset(by_product.Subscribe(Core::CapabilityInstance(product)), *processors.front());
  }
  const std::size_t count = by_id.children().size();
  if (count == 0) return root;

  if (!by_product.children().empty()) {
    by_product.Subscribe(Core::CapabilityInstance("UNKNOWN"));
    root.Subscribe(std::move(by_product));
  }
  root.Subscribe(std::move(by_id));
  offerImageFile(root);
  Core::Capability& most = root.Subscribe(openArgument(ATTR_NAME_MAX_SEPS_PARALLEL_FLASHABLE));
  most.Subscribe(Core::CapabilityInstance(0, true));
  most.Receive(ATTR_NAME_MINIMUM_VALUE, 0);
  most.Receive(ATTR_NAME_MAXIMUM_VALUE, count);
  Core::Capability& type = root.Subscribe(Core::CapabilityClass(ATTR_NAME_FLASH_TYPE));
  type.Subscribe(Core::CapabilityInstance(ATTR_VALUE_FLASH_TYPE_SERIAL, true, true));
  type.Subscribe(Core::CapabilityInstance(ATTR_VALUE_FLASH_TYPE_PARALLEL));
  return root;
}

// --- One processor

OperationReturn refused(const Core::AttributeSource& reason, const SEP& processor) {
  OperationReturn result(ATTR_VALUE_STATUS_FAILURE, {{ATTR_NAME_UNIQUE_ID, processor.toString()}});
  result.Core::AttributeSource::Receive(reason);
  return result;
}

OperationReturn flash_processor(SEP& processor, const DeviceOperation& operation) {
  if (const auto refusal = filter.refusal(processor)) return refused(*refusal, processor);
  OperationReturn result;
  const ImageArgument image(operation, result, longest_image);
  if (!result) return result;
  const ActivityPause pause(processor, isSwitchedOn(operation, ATTR_NAME_DISABLE_HOTPLUG_EVENTS));
  SEPFlash flash(processor, *lookupFlashInfo(processor), image.bytes());
  flash.Flash();
  if (isSwitchedOn(operation, ATTR_NAME_RESET_SEP) && flash.canPerformReset() && flash.Reset()) {
    DebugLogger::Log(2, "Waiting for the SEP to come back online after reset");
    flash.search.Wait();
  }
  return flash.result;
}

// --- Several behind a controller or host bus adapter

/// Those that the operation names, one by one or by their product.
Processors chosen(Core::Device& system, const DeviceOperation& operation, OperationReturn& result) {
  std::string product = operation.getArgValue(ATTR_NAME_PRODUCT_ID);
  if (product == "UNKNOWN") product.clear();
  const bool by_id = operation.hasArgument(ATTR_NAME_UNIQUE_ID);
  if (by_id && !product.empty())
    result.Fail(ATTR_VALUE_STATUS_FAILURE, {{ATTR_NAME_OPERATION_FAILURE_REASON,
                                             ATTR_VALUE_OPERATION_FAILURE_REASON_INVALID_ARGUMENT_COMBINATION}});
  else if (!by_id && product.empty())
    result.Fail(ATTR_VALUE_STATUS_ARGUMENT_MISSING, {{ATTR_NAME_ARGUMENT_NAME, ATTR_NAME_UNIQUE_ID}});

  Processors all = Core::findDown<SEP>(system);
  if (!by_id) {
    std::erase_if(all, [&](const auto& processor) {
      return !processor->hasAttributeAndIs(ATTR_NAME_PRODUCT_ID, product) &&
             SepUtils::getProductId(*processor) != product;
    });
    if (all.empty()) result.Fail(ATTR_VALUE_STATUS_ARGUMENT_INVALID, {{ATTR_NAME_ARGUMENT_NAME, ATTR_NAME_PRODUCT_ID}});
    return all;
  }
  Processors named;
  for (const auto& argument : operation.arguments()) {
    if (argument.name != ATTR_NAME_UNIQUE_ID) continue;
    const auto found = std::ranges::find(all, argument.value.toString(), &SEP::toString);
    if (found == all.end())
      result.Fail(ATTR_VALUE_STATUS_ARGUMENT_INVALID, {{ATTR_NAME_ARGUMENT_NAME, ATTR_NAME_UNIQUE_ID}});
    else
      named.push_back(*found);
  }
  return named;
}

/// The farthest box first: a processor that restarts cuts off those behind it.
void sort(Processors& processors, const FlashProductInfo& product) {
  const auto sort_by = [&](std::string_view attribute, auto order) {
    std::ranges::stable_sort(processors, order, [&](const auto& processor) {
      return leading_number<std::uint16_t>(processor->getValueFor(attribute));
    });
  };
  if (product.byDeviceNumber) return sort_by(ATTR_NAME_DEVICE_NUMBER, std::ranges::less());
  for (const std::string_view box : {ATTR_NAME_ACTIVE_PATH_BOX, ATTR_NAME_BOX})
    if (std::ranges::all_of(processors, [&](const auto& processor) { return processor->hasAttribute(box); }))
      return sort_by(box, std::ranges::greater());
}

/// How several are flashed.
class Run {
 public:
  Run(Core::Device& system, const DeviceOperation& operation, const FlashProductInfo& product, OperationReturn& result)
      : controller_(Core::findUp<ArrayController>(system)),
        product_(product),
        resets_(isSwitchedOn(operation, ATTR_NAME_RESET_SEP)),
        wait_(product.resetWaitMs) {
    if (operation.hasArgument(ATTR_NAME_RESCAN_DELAY))
      wait_ = 1000u * number_argument<std::uint16_t>(operation, ATTR_NAME_RESCAN_DELAY, std::nullopt, result);
  }

  /// After one that failed, those behind it are only reset where a failed one may be.
  void one_by_one(std::list<SEPFlash>& flashes) const {
    DebugLogger::Log(2, "Serial flash started");
    bool goes_on = true;
    for (SEPFlash& flash : flashes) {
      flash.Flash();
      if (!flash.result) goes_on = flash.canPerformReset();
      if (resets_ && goes_on && flash.canPerformReset()) reset({&flash});
    }
  }

  void side_by_side(std::list<SEPFlash>& flashes, std::size_t most) const {
    DebugLogger::Log(2, "Parallel flash started");
    Common::Synchronization::ThreadGroup threads;
    std::vector<SEPFlash*> all;
    for (SEPFlash& flash : flashes) {
      threads.emplace_back([&flash] { flash.Flash(); });
      all.push_back(&flash);
      if (threads.size() == most) threads.clear();
    }
    threads.clear();
    if (resets_ && std::ranges::all_of(all, &SEPFlash::canPerformReset)) reset(all);
  }

 private:
  void reset(std::vector<SEPFlash*> flashes) const {
    if (product_.needsRest) Sleep(2000);
    std::erase_if(flashes, [](SEPFlash* flash) { return !flash->Reset(); });
    DebugLogger::Log(2, "Waiting for the SEP to come back online after reset");
    Sleep(wait_);
    if (const auto* const family = controller_ ? familyForProcessors(*controller_) : nullptr; family && family->scans) {
      DebugLogger::Log(2, "Scanning for the devices");
      CISSScan()(*controller_);
      DebugLogger::Log(2, "Scan completed");
    }
    for (const SEPFlash* const flash : flashes)
      if (!flash->search.Ping())
        DebugLogger::Log(2, "WARNING: Device did not answer ping after %u seconds!", wait_ / 1000);
  }

  const std::shared_ptr<ArrayController> controller_;  ///< null behind a host bus adapter
  const FlashProductInfo& product_;
  const bool resets_;
  std::uint32_t wait_;
};

template <class System>
OperationReturn flash_processors(System& system, const DeviceOperation& operation) {
  OperationReturn result;
  Processors processors = chosen(system, operation, result);
  const ImageArgument image(operation, result, longest_image);
  if (!result) return result;

  std::vector<OperationReturn> failures;
  std::erase_if(processors, [&](const auto& processor) {
    const auto refusal = filter.refusal(*processor);
    if (refusal) failures.push_back(refused(*refusal, *processor));
    return refusal.has_value();
  });
  if (processors.empty()) return OperationReturn(failures);

  const FlashProductInfo& product = *lookupFlashInfo(*processors.front());
  if (product.onlyFirst)
    processors.resize(1);
  else
    sort(processors, product);
  const auto most = number_argument<std::size_t>(operation, ATTR_NAME_MAX_SEPS_PARALLEL_FLASHABLE,
                                                 product.needsRest ? 8 : processors.size(), result);
  const Run run(system, operation, product, result);
  if (!result) return result;

  const ActivityPause pause(*processors.front(), isSwitchedOn(operation, ATTR_NAME_DISABLE_HOTPLUG_EVENTS));
  std::list<SEPFlash> flashes;
  for (const auto& processor : processors)
    flashes.emplace_back(*processor, *lookupFlashInfo(*processor), image.bytes());
  if (operation.getArgValue(ATTR_NAME_FLASH_TYPE) == ATTR_VALUE_FLASH_TYPE_PARALLEL)
    run.side_by_side(flashes, most);
  else
    run.one_by_one(flashes);
  for (const SEPFlash& flash : flashes)
    if (!flash.result) failures.push_back(flash.result);
  return failures.empty() ? result : OperationReturn(failures);
}

const Core::OperationRows rows = {
    {OPERATION_WRITE_FLASH_SEP_FIRMWARE, Kind::write,
     on<flash_processors<ArrayController>, flash_processors<HostBusAdapter>, flash_processor>, filter, choices}};

}  // namespace

}  // namespace Operations
