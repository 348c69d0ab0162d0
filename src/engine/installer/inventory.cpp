/*
 * Walks the tree of devices once, sorts what it finds into one Branch per controller, and prints
 * each branch as text tables. buildDeviceMap() fills maps whose keys are places, so the rows come
 * out sorted without a further step. tables() turns a branch into text: a describe() overload
 * makes the cells of each row, and Table lays them out. Drives that the tree doesn't know follow
 * at the end, from the lists in the state. The asterisks rest on supportedDevices and
 * candidateDrives, so both must be filled before displayInventoryData() is called.
 */
#include "engine/installer/inventory.hpp"

#include <algorithm>
#include <map>
#include <set>
#include <tuple>
#include <utility>
#include <vector>

#include "base/text.hpp"
#include "engine/installer/run_files.hpp"
#include "engine/runtime/extensions.hpp"

namespace KestroComponent {

using Extensions::String::times;
using hal::DeviceBase;
using hal::FlashDeviceBase;
using hal::FlashDevice::Ctrl;
using hal::FlashDevice::Disk;
using hal::FlashDevice::SEP;
using enum ComponentLogger::Output;

namespace {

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

// The bars of a heading fix the number of columns. The describe() that goes with it must return at
// least as many cells, in the same order, because Table::toStr() reads a cell of every row for
// each heading.
constexpr char controller_headings[] =
    " Controller Type |   Controller Name   | Slot |    Serial Number     | Firmware  |   Bus   | Domain  | Function | Device  |  Status  ";
// The serial number here is the processor's WWID.
constexpr char processor_headings[] = "    SEP Model      |  FW  |    Serial Number     |  Location   ";
constexpr char drive_headings[] =
    "       Model       | Protocol |  Type   |  NDU Method  | Deferred Method |  FW  |    Serial Number     |  Location   |  Status  ";
// The first four columns are the array's, the last four the logical drive's; describe(array,
// table) relies on this split.
constexpr char array_headings[] =
    " Array |   Drives    |   Spares    |  Status  | LUN |  RAID  |   Name   | LUN Status ";
constexpr char direct_headings[] =
    "       Model       |  FW  |    Serial Number     |  Location   |  Status  ";
constexpr char other_headings[] =
    "   Device   |       Model       |  FW  |    Serial Number     |  Location   |  Status  ";
// clang-format on

/// Devices in rows below their headings. A column is as wide as its longest text.
class Table {
 public:
  using Row = std::vector<std::string>;

  // The headings are the first row, so rows_ is never empty and toStr() can take the number of
  // columns from it.
  explicit Table(const char* headings) : rows_{Extensions::String::split(headings, "|")} {}

  // The row needs at least one cell, as the mark goes into the first.
  void add(bool marked, Row row) {
    for (std::string& text : row) {
      // A control character in a device's text would break the columns. Bytes above 127 are
      // replaced too, whether char is signed (below ' ') or not (above '~').
      std::ranges::replace_if(
          text, [](char c) { return c < ' ' || c > '~'; }, '?');
      text = " " + text + " ";
    }
    // An unmarked row gets a blank instead, so that the mark doesn't shift the text.
    row.front().insert(0, marked ? "*" : " ");
    rows_.push_back(std::move(row));
  }

  // Measures all rows first and pads them afterwards, since a late row may widen a column.
  std::string toStr() const {
    std::vector<std::size_t> widths(rows_.front().size());
    for (const Row& row : rows_)
      for (std::size_t i = 0; i < widths.size(); ++i) widths[i] = std::max(widths[i], row[i].size());
    // Takes the row by value: the padding must not get into the stored rows. With widths 4 and 3,
    // empty cells filled with '-' give "----|---|".
    const auto line = [&](Row row, char filling) {
      for (std::size_t i = 0; i < widths.size(); ++i) row[i].resize(widths[i], filling);
      return Extensions::Container::join(row, "|") + "|\n";
    };
    const std::string rule = line(Row(widths.size()), '-');
    std::string text = rule + line(rows_.front(), ' ') + rule;
    for (std::size_t i = 1; i < rows_.size(); ++i) text += line(rows_[i], ' ');
    return text;
  }
  /// With a line below.
  std::string closed() const {
    // The first line is the rule, so its length is that of every line. The 1 taken off is for the
    // last bar: below "----|---|" with its 9 characters stand 8 equals signs.
    const std::string text = toStr();
    return text + times("=", text.find('\n') - 1) + "\n";
  }

