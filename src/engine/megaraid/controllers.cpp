// Finds the MegaRAID controllers, whichever driver they have.
#include <algorithm>

#include "base/search_gaps.hpp"
#include "base/text.hpp"
#include "engine/megaraid/controller.hpp"

namespace megaraid {
namespace {

constexpr std::size_t most_controllers = 64;

struct OlderDriver {
  std::string_view name;
  const char* node;
  const char* entries;  ///< where it lists its adapters on hosts before ESXi 4.0
  MegaraidIoctl command = MegaraidIoctl::command;
};
constexpr OlderDriver hardware_raid{"megaraid_sas", "/dev/megaraid_sas_ioctl", "/proc/scsi/megaraid_sas/hba_map"};
constexpr OlderDriver perc9{"megaraid_perc9", "/dev/megaraid_perc9_ioctl", "/proc/scsi/megaraid_perc9/hba_map"};
constexpr OlderDriver software_raid{software_raid_driver, "/dev/megaraid_swr_ioctl_node", "/proc/scsi/megasr/hba_map",
                                    MegaraidIoctl::software_raid_command};

bool is_before_esxi_4() {
  const int major = leading_number<int>(host::machine().system_version().value_or(""));
  return major >= 1 && major <= 3;
}

std::vector<Megaraid_Adapter> adapters_in(const std::string& entries) {
  std::vector<Megaraid_Adapter> adapters;
  for (const std::string& host : host::machine().list_entries(entries)) {
    const std::optional<std::string> text = host::machine().read_entry(entries + "/" + host + "/bus_devfn");
    if (!text) continue;
    const auto place = leading_number<std::uint32_t>(*text);
    adapters.push_back({.bus = static_cast<std::uint8_t>(place >> 16),
                        .device = static_cast<std::uint8_t>(place >> 8),
                        .function = static_cast<std::uint8_t>(place),
                        .host = leading_number<std::uint16_t>(host)});
  }
  return adapters;
}

std::vector<Megaraid_Adapter> adapters_of(const NodeRoad& road) {
  std::vector<Megaraid_Adapter> adapters;
  while (adapters.size() < most_controllers) {
    const auto adapter = road.find_adapter(static_cast<std::uint32_t>(adapters.size()));
    if (!adapter) break;
    adapters.push_back(*adapter);
  }
  return adapters;
}

void add(std::vector<Controller>& controllers, const Megaraid_Adapter& adapter, std::uint32_t domain,
         std::string_view driver, std::shared_ptr<const Road> road) {
  if (controllers.size() == most_controllers) return;
  Controller& controller = controllers.emplace_back(
      static_cast<std::uint32_t>(controllers.size()), adapter.host,
      std::array<std::uint32_t, 4>{adapter.bus, adapter.device, adapter.function, domain}, driver, std::move(road));
  Megaraid_ControllerInfo info;
  ask(controller, MegaraidCommand::controller_info, info);
  controller.has_many_logical_drives = info.abilities & 1 << 5;
}

void add_behind(const OlderDriver& driver, std::vector<Controller>& controllers) {
  const host::Asking asked("the driver " + std::string(driver.name));
  auto [node, error] = host::machine().open_node(driver.node, host::Access::read);
  if (!node) return search_gaps::add_unopened(driver.node, error, unseen::direct_drives);
  const auto road = std::make_shared<const NodeRoad>(std::move(node), driver.command);
  for (const Megaraid_Adapter& adapter : is_before_esxi_4() ? adapters_in(driver.entries) : adapters_of(*road))
    add(controllers, adapter, 0, driver.name, road);
}

/// Fails when the driver has controllers and is too old to serve this program.
Status add_behind_native_driver(std::vector<Controller>& controllers) {
  const host::Asking asked("the native MegaRAID driver");
  constexpr std::uint32_t most_numbers = 1024;
  struct Kind {
    std::uint8_t major;
    std::string_view name;
  };
  std::vector<std::pair<std::string_view, std::shared_ptr<const NativeRoad>>> roads;
  for (const auto& [major, name] : {Kind{254, "lsi_mr3"}, Kind{253, "dell_shared_perc8"}})
    for (std::uint32_t number = 0; number < most_numbers && roads.size() < most_controllers; ++number)
      if (auto road = NativeRoad::open(major, number)) roads.emplace_back(name, std::move(road));
  if (roads.empty()) return done;
  if (!roads.front().second->serves_this_program()) return driver_too_old;
  for (const auto& [name, road] : roads) add(controllers, road->adapter(), road->pci_domain(), name, road);
  return done;
}

}  // namespace

std::string in_words(const Controller& controller) {
  return "the MegaRAID controller " + std::to_string(controller.id);
}

Found find_controllers() {
  Found found;
  std::vector<Controller>& controllers = found.controllers;
  const auto sorted = [&](const auto& search) {
    const auto before = static_cast<std::ptrdiff_t>(controllers.size());
    search();
    std::ranges::stable_sort(controllers.begin() + before, controllers.end(), {}, &Controller::place);
  };
  sorted([&] { add_behind(hardware_raid, controllers); });
  sorted([&] { add_behind(perc9, controllers); });
  sorted([&] { found.status = add_behind_native_driver(controllers); });
  sorted([&] { add_behind(software_raid, controllers); });
  return found;
}

}  // namespace megaraid
