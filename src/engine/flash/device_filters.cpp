#include "engine/flash/device_filters.hpp"

#include <algorithm>
#include <filesystem>
#include <memory>
#include <system_error>

#include "base/text.hpp"
#include "engine/direct/direct_device.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/files.hpp"
#include "engine/runtime/version.hpp"
#include "engine/xml/xml_device_matcher.hpp"

namespace KestroComponent {

using namespace Extensions;
using hal::FlashDeviceBase;
using hal::FlashDevice::Disk;
using enum DeviceFilter::Verdict;

namespace {

DeviceFilter::Verdict keep_if(bool good) { return good ? keep : drop; }

void add_all_below(FlashDeviceBase& device, hal::FlashDevices& devices) {
  devices.insert(&device);
  for (hal::DeviceBase* child : device.getChildren())
    if (auto* const below = dynamic_cast<FlashDeviceBase*>(child)) add_all_below(*below, devices);
}

DeviceFilter::Verdict ask(const DeviceFilter& filter, FlashDeviceBase& device) try {
  return device.getInterface() && !device.getID().empty() ? filter.judge(device) : drop_all;
} catch (const DirectDevice::UntoldException&) {
  return keep;
}

void walk(FlashDeviceBase& device, DeviceFilter& filter) {
  const DeviceFilter::Verdict verdict = ask(filter, device);
  if (verdict == drop_all && !device.isRoot()) return add_all_below(device, filter.dropped);
  (verdict == keep ? filter.kept : filter.dropped).insert(&device);
  for (hal::DeviceBase* child : device.getChildren())
    if (auto* const below = dynamic_cast<FlashDeviceBase*>(child)) walk(*below, filter);
}

hal::FlashDevices kept_by_all(hal::FlashDevices devices, const DeviceFilters& filters) {
  std::erase_if(devices, [&](FlashDeviceBase* device) {
    return std::ranges::any_of(filters, [&](const DeviceFilter* filter) { return filter->dropped.contains(device); });
  });
  return devices;
}

std::string protocol(const hal::DeviceBase& device) {
  const auto* const disk = dynamic_cast<const Disk*>(&device);
  if (!disk) return device.getAttr(names::ATTR_NAME_TYPE);
  if (disk->isDiskType(Disk::ProtocolSAS)) return "SAS";
  if (disk->isDiskType(Disk::ProtocolSATA)) return "SATA";
  if (disk->isDiskType(Disk::ProtocolNVMe)) return "NVME";
  return disk->getAttr(names::ATTR_NAME_INTERFACE);
}

/// Somebody who gives one of the options has the rule not hold.
DeviceFilter unless(std::initializer_list<const char*> options, const RunContext& run, DeviceFilter filter) {
  if (std::ranges::any_of(options, [&](const char* option) { return run.options.hasOpt(option); }))
    filter.judge = [](FlashDeviceBase&) { return keep; };
  return filter;
}

/// Otherwise it is a drive with a record.
bool is_in_tree(const FlashDeviceBase& device) { return device.getParent(); }

/// Other makers' drives have versions of their own.
std::partial_ordering compare_to_package(const RunContext& run, const FlashDeviceBase& device) {
  if (!isFlashTargetQN(device)) return std::partial_ordering::unordered;
  return compare_firmware(
      device, is_in_tree(device) ? run.component.getVersion(device, run.directory) : run.component.getVersion());
}

/// By its own verdict, or by that on a device above it.
bool is_left_out(FlashDeviceBase& device, const DeviceFilter& filter) {
  if (ask(filter, device) != keep) return true;
  for (hal::DeviceBase* above = device.getParent(); above && !above->isRoot(); above = above->getParent())
    if (auto* const judged = dynamic_cast<FlashDeviceBase*>(above); judged && ask(filter, *judged) == drop_all)
      return true;
  return false;
}

/// Drives behind these adapters look as if they could be flashed.
bool hides_its_drives(const hal::DeviceBase& controller) {
  constexpr std::size_t name_offset = std::string_view("Generic HBA ").size();
  const std::string title = controller.title();
  const std::string_view name = std::string_view(title).substr(std::min(name_offset, title.size()));
  return name.starts_with("MegaRAID") || name.starts_with("AIC-7899P U160/m");
}

OutcomeOr<MayBeFlashed> check_identity(const Identity& chosen, const Identity& now) {
  if (now.model == chosen.model && now.has_serial_number_of(chosen)) return MayBeFlashed();
  return Outcome(outcomes::FlashNotAllowed)
         << "Another device is in its place: " << now.model << " " << now.serial_number;
}

/// The expression in TASK.xml.
class Restriction {
 public:
  Restriction(const Xml::XmlHandlerElement& expression, Moment moment) : matcher_(expression) {
    matcher_.setupEndExpressionHandler("expr-recursive", [this](const auto&, bool holds) {
      is_recursive_ = is_recursive_ || holds;
      return holds;
    });
    // Has the device flashed after a reboot, and leaves it out only when it can't do that. By the time of its flash
    // somebody may have chosen otherwise.
    matcher_.setupEndExpressionHandler("expr-defer", [this, moment](const auto&, bool holds) {
      constexpr auto deferred = FlashDeviceBase::FlashType::deferred;
      const bool asks_only = moment == Moment::flash;
      return holds && !(asks_only ? device_->supportFlashType(deferred) : device_->setFlashType(deferred, false));
    });
  }