 private:
  std::vector<Row> rows_;
};

// The count is only the number of dashes; a longer text isn't cut.
std::string or_dashes(const std::string& text, std::size_t count) { return text.empty() ? times("-", count) : text; }

/// "1I:2:3", or less for what has no bay; dashes when the port isn't known.
std::string location(const DeviceBase& device) {
  const std::string port = device.getAttr(names::ATTR_NAME_PORT);
  if (port.empty()) return times("-", 11);
  // Missing parts leave colons at the end, which the next step cuts: port "1I" and box "2" without
  // a bay give "1I:2:" and then "1I:2"; the port alone gives "1I::" and then "1I".
  const std::string text =
      port + ":" + device.getAttr(names::ATTR_NAME_BOX) + ":" + device.getAttr(names::ATTR_NAME_BAY);
  return text.substr(0, text.find_last_not_of(':') + 1);
}

std::string status(const DeviceBase& device) { return or_dashes(device.isOk().word(), 8); }

// Model and firmware are cut to what fits the headings: 19 characters and a blank on either side
// make the 21 of "Controller Name", and 9 with two blanks the 11 of "Firmware".
Table::Row describe(const Ctrl& controller) {
  return {hal::toStr(controller.type()),
          controller.model().substr(0, 19),
          std::to_string(leading_number<int>(controller.getAttr(names::ATTR_NAME_SLOT))),
          or_dashes(controller.getAttr(names::ATTR_NAME_CONTROLLER_SERIAL_NUMBER), 20),
          or_dashes(controller.firmware(), 9).substr(0, 9),
          controller.getAttr(names::ATTR_NAME_PCI_BUS),
          or_dashes(controller.getAttr(names::ATTR_NAME_PCI_DOMAIN), 7),
          or_dashes(controller.getAttr(names::ATTR_NAME_PCI_FUNCTION), 8),
          or_dashes(controller.getAttr(names::ATTR_NAME_PCI_DEVICE), 7),
          status(controller)};
}

// The model is cut to 16: with its two blanks and the place for the mark that makes the 19
// characters of the heading.
Table::Row describe(const SEP& processor) {
  return {or_dashes(processor.model(), 16).substr(0, 16), processor.firmware(),
          processor.getAttr(names::ATTR_NAME_WWID).substr(0, 20), location(processor)};
}

Table::Row describe(const Disk& drive) {
  // Being locked is told behind the status, not in place of it, so a locked drive still shows its
  // state.
  const bool locked =
      drive.getAttr(names::ATTR_NAME_DRIVE_SED_SECURITY_STATUS) == names::ATTR_VALUE_DRIVE_SED_SECURITY_STATUS_LOCKED;
  return {drive.model(),
          Disk::toStr(drive.protocol()),
          Disk::toStr(drive.diskType()),
          or_dashes(drive.toStr(Disk::FlashType::ndu), 12),
          or_dashes(drive.toStr(Disk::FlashType::deferred), 15),
          drive.firmware(),
          drive.getAttr(names::ATTR_NAME_SERIAL_NUMBER),
          location(drive),
          status(drive) + (locked ? ", LOCKED" : "")};
}

/// Whatever else is worth a look.
Table::Row describe(const FlashDeviceBase& device) {
  // Chosen by the static type of the pointer in Branch::others; controllers, processors and disks
  // have closer overloads of their own.
  return {hal::toStr(device.type()), or_dashes(device.model(), 16),
          device.firmware(),         device.getAttr(names::ATTR_NAME_SERIAL_NUMBER),
          location(device),          status(device)};
}

int number(const DeviceBase& device, std::string_view name) { return leading_number<int>(device.getAttr(name)); }

/// The order in which a person looks for devices: by slot, port, box and bay.
using Place = std::tuple<int, std::string, int, int, std::string>;

// Box and bay compare as numbers, so bay 10 comes after bay 9; the port compares as text. The ID
// comes last to keep apart devices whose other parts are equal, as one would otherwise replace the
// other in a map.
Place place_of(const DeviceBase& device) {
  return {number(device, names::ATTR_NAME_SLOT), device.getAttr(names::ATTR_NAME_PORT),
          number(device, names::ATTR_NAME_BOX), number(device, names::ATTR_NAME_BAY), device.getID()};
}

// The pointers are borrowed from the tree, which must outlive the map.
template <class Device>
using Listed = std::map<Place, Device*>;

/// The drives that an array uses so, by their boxes: "1I:1:1-3,7 1I:2:1". Behind them those whose place isn't known:
/// "1I:1:1-3 +2".
std::string members(const DeviceBase& array, std::string_view use) {
  // The set sorts the bays of a box and drops duplicates, which the search for runs below depends
  // on.
  std::map<std::pair<std::string, int>, std::set<int>> bays;
  int elsewhere = 0;
  for (const DeviceBase* drive : array.getAssociates())
    if (is_drive(drive->type()) && drive->getAttr(names::ATTR_NAME_DRIVE_TYPE) == use) {
      const auto [slot, port, box, bay, id] = place_of(*drive);
      if (port.empty())
        ++elsewhere;
      else
        bays[{port, box}].insert(bay);
    }
  std::string text;
  for (const auto& [place, numbers] : bays) {
    text += (text.empty() ? "" : " ") + place.first + ":" + std::to_string(place.second) + ":";
    // Each pass writes one run of neighbouring bays. For 1, 2, 3, 7, last moves on to 3 and "1-3"
    // is written; the next pass starts at 7, finds no neighbour and adds ",7".
    for (auto first = numbers.begin(); first != numbers.end();) {
      auto last = first, next = std::next(first);
      while (next != numbers.end() && *next == *last + 1) last = next++;
      text += (first == numbers.begin() ? "" : ",") + std::to_string(*first);
      if (last != first) text += "-" + std::to_string(*last);
      first = next;
    }
  }
  // The plus sign stands alone when no drive has a known port, as in "+2".
  if (elsewhere != 0) text += (text.empty() ? "+" : " +") + std::to_string(elsewhere);
  return text;
}

// A text that doesn't start with the prefix comes back whole.
std::string without(std::string_view prefix, const std::string& text) {
  return text.substr(text.starts_with(prefix) ? prefix.size() : 0);
}

/// A row for each logical drive. What is the array's stands in the first.
void describe(const DeviceBase& array, Table& table) {
  // Sorts the logical drives by number. Of two with the same number only the later one is kept.
  std::map<int, const DeviceBase*> logical_drives;
  for (const DeviceBase* child : array.getChildren())
    if (child->isType(hal::TypeLogicalDrive)) logical_drives[number(*child, names::ATTR_NAME_DRIVE_NUMBER)] = child;
  Table::Row row = {array.getAttr(names::ATTR_NAME_ARRAY_LABEL), members(array, names::ATTR_VALUE_DRIVE_TYPE_DATA),
                    members(array, names::ATTR_VALUE_DRIVE_TYPE_SPARE), status(array)};
  // Completes the row begun with the array's four cells and leaves four empty ones in its place,
  // so the second logical drive and those after it don't repeat the array.
  const auto add = [&](const Table::Row& logical_drive) {
    row.insert(row.end(), logical_drive.begin(), logical_drive.end());
    table.add(false, std::exchange(row, Table::Row(4)));
  };
  for (const auto& [lun, drive] : logical_drives) {
    add({std::to_string(lun), without("ATTR_VALUE_RAID_", drive->getAttr(names::ATTR_NAME_RAID)),
         drive->getAttr(names::ATTR_NAME_LOGICAL_DRIVE_NAME), status(*drive)});
  }
  // An array without logical drives still gets its row, with the last four cells empty.
  if (logical_drives.empty()) add(Table::Row(4));
}

/// A controller with what is below it.
struct Branch {
  // Being a map like the others, it goes through the same table() in tables().
  Listed<Ctrl> controller;
  std::map<int, DeviceBase*> arrays;  ///< by number
  Listed<SEP> processors;
  Listed<Disk> drives;
  Listed<FlashDeviceBase> others;
};
using DeviceMap = std::map<Place, Branch>;

// Goes down the tree depth first. A node that has no controller is passed over, but its children
// are still visited.
void buildDeviceMap(DeviceBase& node, DeviceMap& map) {
  if (auto* const controller = dynamic_cast<Ctrl*>(node.getCtrl())) {
    const Place place = place_of(node);
    // The key is the controller's place, not the node's, so all that hangs on one controller meets
    // in one branch, made when the first of them turns up.
    Branch& branch = map[place_of(*controller)];
    if (auto* const itself = dynamic_cast<Ctrl*>(&node)) branch.controller[place] = itself;
    if (node.isType(hal::TypeArray)) branch.arrays[number(node, names::ATTR_NAME_ARRAY_NUMBER)] = &node;
    // A processor that names no flash model is left out, as is a disk without a model.
    if (auto* const processor = dynamic_cast<SEP*>(&node); processor && !processor->flashModel().empty())
      branch.processors[place] = processor;
    if (auto* const drive = dynamic_cast<Disk*>(&node); drive && !drive->model().empty()) branch.drives[place] = drive;
    if (node.isType(hal::TypeEnclosure) || node.isType(hal::TypeTapeDrive))
      branch.others[place] = dynamic_cast<FlashDeviceBase*>(&node);
  }
  for (DeviceBase* child : node.getChildren()) buildDeviceMap(*child, map);
}

std::string tables(const InstallerState& state, const Branch& branch) {
  // Serves every map of a branch: the type of its pointers picks the describe().
  const auto table = [&](const char* headings, const auto& devices) {
    Table rows(headings);
    for (const auto& [place, device] : devices) rows.add(state.supportedDevices.contains(device), describe(*device));
    return rows;
  };
  // The controller's table is printed for each branch, the others only when they have rows.
  std::string text = "\n" + table(controller_headings, branch.controller).closed();
  if (!branch.processors.empty()) text += table(processor_headings, branch.processors).closed();
  if (!branch.others.empty()) text += table(other_headings, branch.others).closed();
  Table arrays(array_headings);
  for (const auto& [number, array] : branch.arrays) describe(*array, arrays);
  if (!branch.arrays.empty()) text += arrays.closed();
  text += "\n";
  if (!branch.drives.empty()) text += table(drive_headings, branch.drives).toStr();
  return text + "\n";
}

// Overloads for table() below, which works with either kind of drive.
std::string status(const DunmarDrive& drive) { return without("ATTR_VALUE_STATE_", drive.state); }
std::string status(const PelloxDrive& drive) { return drive.status; }

/// The drives that the tree doesn't know. Nothing when there are none.
template <class Drive>
std::string table(const DirectDrives<Drive>& drives) {
  if (drives.discoveredDrives.empty()) return "";
  Table rows(direct_headings);
  for (const Drive& drive : drives.discoveredDrives) {
    // The two lists hold drives by value, so a drive is recognised by its address and not by its
    // identity as an object.
    const auto is_it = [&](const Drive& candidate) { return candidate.address() == drive.address(); };
    rows.add(std::ranges::any_of(drives.candidateDrives, is_it),
             {drive.model, drive.firmware, drive.serial_number, drive.title(), status(drive)});
  }
  return "\n" + rows.toStr() + "\n";
}

}  // namespace

// Prints to the terminal only. The tree comes first, controller by controller, then the two kinds
// of direct drives.
void displayInventoryData(const InstallerState& state) {
  RunContext& run = *state.run;
  const CommonTime now;
  // month() counts from 0, hence the 1 added.
  run.logger.printf(terminal, introduction, getComponentName(run).c_str(), now.month() + 1, now.day(), now.year(),
                    now.hour(), now.minute());
  DeviceMap controllers;
  buildDeviceMap(*run.system.getDeviceTree(), controllers);
  // The text goes in as an argument and not as the format, so a percent sign in a device's name
  // does no harm.
  for (const auto& [place, branch] : controllers) run.logger.printf(terminal, "%s", tables(state, branch).c_str());
  run.logger.printf(terminal, "%s%s", table(state.dunmar).c_str(), table(state.pellox).c_str());
}

}  // namespace KestroComponent
