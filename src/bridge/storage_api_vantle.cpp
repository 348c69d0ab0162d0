#include "bridge/storage_api_vantle.hpp"

#include <algorithm>
#include <cstdarg>

#include "base/text.hpp"
#include "engine/hal/open_storage.hpp"
#include "engine/runtime/thread.hpp"
#include "storage/catalogue.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/core/device_operation.hpp"
#include "storage/core/module.hpp"
#include "storage/flash/sep_controllers.hpp"
#include "storage/flash/sep_products.hpp"
#include "storage/schema/mod_root.hpp"

namespace hal {

namespace {

using Common::DebugLogger;

unsigned thread_number() { return CommonThread::getCurrentThreadID(); }

/// What the library tells of its search for adapters.
class SearchLog : public Common::OutputStream {
 public:
  explicit SearchLog(PrintInterface& log) : log_(log) {}
  void Accept(std::string_view text) override { log_.print(std::string(text).c_str()); }

 private:
  PrintInterface& log_;
};

std::shared_ptr<Core::Device> start_library() {
  Interface::VantleMod::InitializeModule(false, false);
  Interface::StorageMod::InitializeModule();
  return Core::DeviceFactory::pRoot();
}

/// Why an operation failed, in lines: which device, which step, and all that came back.
std::string describe(const Core::OperationReturn& result) {
  struct Meaning {
    std::string_view code;
    const char* text;
  };
  constexpr Meaning meanings[] = {{"36", "Invalid Field in CDB"},
                                  {"38", "Invalid ROM image"},
                                  {"44", "Internal enclosure error"},
                                  {"68", "Hardware component not found"}};
  std::vector<Core::OperationReturn> results = result.results();
  if (results.empty()) results.push_back(result);
  std::string lines;
  for (const Core::OperationReturn& each : results) {
    const bool knows_command = each.hasAttribute(names::ATTR_NAME_COMMAND_NAME);
    lines += "   " + each.getValueFor(names::ATTR_NAME_UNIQUE_ID) + ": " +
             each.getValueFor(knows_command ? names::ATTR_NAME_COMMAND_NAME : names::ATTR_NAME_OPERATION_NAME) +
             " ended with " + each.getValueFor(names::ATTR_NAME_STATUS) + "\n";
    for (const auto& [name, value] : each.attributes()) {
      lines += "   " + name + " = " + value.toString() + "\n";
      const auto meaning = std::ranges::find(meanings, value.toString(), &Meaning::code);
      if (name == names::ATTR_NAME_SCSI_ASC && meaning != std::end(meanings))
        lines += std::string("      ") + meaning->text + ".\n";
    }
  }
  return lines;
}

/// Of a device that took no more: whether that was at the end, and without a word.
bool may_have_it_all(const Core::AttributeSource& failure) {
  const bool was_collecting = failure.getValueFor(names::ATTR_NAME_COMMAND_NAME).starts_with("Collect");
  return !was_collecting && (failure.hasAttribute(names::ATTR_NAME_LOW_LEVEL_STATUS) ||
                             failure.hasAttributeAndIs(names::ATTR_NAME_SCSI_SENSE_KEY, "0"));
}

}  // namespace

std::shared_ptr<StorageApiInterface> open_storage(PrintInterface* log) {
  return std::make_shared<StorageApiVantle>(log);
}

StorageApiVantle::StorageApiVantle(PrintInterface* log) : log_(log), root_(start_library()) {
  if (log_) DebugLogger::RegisterDebugOutputStream(DebugLogger::roads, std::make_shared<SearchLog>(*log_));
}

StorageApiVantle::~StorageApiVantle() { DebugLogger::UnRegisterAllDebugOutputStreams(); }

void StorageApiVantle::log(const char* format, ...) const {
  if (!log_) return;
  std::va_list arguments;
  va_start(arguments, format);
  log_->printf(format, arguments);
  va_end(arguments);
}

StorageApiVantle::Device StorageApiVantle::findControllerParent(const Device& device) const {
  if (!device) return nullptr;
  for (const std::string_view type : {names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER, names::ATTR_VALUE_TYPE_HBA})
    for (Device above = device; above; above = above->pParent())
      if (above->type() == type) return above;
  log("Failed to find a controller parent for device %s\n", id_of(*device).c_str());
  return nullptr;
}

std::string StorageApiVantle::id_of(const Core::Device& device) { return std::string(trimmed(device.toString())); }

std::string StorageApiVantle::attribute(const Core::Device& device, std::string_view name) {
  return std::string(trimmed(device.getValueFor(name)));
}

void StorageApiVantle::refresh(const std::string& id) {
  const Lock lock(*this);
  const Device device = findDevice(id);
  if (!device) throw FailedInitializeLibraryException();
  log_failures(device->Refresh());
  read_what_others_ask(*device);
}

/// Of a box and of a processor their controller tells, when it is asked for what hangs on it. No look at themselves
/// does that.
void StorageApiVantle::read_what_others_ask(Core::Device& device) const {
  const bool is_processor = device.type() == names::ATTR_VALUE_TYPE_SEP;
  if (!is_processor && device.type() != names::ATTR_VALUE_TYPE_STORAGE_ENCLOSURE) return;
  const Device reader = is_processor ? device.pParent() : device.getDevicePtr();
  const auto operation = reader->getOperation(is_processor ? names::OPERATION_DISCOVER_SEPS
                                                           : names::OPERATION_READ_STORAGE_ENCLOSURE_INFO);
  if (operation) log_failures({reader->perform(*operation)});
}

void StorageApiVantle::reenumerate(const std::string& id) {
  const Lock lock(*this);
  const Device device = findDevice(id);
  if (!device) throw FailedInitializeLibraryException();
  log_failures(device->Reenumerate());
  read_what_others_ask(*device);
  left_open_.erase(id);
  if (device != root_) return;
  left_open_.clear();
  // An adapter of no known kind that can't tell its identifiers has no drives that could be flashed.
  for (const Device& adapter : root_->children()) {
    const std::string board = attribute(*adapter, names::ATTR_NAME_SUBSYSTEM_ID);
    if (attribute(*adapter, names::ATTR_NAME_ADAPTER_TYPE) == names::ATTR_VALUE_ADAPTER_TYPE_GENERIC_HBA &&
        (board.empty() || board == "0"))
      adapter->Reset();
  }
}

bool StorageApiVantle::leaves_questions_open(const std::string& id) {
  const Lock lock(*this);
  return left_open_.contains(id);
}

bool StorageApiVantle::exists(const std::string& id) {
  const Lock lock(*this);
  return findDevice(id) != nullptr;
}

std::string StorageApiVantle::getAttribute(const std::string& id, std::string_view name) {
  const Lock lock(*this);
  const Device device = findDevice(id);
  return device ? attribute(*device, name) : "";
}

StorageApiInterface::Identities StorageApiVantle::getAttachedDevices(const std::string& id) {
  const Lock lock(*this);
  Identities ids;
  if (const Device device = findDevice(id))
    for (const Device& child : device->children()) ids.insert(id_of(*child));
  return ids;
}

StorageApiInterface::Identities StorageApiVantle::getAssociatedDevices(const std::string& id) {
  const Lock lock(*this);
  Identities ids;
  if (const Device device = findDevice(id))
    for (const std::string& association : device->associations())
      for (const Device& associate : device->getAssociation(association)) ids.insert(id_of(*associate));
  return ids;
}

std::optional<Core::OperationReturn> StorageApiVantle::perform(Core::Device& owner, Core::Device& device,
                                                               std::string_view operation,
                                                               const Arguments& arguments) const {
  const auto offered = owner.getOperation(operation);
  if (!offered) {
    log("Device %s does not support %s\n", id_of(owner).c_str(), std::string(operation).c_str());
    const auto& reasons = owner.unavailableOperationReasons();
    if (const auto reason = reasons.find(operation); reason != reasons.end())
      log("   %s\n", reason->second.getValueFor(names::ATTR_NAME_UNAVAILABLE_REASON).c_str());
    return std::nullopt;
  }
  for (const auto& [name, value] : arguments) offered->SetArgument(name, value);
  return device.perform(*offered);
}

void StorageApiVantle::log_result(const Core::OperationReturn& result, const std::string& request) const {
  log("%u: %s request %s\n", thread_number(), request.c_str(), result ? "succeeded" : "failed");
  if (!result) log_failure(result);
}

void StorageApiVantle::log_failure(const Core::OperationReturn& result) const { log("%s", describe(result).c_str()); }

void StorageApiVantle::log_failures(const std::vector<Core::OperationReturn>& results) const {
  for (const Core::OperationReturn& result : results)
    if (!result) log_failure(result);
}

bool StorageApiVantle::judge(const Core::OperationReturn& result, const SCSIStatus& command,
                             const std::string& description) const {
  const bool performed = static_cast<bool>(result);
  const bool succeeded = performed && command.i32LowLevelStatus() == 0 && command.bScsiStatus() == 0 &&
                         (command.wCommandStatus() == 0 || command.wCommandStatus() == 2);
  log("%u: %s command %s %c\n", thread_number(), description.c_str(), succeeded ? "succeeded" : "failed",
      performed == succeeded ? ' ' : '*');
  if (!succeeded)
    log("    i32LowLevelStatus ... 0x%08X\n    wCommandStatus ...... 0x%08X\n    bScsiStatus ......... 0x%08X\n"
        "    bSenseKey ........... 0x%08X\n    bASC ................ 0x%08X\n    bASCQ ............... 0x%08X\n",
        static_cast<unsigned>(command.i32LowLevelStatus()), command.wCommandStatus(), command.bScsiStatus(),
        command.bSenseKey(), command.bASC(), command.bASCQ());
  return succeeded;
}

bool StorageApiVantle::request(const Device& device, std::string_view operation, const Arguments& arguments,
                               const std::string& sending, const std::string& label) const {
  log("\n%u: %s to device %s\n", thread_number(), sending.c_str(), id_of(*device).c_str());
  const auto result = perform(*device, *device, operation, arguments);
  if (!result) return false;
  log_result(*result, label);
  return static_cast<bool>(*result);
}

Flashed StorageApiVantle::flashed(Core::Device& owner, std::string_view operation,
                                  const std::optional<Core::OperationReturn>& result) {
  if (result && *result) return true;
  struct Reason {
    std::string_view attribute, value;
    const char* text;
  };
  using namespace names;
  constexpr const char* activating = "Its controller is taking over other firmware";
  constexpr Reason reasons[] = {
      {ATTR_NAME_SCSI_ASC, "38", "Invalid ROM image"},
      {ATTR_NAME_OPERATION_FAILURE_REASON, ATTR_VALUE_OPERATION_FAILURE_REASON_OFA_RUNNING, activating},
      {ATTR_NAME_UNAVAILABLE_REASON, ATTR_VALUE_UNAVAILABLE_REASON_OFA_ACTIVE, activating},
      {ATTR_NAME_UNAVAILABLE_REASON, ATTR_VALUE_UNAVAILABLE_REASON_ENCRYPTION_FW_LOCKED, "Its firmware is locked"},
      {ATTR_NAME_UNAVAILABLE_REASON, ATTR_VALUE_UNAVAILABLE_REASON_ENCRYPTION_CONTROLLER_LOCKED,
       "Its controller is locked: it needs its boot password"},
      {ATTR_NAME_UNAVAILABLE_REASON, ATTR_VALUE_UNAVAILABLE_REASON_MANAGED_SED_WAITING_ON_CONTROLLER_PASSWORD,
       "Its controller is locked: it needs its password"},
      {ATTR_NAME_UNAVAILABLE_REASON, ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK,
       "Its controller isn't well"},
      {ATTR_NAME_UNAVAILABLE_REASON, ATTR_VALUE_UNAVAILABLE_REASON_REQUIRE_CONTROLLER_FIRMWARE_UPGRADE,
       "Its controller has to be updated first"},
      {ATTR_NAME_UNAVAILABLE_REASON, ATTR_VALUE_UNAVAILABLE_REASON_SEP_FIRMWARE_BELOW_MINIMUM_REVISION,
       "Its model, or the firmware that it runs, can't be updated so"},
  };
  std::vector<Core::AttributeSource> told;
  if (const auto refused = owner.unavailableOperationReasons().find(operation);
      refused != owner.unavailableOperationReasons().end())
    told.push_back(refused->second);
  if (result) {
    told.assign(1, *result);
    for (const Core::OperationReturn& each : result->results()) told.push_back(each);
  }
  for (const auto& [attribute, value, text] : reasons)
    for (const Core::AttributeSource& source : told)
      if (source.hasAttributeAndIs(attribute, value)) return {false, text};
  return {false, "", std::ranges::any_of(told, may_have_it_all)};
}

Flashed StorageApiVantle::KA_Flash(const std::string& id, ConstBytes image) {
  const Lock lock(*this);
  const Device controller = findDevice(id);
  if (!controller) return false;
  constexpr std::string_view flash = names::OPERATION_WRITE_FLASH_ARRAY_CONTROLLER_FIRMWARE;
  log("\n%u: Sending request to device %s\n", thread_number(), id_of(*controller).c_str());
  const auto result = perform(*controller, *controller, flash, {{names::ATTR_NAME_BUFFER_ADDRESS, image}});
  if (result) log_result(*result, id_of(*controller) + " Kestro Array Flash");
  return flashed(*controller, flash, result);
}

Flashed StorageApiVantle::SEP_Flash(const std::string& id, ConstBytes image, bool reset) {
  const Lock lock(*this);
  const Device processor = findDevice(id), controller = findControllerParent(processor);
  if (!controller) return false;
  constexpr std::string_view flash = names::OPERATION_WRITE_FLASH_SEP_FIRMWARE;
  const std::string label = id_of(*processor) + " SEP Flash";
  log("\n%u: Sending%s request to device %s via %s\n", thread_number(), label.c_str(), id_of(*processor).c_str(),
      id_of(*controller).c_str());
  // The controller offers the operation, and the processor is what it flashes.
  const auto result = perform(
      *controller, *processor, flash,
      {{names::ATTR_NAME_BUFFER_ADDRESS, image},
       {names::ATTR_NAME_UNIQUE_ID, processor->toString()},
       {names::ATTR_NAME_FLASH_TYPE, names::ATTR_VALUE_FLASH_TYPE_SERIAL},
       {names::ATTR_NAME_RESET_SEP, reset ? names::ATTR_VALUE_RESET_SEP_TRUE : names::ATTR_VALUE_RESET_SEP_FALSE}});
  if (result) log_result(*result, label);
  return flashed(*controller, flash, result);
}

bool StorageApiVantle::SEP_CanBeFlashed(const std::string& id) {
  const Lock lock(*this);
  const Device processor = findDevice(id), controller = findControllerParent(processor);
  if (!controller || !Operations::lookupFlashInfo(*processor)) return false;
  return controller->type() == names::ATTR_VALUE_TYPE_HBA || Operations::familyForProcessors(*controller);
}

std::optional<Core::OperationReturn> StorageApiVantle::commit_nvme_firmware(const std::string& id,
                                                                            std::string_view action,
                                                                            Arguments arguments) const {
  constexpr std::string_view flash = names::OPERATION_WRITE_FLASH_PHYSICAL_DRIVE, any_slot = "0";
  const Device drive = findDevice(id);
  if (!drive) return std::nullopt;
  if (!drive->hasOperation(flash)) {
    log("NVME Drive Won't Support Write flash operation \n");
    return std::nullopt;
  }
  arguments.push_back({names::ATTR_NAME_NVME_FIRMWARE_SLOT, any_slot});
  arguments.push_back({names::ATTR_NAME_NVME_FIRMWARE_COMMIT_ACTION, action});
  return perform(*drive, *drive, flash, arguments);
}

std::optional<NvmeImageSent> StorageApiVantle::NVME_WriteBuffer(const std::string& id, ConstBytes image) {
  const Lock lock(*this);
  const auto result = commit_nvme_firmware(id, names::ATTR_VALUE_NVME_FIRMWARE_COMMIT_ACTION_REPLACE_ACTIVATE_ON_RESET,
                                           {{names::ATTR_NAME_BUFFER_ADDRESS, image}});
  if (!result) return std::nullopt;
  const bool succeeded = static_cast<bool>(*result);
  const bool refused = !succeeded && result->hasAttribute(names::ATTR_NAME_NVME_COMMAND_STATUS);
  const bool none = result->hasAttributeAndIs(names::ATTR_NAME_DATA_OFFSET, "0");
  return NvmeImageSent{
      .succeeded = succeeded,
      .wants_reset = result->hasAttribute(names::ATTR_NAME_NVME_RESET_REQUIRED_TO_ACTIVATE_FW),
      .refused = refused,
      .any = !none,
      .all_but_last = !refused && result->hasAttributeAndIs(names::ATTR_NAME_COMMAND_NAME, "NVMe Firmware Commit"),
      .failure = succeeded ? "" : describe(*result)};
}

std::optional<bool> StorageApiVantle::NVME_ActivateWithoutReset(const std::string& id) {
  const Lock lock(*this);
  const auto result =
      commit_nvme_firmware(id, names::ATTR_VALUE_NVME_FIRMWARE_COMMIT_ACTION_ACTIVATE_WITHOUT_RESET, {});
  const bool is_silent = result && !*result && !result->hasAttribute(names::ATTR_NAME_NVME_COMMAND_STATUS);
  return is_silent ? std::nullopt : std::optional(result && *result);
}

bool StorageApiVantle::NVME_NDU_Check(const std::string& id) {
  const Lock lock(*this);
  const Device drive = findDevice(id);
  return drive && drive->hasAttributeAndIsTrue(names::ATTR_NAME_NVME_FW_ACTIVATION_WITHOUT_RESET_SUPPORT);
}

bool StorageApiVantle::PerformRequeryOperation(const std::string& id) {
  const Lock lock(*this);
  const Device controller = findDevice(id);
  return controller &&
         request(controller, names::OPERATION_REQUERY_PHYSICAL_DEVICE,
                 {{names::ATTR_NAME_REQUERY_COMMAND_SUPPORTED, names::ATTR_VALUE_REQUERY_COMMAND_SUPPORTED_TRUE}},
                 "Sending Requery Operation", id_of(*controller));
}

bool StorageApiVantle::switch_hotplug_events(const std::string& id, bool on) {
  const Lock lock(*this);
  const Device controller = findDevice(id);
  if (!controller) return false;
  const std::string label =
      id_of(*controller) + (on ? " Resuming" : " Pausing") + " Background Activity and Hotplug Events ";
  return request(
      controller, names::OPERATION_WRITE_SET_BACKGROUND_ACTIVITY_STATE,
      {{names::ATTR_NAME_BACKGROUND_ACTIVITY_STATE,
        on ? names::ATTR_VALUE_BACKGROUND_ACTIVITY_STATE_ENABLE : names::ATTR_VALUE_BACKGROUND_ACTIVITY_STATE_DISABLE},
       {names::ATTR_NAME_DISABLE_HOTPLUG_EVENTS,
        on ? names::ATTR_VALUE_DISABLE_HOTPLUG_EVENTS_FALSE : names::ATTR_VALUE_DISABLE_HOTPLUG_EVENTS_TRUE}},
      "Sending" + label + " request", label);
}

Flashed StorageApiVantle::BMIC_PauseHotplugEvents(const std::string& id) {
  const Lock lock(*this);
  if (switch_hotplug_events(id, false)) return true;
  const Device controller = findDevice(id);
  if (!controller) return false;
  return flashed(*controller, names::OPERATION_WRITE_SET_BACKGROUND_ACTIVITY_STATE, {});
}

bool StorageApiVantle::BMIC_ResumeHotplugEvents(const std::string& id) { return switch_hotplug_events(id, true); }

}  // namespace hal
