#include "engine/installer/discovery.hpp"

#include <map>
#include <string_view>

#include "engine/installer/installer_exit.hpp"
#include "engine/installer/run_files.hpp"
#include "engine/installer/selection.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/files.hpp"
#include "engine/xml/discovery_xml_handler.hpp"

namespace KestroComponent {

using hal::DeviceBase;
using hal::FlashDevice::Ctrl;
using hal::FlashDevice::Disk;
using hal::FlashDevice::SEP;
using S = hal::AttributeSymbols;
using Extensions::String::times;

namespace {

constexpr int logs = ComponentLogger::summary | ComponentLogger::engineering;
constexpr int terminal = ComponentLogger::terminal;

// clang-format off
constexpr char introduction[] =
    "\n"
    "Kestro Component %8s System inventory %02d/%02d/%4d %02d:%02d\n"
    "===========================================================================\n"
    "This Kestro Component-independent list shows the devices on your system and\n"
    "identifies those which should be capable of being updated non-disruptively;\n"
    "the final determination, however, can only be made by the Kestro Component\n"
    "that delivers a given version of firmware - this is because each firmware\n"
    "release can have its own installation requirements, and may require, for\n"
    "instance, that a drive be spun down or a device power-cycled, which would\n"
    "rule NDU out. Devices which are capable of being updated by the Kestro\n"
    "Component that is generating this inventory are marked with an asterisk.\n"
    "\n"
    "This inventory only shows NDU capability for on-line updates because it should\n"
    "be possible to update any device when running off-line. The information shown\n"
    "is intended to help you locate specific physical hardware, but not to fully\n"
    "characterize it.\n"
    "\n"
    "The assessment of a given disk's NDU capability is based on both its own\n"
    "characteristics and those of the controller through which it is accessed,\n"
    "so it can be invalidated by moving a disk to a different controller.\n";

constexpr char controller_table[] =
    "\n"
    "-----------------|---------------------|------|----------------------|-----------|---------|---------|----------|---------|\n"
    " Controller Type |   Controller Name   | Slot |    Serial Number     | Firmware  |   Bus   | Domain  | Function | Device  |\n"
    "-----------------|---------------------|------|----------------------|-----------|---------|---------|----------|---------|\n"
    "%-1s %-14s | %-19s | %-4s | %-20s | %-9s | %-7s | %-7s | %-8s | %-7s |\n"
    "==========================================================================================================================\n";

constexpr char sep_head[] =
    "-------------------|------|----------------------|-------------|\n"
    "    SEP Model      |  FW  |    Serial Number     |  Location   |\n"
    "-------------------|------|----------------------|-------------|\n";

constexpr char drive_head[] =
    "-------------------|----------|---------|--------------|-----------------|------|----------------------|-------------|\n"
    "       Model       | Protocol |  Type   |  NDU Method  | Deferred Method |  FW  |    Serial Number     |  Location   |\n"
    "-------------------|----------|---------|--------------|-----------------|------|----------------------|-------------|\n";
// clang-format on

/// What is below one controller.
struct Attached {
  DeviceBase::Devices processors;
  DeviceBase::Devices drives;
};
using DeviceMap = std::map<const DeviceBase*, Attached, UniqueInterface::compare_ptr>;

void buildDeviceMap(DeviceBase& node, DeviceMap& map) {
  if (dynamic_cast<const Ctrl*>(&node))
    map.try_emplace(&node);
  else if (const DeviceBase* const controller = node.getCtrl()) {
    if (dynamic_cast<const SEP*>(&node) && !node.flashModel().empty()) map[controller].processors.insert(&node);
    if (dynamic_cast<const Disk*>(&node) && !node.model().empty()) map[controller].drives.insert(&node);
  }
  for (DeviceBase* child : node.getChildren()) buildDeviceMap(*child, map);
}

std::string or_dashes(const std::string& text, std::size_t width) { return text.empty() ? times("-", width) : text; }

/// Prints the tables of one controller.
class Listing {
 public:
  explicit Listing(const InstallerState& state) : state_(state) {}

