// Which of the devices that can be flashed somebody wants to have flashed.
#pragma once

#include <string>
#include <vector>

#include "engine/installer/installer_state.hpp"
#include "engine/xml/selection_xml_handler.hpp"

namespace KestroComponent {

/// The file's one question: whether all devices that it selects are to run their new firmware after a reboot only.
inline constexpr const char* userOptionForDeferredUpdate = "Use deferred update on selected devices";

struct FlashTargets {
  hal::FlashDevices devices;
  std::vector<DunmarDrive> dunmar;
  std::vector<PelloxDrive> pellox;
};

/// Asks at the console.
FlashTargets userSelectFlashTargets(const InstallerState& state);

void parseSelectionFile(RunContext& run, SelectionXmlHandler& selection, const std::string& path);

/// Throws when the file selects a device that can't be flashed. The file also tells when the new firmware is to run.
hal::FlashDevices userSelectXmlFlashTargets(const InstallerState& state, const SelectionXmlHandler& selection);
template <class Drive>
std::vector<Drive> userSelectXmlFlashTargets(RunContext& run, const std::vector<Drive>& candidates,
                                             const SelectionXmlHandler& selection) {
  std::vector<Drive> selected = selection.filter(candidates);
  run.logger.logEvent(ComponentLogger::refused_by_user, static_cast<unsigned>(candidates.size() - selected.size()));
  return selected;
}

}  // namespace KestroComponent
