#include "engine/installer/unseen_devices.hpp"

#include <algorithm>
#include <cstdio>

#include "base/text.hpp"
#include "engine/flash/device_filters.hpp"
#include "engine/installer/report.hpp"

namespace KestroComponent {

using hal::FlashDevice::Ctrl;

namespace {

/// The devices that the package can be for, as search_gaps.hpp tells them apart.
unsigned kinds_in(const ComponentXmlHandler& component) {
  const auto is_in = [](const std::string& type, std::string_view name) { return name.find(type) != name.npos; };
  unsigned kinds = component.getFirmwareImageName().empty() ? unseen::only_itself : unseen::direct_drives;
  for (const Requirement& requirement : getSupportedRequirements(component)) {
    const std::string type = upper_case(requirement.type);
    if (type == "SEP")
      kinds |= unseen::processors;
    else if (is_in(type, "SAS") || is_in(type, "SATA"))
      kinds |= unseen::sas_and_sata_drives;
    else
      kinds |= is_in(type, "NVME") ? unseen::nvme_drives : unseen::controllers;
  }
  return kinds;
}

}  // namespace

void report_gaps(InstallerState& state) {
  state.gaps = search_gaps::all();
  std::vector<std::string> titles;
  for (const SearchGap& gap : state.gaps) titles.push_back(gap.who + (gap.why.empty() ? "" : ": " + gap.why));
  log_report(*state.run, ComponentLogger::everywhere,
             {"These didn't answer all that they were asked", titles, "Not all that hangs on them is found"});
}

bool is_in_gaps(const InstallerState& state, const Ctrl& controller) {
  // Its PCI address is a part of the words.
  const auto number = [&](std::string_view part) { return leading_number<unsigned>(controller.getAttr(part)); };
  char address[32];
  std::snprintf(address, sizeof address, "%04x:%02x:%02x.%x", number(names::ATTR_NAME_PCI_DOMAIN),
                number(names::ATTR_NAME_PCI_BUS), number(names::ATTR_NAME_PCI_DEVICE),
                number(names::ATTR_NAME_PCI_FUNCTION));
  return std::ranges::any_of(state.gaps, [&](const SearchGap& gap) { return gap.who.ends_with(address); });
}

Outcome outcome_with_gaps(const InstallerState& state, const Outcome& outcome) {
  const RunContext& run = *state.run;
  const bool took_all = run.options.hasOpt('s') && !run.options.hasOpt('u');
  if (!outcome.says_nothing_was_needed() || !took_all || run.options.hasOpt("force-ignore-bad-dev-status"))
    return outcome;
  const unsigned kinds = kinds_in(run.component);
  if (std::ranges::none_of(state.gaps, [&](const SearchGap& gap) { return gap.hides & kinds; })) return outcome;
  Outcome unseen = outcomes::DevicesUnseen;
  if (!outcome.text().empty()) unseen.remark(outcome.text());
  return unseen;
}

}  // namespace KestroComponent
