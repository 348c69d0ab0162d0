#include "engine/installer/selection.hpp"

#include "engine/installer/tool_error.hpp"
#include "engine/runtime/questioner.hpp"

namespace KestroComponent {

using enum ComponentLogger::Output;

namespace {

std::string menu_row(const hal::FlashDeviceBase& device) {
  if (dynamic_cast<const hal::FlashDevice::SEP*>(&device)) return device.title();
  return device.model() + " " + device.title() + " (" + device.firmware() + ")";
}
std::string menu_row(const DunmarDrive& drive) {
  return drive.model + " Drive " + drive.getid() + " (" + drive.controller.model + " in Slot " +
         std::to_string(drive.controller.pci_slot) + ")(" + drive.firmware + ")";
}
std::string menu_row(const PelloxDrive& drive) {
  return drive.model + " NVME HBA PCIe Data Center SSD in slot " + drive.slot + " (" + drive.firmware + ")";
}

/// Returns the chosen rows.
std::vector<std::size_t> ask(const std::vector<std::string>& rows, ComponentLogger& logger) {
  constexpr std::size_t page_size = 22;
  try {
    return Questioner().userSelectFromMenu(rows, "Select which devices to flash ", page_size);
  } catch (const Questioner::EndOfInputException&) {
    logger.printf(everywhere,
                  "\nNobody answers here. With --silent the package flashes all that need it, without asking.\n");
    throw;
  }
}

}  // namespace

FlashTargets userSelectFlashTargets(const InstallerState& state) {
  const std::vector<hal::FlashDeviceBase*> devices(state.flashCandidates.begin(), state.flashCandidates.end());
  const std::vector<DunmarDrive>& dunmar = state.dunmar.candidateDrives;
  const std::vector<PelloxDrive>& pellox = state.pellox.candidateDrives;
  std::vector<std::string> rows;
  for (const hal::FlashDeviceBase* device : devices) rows.push_back(menu_row(*device));
  for (const DunmarDrive& drive : dunmar) rows.push_back(menu_row(drive));
  for (const PelloxDrive& drive : pellox) rows.push_back(menu_row(drive));

  FlashTargets targets;
  state.run->logger.logEvent(ComponentLogger::refused_by_component,
                             static_cast<unsigned>(state.silentDevices.size()));  // they aren't offered
  if (rows.empty()) return targets;
  const std::vector<std::size_t> chosen = ask(rows, state.run->logger);
  state.run->logger.logEvent(ComponentLogger::refused_by_user, static_cast<unsigned>(rows.size() - chosen.size()));
  for (std::size_t row : chosen) {
    if (row < devices.size())
      targets.devices.insert(devices[row]);
    else if ((row -= devices.size()) < dunmar.size())
      targets.dunmar.push_back(dunmar[row]);
    else
      targets.pellox.push_back(pellox[row - dunmar.size()]);
  }
  return targets;
}

void parseSelectionFile(RunContext& run, SelectionXmlHandler& selection, const std::string& path) {
  asToolError("Error when parsing Selection XML file", [&] { selection.parseFile(path); });
  run.logger.printf(engineering, "%s", selection.toStr().c_str());
}

hal::FlashDevices userSelectXmlFlashTargets(const InstallerState& state, const SelectionXmlHandler& selection) {
  using FlashType = hal::FlashDeviceBase::FlashType;
  ComponentLogger& logger = state.run->logger;
  const hal::FlashDevices candidates = state.wanted();
  hal::FlashDevices selected = selection.filter(candidates);
  logger.logEvent(ComponentLogger::refused_by_user, static_cast<unsigned>(candidates.size() - selected.size()));
  const bool online = SystemInterface::isOnline();
  for (const UserOption& option : selection.getOptions()) {
    if (option.name != userOptionForDeferredUpdate || option.value != "true") continue;
    for (hal::FlashDeviceBase* device : selected)
      if (!device->setFlashType(FlashType::deferred, online) && !online)
        logger.printf(logs,
                      "Device %s does not support deferred flash - will flash immediate since system is offline\n",
                      device->title().c_str());
  }
  return selected;
}

}  // namespace KestroComponent