  void print(const Ctrl& controller, const Attached& attached) const {
    const bool array = controller.isType(hal::TypeKestroArray);
    const auto place = [&](hal::Symbol of_array, hal::Symbol of_adapter) {
      return controller.getAttr(array ? of_array : of_adapter);
    };
    const int slot = Extensions::String::toNumber<int>(place(&S::CtrlAttrSlot, &S::HbaAttrSlot));
    printf(controller_table, mark(controller), hal::toStr(controller.type()), controller.model().substr(0, 19),
           std::to_string(slot), or_dashes(controller.getAttr(&S::CtrlAttrSerialNumber), 20),
           or_dashes(controller.firmware(), 9).substr(0, 9), place(&S::CtrlAttrPciBus, &S::HbaAttrPciBus),
           or_dashes(place(&S::CtrlAttrPciDomain, &S::HbaAttrPciDomain), 7),
           or_dashes(place(&S::CtrlAttrPciFunction, &S::HbaAttrPciFunction), 8),
           or_dashes(place(&S::CtrlAttrPciDevice, &S::HbaAttrPciDevice), 7));
    if (!attached.processors.empty()) {
      printf(sep_head);
      for (const DeviceBase* processor : attached.processors) print_processor(*processor);
      printf("===============================================================\n");
    }
    printf("\n");
    if (!attached.drives.empty()) {
      printf(drive_head);
      for (const DeviceBase* drive : attached.drives) print_drive(dynamic_cast<const Disk&>(*drive));
    }
    printf("\n");
  }

 private:
  template <class... Texts>
  void printf(const char* format, const Texts&... texts) const {
    state_.run->logger.printf(terminal, format, texts.c_str()...);
  }

  std::string mark(const DeviceBase& device) const {
    const auto& supported = state_.supportedDevices;
    return supported.contains(dynamic_cast<hal::FlashDeviceBase*>(const_cast<DeviceBase*>(&device))) ? "*" : " ";
  }

  /// "1I:2:3"; dashes when the port isn't known.
  static std::string location(const DeviceBase& device, hal::Symbol port, std::initializer_list<hal::Symbol> others) {
    std::string text = device.getAttr(port);
    if (text.empty()) return times("-", 11);
    for (const hal::Symbol part : others) text += ":" + device.getAttr(part);
    return text;
  }

  void print_processor(const DeviceBase& processor) const {
    printf("%-1s %-16s | %-4s | %-20s | %-11s |\n", mark(processor), or_dashes(processor.model(), 16).substr(0, 16),
           processor.firmware(), processor.getAttr(&S::SEPAttrWWID).substr(0, 20),
           location(processor, &S::SEPAttrPort, {&S::SEPAttrBox}));
  }

  void print_drive(const Disk& drive) const {
    using enum Disk::FlashType;
    printf("%-1s %-16s | %-8s | %-7s | %-12s | %-15s | %-4s | %-20s | %-11s |\n", mark(drive),
           or_dashes(drive.model(), 16), Disk::toStr(drive.protocol()), Disk::toStr(drive.diskType()),
           or_dashes(drive.toStr(ndu), 12), or_dashes(drive.toStr(deferred), 15), drive.firmware(),
           drive.getAttr(&S::PhysicalDriveAttrSerialNumber),
           location(drive, &S::PhysicalDriveAttrPort, {&S::PhysicalDriveAttrBox, &S::PhysicalDriveAttrBay}));
  }

  const InstallerState& state_;
};

}  // namespace

void generateDiscoveryFile(const InstallerState& state, std::string path) {
  RunContext& run = *state.run;
  if (path.empty()) path = FileManager::FileInterface::join(run.directory, getComponentName(run) + "_disc.xml");
  run.logger.printf(logs, "Generating discovery file at %s\n", path.c_str());
  const std::string text = asToolError("exception while generating discovery XML", [&] {
    DiscoveryXmlHandler file(run.component);
    file.setZcommanline(run.options.hasOpt('z'));
    file.addDevices(state.flashCandidates);
    file.addDrives(state.dunmar.candidateDrives);
    file.addDrives(state.pellox.candidateDrives);
    file.addOption(userOptionForDeferredUpdate, "false");
    return file.generate();
  });
  FileManager::FileHandler file(path, FileManager::FileHandler::Mode::write);
  if (!file.isOpen()) throw DependencyOrToolException() << "Failed to open discovery file at " << path;
  if (file.write(text.data(), text.size()) != static_cast<std::int64_t>(text.size()))
    throw DependencyOrToolException() << "Failed to write data to " << path;
  run.logger.printf(ComponentLogger::engineering, "%s", text.c_str());
}

void displayInventoryData(const InstallerState& state) {
  RunContext& run = *state.run;
  const CommonTime now;
  run.logger.printf(terminal, introduction, getComponentName(run).c_str(), now.month() + 1, now.day(), now.year(),
                    now.hour(), now.minute());
  DeviceMap map;
  buildDeviceMap(*run.system.getDeviceTree(), map);
  for (const auto& [device, attached] : map)
    if (const auto* const controller = dynamic_cast<const Ctrl*>(device)) Listing(state).print(*controller, attached);
}

}  // namespace KestroComponent