  DeviceFilter::Verdict judge(FlashDeviceBase& device) {
    device_ = &device;
    is_recursive_ = false;
    if (!matcher_.match(device)) return keep;
    return is_recursive_ ? drop_all : drop;
  }

 private:
  Xml::XmlDeviceMatcher matcher_;
  FlashDeviceBase* device_ = nullptr;
  bool is_recursive_ = false;
};

}  // namespace

hal::FlashDevices find_flashable(FlashDeviceBase& root, const DeviceFilters& filters) {
  for (DeviceFilter* filter : filters) walk(root, *filter);
  hal::FlashDevices devices;
  add_all_below(root, devices);
  return kept_by_all(std::move(devices), filters);
}

hal::FlashDevices find_flashable(const hal::FlashDevices& devices, const DeviceFilters& filters) {
  for (DeviceFilter* filter : filters)
    for (FlashDeviceBase* device : devices)
      (ask(*filter, *device) == keep ? filter->kept : filter->dropped).insert(device);
  return kept_by_all(devices, filters);
}

bool Requirement::satisfy(const FlashDeviceBase& device) const {
  const std::string model = device.flashModel();
  if (name.empty() || model.empty()) return false;
  switch (device.type()) {
    case hal::TypeSep:
    case hal::TypeKestroArray: return upper_case(name) == upper_case(model);
    case hal::TypeDrive:
    case hal::TypeNonKestroDrive: {
      const hal::DeviceBase* const controller = device.getCtrl();
      return !type.empty() && upper_case(protocol(device)).find(upper_case(type)) != std::string::npos && controller &&
             !hides_its_drives(*controller) && model == name;
    }
    default: return false;
  }
}

std::vector<Requirement> getSupportedRequirements(const ComponentXmlHandler& component) {
  std::vector<Requirement> requirements;
  const Xml::XmlHandlerElement& root = component.getNode("");
  constexpr std::string_view prefix = "firmware:sd:", path = ComponentXmlHandler::xmlPathToTargetModels;
  for (std::size_t i = 0; root.hasElement(path, i); ++i) {
    const Xml::XmlHandlerElement& element = root.getElement(path, i);
    std::string type(trimmed(element("sw_key/sw_key_expectedpath")));
    if (String::startsWithi(type, prefix)) type.erase(0, prefix.size());
    requirements.push_back({std::string(trimmed(element["sw_key/name"])), type});
  }
  return requirements;
}

DeviceFilter SupportFilter(const std::vector<Requirement>& requirements) {
  std::vector<std::string> texts;
  for (const auto& [name, type] : requirements) texts.push_back(name + "/" + type);
  return {.rule = texts.empty() ? "" : "Requires ANY of Model/Type: " + Container::join(texts, ","),
          .judge = [requirements](FlashDeviceBase& device) {
            return keep_if(std::ranges::any_of(
                requirements, [&](const Requirement& requirement) { return requirement.satisfy(device); }));
          }};
}

namespace {

/// A SAS drive of the tree knows the commands that it is to be flashed with.
DeviceFilter SpecFilter() {
  return {.rule = "Disk devices must have SPC-2, SPC-3, SPC-4 or SPC-5", .judge = [](FlashDeviceBase& device) {
            const auto* const disk = dynamic_cast<const Disk*>(&device);
            // One that doesn't say is refused as silent when its turn comes, and not as old.
            if (!disk || !is_in_tree(*disk) || !disk->isDiskType(Disk::ProtocolSAS) || hidesItsVendor(*disk))
              return keep;
            constexpr int spc2 = 4, spc5 = 7;
            const int revision = leading_number<int>(disk->getAttr(names::PhysicalDriveAttrSPCRev), 16);
            return keep_if(revision >= spc2 && revision <= spc5);
          }};
}

/// New firmware can be brought to the device: behind some controllers it can't to enclosure processors.
DeviceFilter ReachFilter() {
  return {.rule = "There is no way to update it behind this controller", .judge = [](FlashDeviceBase& device) {
            const auto* const processor = dynamic_cast<const hal::FlashDevice::SEP*>(&device);
            return keep_if(!processor || processor->commands().SEP_CanBeFlashed(processor->getID()));
          }};
}

/// The device and all that it works with are well, unless the run is told to ignore that.
DeviceFilter StatusFilter(const RunContext& run) {
  return unless({"force-ignore-bad-dev-status"}, run,
                {.rule = "Requires device and all attached and associated devices to have \"OK\" status",
                 .judge = [](FlashDeviceBase& device) {
                   if (!device.isOk() || !device.areParentsOk()) return drop_all;
                   return keep_if(device.areAssociatesOk() && device.areAcquaintancesOk());
                 }});
}

/// What TASK.xml says. At the choice it can also have a device flashed after a reboot only.
DeviceFilter RestrictionFilter(RunContext& run, Moment moment) {
  const auto& restrictions = run.task.getNode("dependencies/restrictions").getElements();
  const auto restriction = restrictions.empty() ? nullptr : std::make_shared<Restriction>(restrictions.front(), moment);
  const auto judge = [restriction, &run](FlashDeviceBase& device) {
    try {
      return restriction ? restriction->judge(device) : keep;
    } catch (const DirectDevice::UntoldException& question) {
      run.logger.printf(ComponentLogger::engineering, "TASK.xml doesn't count for %s: %s\n", device.getID().c_str(),
                        question.what());
      return keep;
    }
  };
  const std::string text = run.task.getNode("dependencies/description").getValue();
  const std::string description = Extensions::Container::join(Extensions::String::split(text, " \t\r\n"), " ");
  return {.rule = description.empty() ? "TASK.xml doesn't allow their update" : description, .judge = judge};
}

DeviceFilter ImageFilter(const RunContext& run) {
  return {.rule = "The package has no firmware image for drives behind such controllers",
          .judge = [has_image = !image_for_drives(run).empty()](FlashDeviceBase& device) {
            return keep_if(has_image || is_in_tree(device));
          }};
}

}  // namespace

std::vector<RefusalRule> refusal_rules(RunContext& run, Moment moment) {
  constexpr bool all_roads = true, tree_only = false, for_good = true;
  using enum RefusalRule::Manner;
  return {
      // clang-format off
      {RestrictionFilter(run, moment), all_roads, counted},
      {SpecFilter(), tree_only, quietly},
      {ReachFilter(), tree_only, aloud, for_good},
      {StatusFilter(run), all_roads, to_be_named},
      {ImageFilter(run), all_roads, to_be_named},
      // clang-format on
  };
}

std::string image_for_drives(const RunContext& run) {
  const std::string name = run.component.getFirmwareImageName();
  const std::string path = FileManager::FileInterface::join(run.directory, name);
  std::error_code error;
  const bool usable = !name.empty() && std::filesystem::is_regular_file(path, error) &&
                      std::filesystem::file_size(path, error) > 0 && !error;
  return usable ? path : "";
}

std::string fault_of(const FlashDeviceBase& device) {
  const hal::Health health = device.areAllOk();
  if (health) return {};
  const std::string why = health.device->getAttr(names::ATTR_NAME_UNAVAILABLE_REASON_COMMENT);
  return "Status" + (health.device == &device ? "" : " of " + health.device->title()) + ": " + health.word() +
         (why.empty() ? "" : " (" + why + ")");
}

std::string fault_of(const DirectDrive& drive) {
  const std::string fault = drive.fault();
  return fault.empty() ? "" : "Status: " + hal::Health{false, fault}.word();
}

bool isFlashTargetQN(const FlashDeviceBase& device) {
  if (!device.getInterface()) return false;
  const auto* const disk = dynamic_cast<const Disk*>(&device);
  return !disk || !disk->isDiskType(Disk::ProtocolSAS) ||
         disk->getAttr(names::PhysicalDriveAttrVendor) == names::PhysicalDriveAttrVendorValueQN;
}

bool hidesItsVendor(const FlashDeviceBase& device) {
  const auto* const disk = dynamic_cast<const Disk*>(&device);
  return disk && disk->isDiskType(Disk::ProtocolSAS) && disk->getAttr(names::PhysicalDriveAttrVendor).empty();
}

std::strong_ordering compare_firmware(const FlashDeviceBase& device, const std::string& package_version) {
  const std::string firmware = device.firmware();
  if (!dynamic_cast<const Disk*>(&device)) return compare_versions(firmware, package_version);
  if (!is_in_tree(device)) return QNDriveVersion(last_four(firmware)) <=> QNDriveVersion(last_four(package_version));
  return last_four(firmware) <=> last_four(package_version);
}

DeviceFilter DeviceVendorFilter(const RunContext& run) {
  return unless(
      {"force"}, run,
      {.rule = "Non-QN devices require --force on command-line",
       .judge = [](FlashDeviceBase& device) { return keep_if(isFlashTargetQN(device) || hidesItsVendor(device)); },
       .outcome = outcomes::FlashNotRequired});  // they needn't be up to date
}

DeviceFilter BlankVersionFilter(const RunContext& run) {
  return unless({"force"}, run,
                {.rule = "Controllers that don't tell their firmware version require --force on command-line",
                 .judge =
                     [](FlashDeviceBase& device) {
                       // One that doesn't answer at all is refused as silent when its turn comes.
                       const auto* const controller = dynamic_cast<const hal::FlashDevice::Ctrl*>(&device);
                       return keep_if(!controller || !controller->isType(hal::TypeKestroArray) ||
                                      controller->is_silent() || !trimmed(controller->firmware()).empty());
                     },
                 .outcome = outcomes::NoFlashAttemptMade});
}

DeviceFilter DowngradeFilter(const RunContext& run) {
  return unless({"force", "downgrade"}, run,
                {.rule = "Device(s) have newer firmware versions and can only be updated with --force or --downgrade",
                 .judge = [&run](FlashDeviceBase& device) { return keep_if(!(compare_to_package(run, device) > 0)); },
                 .outcome = outcomes::NoFlashAttemptMade});
}

DeviceFilter RewriteFilter(const RunContext& run) {
  return unless({"force", "rewrite"}, run,
                {.rule = "Device(s) are up-to-date and can only be updated with --force or --rewrite",
                 .judge = [&run](FlashDeviceBase& device) { return keep_if(!(compare_to_package(run, device) == 0)); },
                 .outcome = outcomes::FlashNotRequired});
}

Identity Identity::of(const hal::DeviceBase& device) {
  return {is_drive(device.type()) ? device.getAttr(names::ATTR_NAME_DRIVE_MODEL) : device.flashModel(),
          device.serialNumber()};
}

bool Identity::has_serial_number_of(const Identity& other) const {
  const std::string_view one = serial_number, two = other.serial_number;
  return one.empty() == two.empty() && (one.find(two) != one.npos || two.find(one) != two.npos);
}

OutcomeOr<MayBeFlashed> judge_again(RunContext& run, const Identity& chosen, FlashDeviceBase& device) {
  if (const auto refusal = check_identity(chosen, Identity::of(device))) return refusal;
  for (const RefusalRule& rule : refusal_rules(run, Moment::flash))
    if ((rule.is_for_all_roads || is_in_tree(device)) && is_left_out(device, rule.filter))
      return Outcome(rule.filter.outcome) << rule.filter.rule;
  for (const DeviceFilter& filter :
       {DeviceVendorFilter(run), BlankVersionFilter(run), DowngradeFilter(run), RewriteFilter(run)})
    if (is_left_out(device, filter)) return Outcome(filter.outcome) << filter.rule;
  return MayBeFlashed();
}

bool keeps(const DeviceFilter& filter, FlashDeviceBase& device) { return ask(filter, device) == keep; }

bool keeps(const DeviceFilter& filter, const DirectDrive& drive) {
  DirectDevice device(drive);
  return ask(filter, device.device) == keep;
}

OutcomeOr<MayBeFlashed> judge_again(RunContext& run, const DirectDrive& chosen, const DirectDrive& now) {
  DirectDevice device(now);
  return judge_again(run, Identity::of(DirectDevice(chosen).device), device.device);
}

OutcomeOr<MayBeFlashed> check_identity(const DirectDrive& chosen, const DirectDrive& now) {
  return check_identity(Identity::of(DirectDevice(chosen).device), Identity::of(DirectDevice(now).device));
}

}  // namespace KestroComponent
