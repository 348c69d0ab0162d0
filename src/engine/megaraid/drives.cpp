#include "engine/megaraid/drives.hpp"

#include <algorithm>
#include <chrono>
#include <functional>

#include "base/search_gaps.hpp"
#include "base/text.hpp"
#include "engine/runtime/ask_until.hpp"
#include "engine/runtime/extensions.hpp"

namespace megaraid {
namespace {

using enum ComponentLogger::Output;

/// Without the blanks in it.
template <std::size_t Width>
std::string CleanUnwantedData(const char (&field)[Width]) {
  std::string text(field_text(field));
  std::erase_if(text, [](char c) { return c == ' ' || c == '\n' || c == '\t'; });
  return text;
}

std::string GetPDStateString(std::uint16_t state) {
  switch (state) {
    case 0x00: return std::string(names::ATTR_VALUE_STATE_UNCONFIGURED_GOOD);
    case 0x01: return std::string(names::ATTR_VALUE_STATE_UNCONFIGURED_BAD);
    case 0x02: return std::string(names::ATTR_VALUE_STATE_HOT_SPARE);
    case 0x10: return std::string(names::ATTR_VALUE_STATE_OFFLINE);
    case 0x11: return std::string(names::ATTR_VALUE_STATE_FAILED);
    case 0x14: return std::string(names::ATTR_VALUE_STATE_REBUILD);
    case 0x18: return std::string(names::ATTR_VALUE_STATE_ONLINE);
    case 0x20: return std::string(names::ATTR_VALUE_STATE_COPYBACK);
    case 0x40: return std::string(names::ATTR_VALUE_STATE_JBOD);
    default: return std::string(names::ATTR_VALUE_STATE_UNDEFINED) + " : 0x" + Extensions::Number::toHex(state, true);
  }
}

std::string_view GetPDInterface(std::uint8_t type) {
  constexpr std::string_view texts[] = {names::ATTR_VALUE_INTERFACE_UNKOWN,    names::ATTR_VALUE_INTERFACE_SCSI,
                                        names::ATTR_VALUE_INTERFACE_SAS,       names::ATTR_VALUE_INTERFACE_SATA,
                                        names::ATTR_VALUE_INTERFACE_UNKOWN_FC, names::ATTR_VALUE_INTERFACE_NVME};
  return type < std::size(texts) ? texts[type] : names::ATTR_VALUE_INTERFACE_NOT_DEFINED;
}

void log_health_failure(const Controller& controller, Status status, ComponentLogger& logger) {
  logger.printf(engineering, "GetCtrlHealthStatus: ProcessLibCommandCall failed!! rval 0x%X and Ctrl Num:%u\n", status,
                controller.id);
}

/// Whether a controller has answered a question: also that it has nothing of the kind, or doesn't know the question.
bool is_answer(Status status) {
  constexpr Status answers[] = {done, unknown_command, wrong_parameter, no_such_drive, no_controller, not_supported};
  return std::ranges::count(answers, status) != 0;
}

/// What a controller tells of its logical drives.
struct LogicalDrives {
  bool are_optimal = true;
  bool have_caches = true;  ///< those that are to write later do so
};

/// Nothing when it leaves a question open.
std::optional<LogicalDrives> ask_logical_drives(const Controller& controller, ComponentLogger& logger) {
  const auto failed = [&](Status status) {
    log_health_failure(controller, status, logger);
    return std::nullopt;
  };
  Megaraid_LogicalDriveList list;
  if (const Status status = ask(controller, MegaraidCommand::logical_drive_list, list)) {
    logger.printf(engineering, "GetLDList: ProcessLibCommandCall failed!! rval 0x%X\n", status);
    if (!is_answer(status)) return failed(status);
  }
  LogicalDrives all;
  for (const auto& entry : megaraid_entries(list)) {
    Megaraid_LogicalDriveInfo drive;
    if (const Status status = ask(controller, MegaraidCommand::logical_drive_info, drive, entry.target))
      return failed(status);
    constexpr std::uint8_t optimal = 3, writes_later = 1, writes_later_in_any_case = 1 << 4;
    all.are_optimal = all.are_optimal && drive.state == optimal;
    all.have_caches = all.have_caches &&
                      (!(drive.wantedCache & (writes_later | writes_later_in_any_case)) || drive.cache & writes_later);
  }
  return all;
}

/// The same, with a second look: without an answer no drive of an array is flashed.
std::optional<LogicalDrives> read_logical_drives(const Controller& controller, ComponentLogger& logger) {
  return ask_until(once_more, [&] { return ask_logical_drives(controller, logger); });
}

/// By its logical drives and its battery. Unknown where one of them doesn't tell.
std::string_view GetCtrlHealthStatus(const Controller& controller, const std::optional<LogicalDrives>& drives,
                                     ComponentLogger& logger) {
  if (!drives) return names::ATTR_VALUE_STATUS_UNKNOWN;
  if (!drives->are_optimal) return names::ATTR_VALUE_STATUS_NEED_ATTENTION;
  if (!drives->have_caches) logger.printf(engineering, "Controller Write cache Disabled ......\n");
  Megaraid_BatteryStatus battery;
  if (const Status status = ask(controller, MegaraidCommand::battery_status, battery)) {
    log_health_failure(controller, status, logger);
    return names::ATTR_VALUE_STATUS_UNKNOWN;
  }
  constexpr std::uint32_t faults = 0b1000'0000'0110'0000'1111;
  if (drives->have_caches || !(battery.status & faults)) return names::ATTR_VALUE_STATUS_OPTIMAL;
  logger.printf(engineering, "Controller needs attention!!!!!\n");
  return names::ATTR_VALUE_STATUS_NEED_ATTENTION;
}

std::string driver_version(const Controller& controller) {
  if (controller.driver == software_raid_driver) {
    Megaraid_SoftwareRaidVersion version;
    ask(controller, MegaraidCommand::software_raid_version, version);
    return std::string(field_text(version.version));
  }
  const std::optional<Megaraid_DriverVersion> version = controller.road->driver_version();
  return version ? std::string(field_text(version->version)) : "";
}

DunmarController describe(const Controller& controller, const Megaraid_ControllerInfo& info, ComponentLogger& logger) {
  constexpr std::size_t longest_serial_number = 16;
  const std::optional<LogicalDrives> drives = read_logical_drives(controller, logger);
  DunmarController record{.id = controller.id,
                          .model = std::string(field_text(info.product)),
                          .serial_number = std::string(field_text(info.serialNumber).substr(0, longest_serial_number)),
                          .health = std::string(GetCtrlHealthStatus(controller, drives, logger)),
                          .has_healthy_arrays = drives && drives->are_optimal,
                          .driver_name = std::string(controller.driver),
                          .driver_version = driver_version(controller)};
  Megaraid_HostInfo host;
  if (const Status status = ask_until(
          once_more, [&] { return ask(controller, MegaraidCommand::host_info, host); }, is_answer))
    logger.printf(engineering, "GetCtrlHostInfo: ProcessLibCommandCall failed!! rval 0x%X\n", status);
  record.pci_slot = host.slot;
  return record;
}

/// Otherwise it is a CD-ROM drive or the like.
bool is_disk(const Megaraid_DriveInfo& info) {
  constexpr std::uint8_t disk = 0x00, zoned_disk = 0x14;
  const std::uint8_t type = info.inquiry.peripheral & 0x1F;
  return info.interface >> 4 == Megaraid_DriveInfo::nvme || type == disk || type == zoned_disk;
}

void take(const Megaraid_DriveInfo::Inquiry& inquiry, DunmarDrive& drive) {
  std::string vendor(field_text(inquiry.vendor));
  vendor.resize(sizeof inquiry.vendor, ' ');
  drive.tree_model = trimmed_right(vendor.append(field_text(inquiry.product)));
  drive.model = CleanUnwantedData(inquiry.product);
  drive.firmware = CleanUnwantedData(inquiry.revision);
  drive.serial_number = CleanUnwantedData(inquiry.serialNumber);
}

std::string why_unknown(Status status) {
  return status == no_such_drive ? "Device ID not found"
                                 : "GetPDInfo : ProcessLibCommandCall failed; rval =" + std::to_string(status);
}

/// What the controller knows of the drive. Who an NVMe drive is, it tells itself.
void describe(const Megaraid_DriveInfo& info, DunmarDrive& drive) {
  const std::uint8_t type = info.interface >> 4;
  drive.interface_type = GetPDInterface(type);
  if (type != Megaraid_DriveInfo::nvme) take(info.inquiry, drive);
  drive.state = GetPDStateString(info.state);
  constexpr std::size_t size_width = 20;
  drive.size = std::to_string(info.blocks * info.blockSize >> 20);
  drive.size.resize(std::max(drive.size.size(), size_width), ' ');

  const bool is_sas = type == Megaraid_DriveInfo::sas;
  if (is_sas || type == Megaraid_DriveInfo::sata) drive.wwid.assign(info.name, sizeof info.name);
  if (is_sas) drive.wwid.append(info.secondName, sizeof info.secondName);
  drive.wwid.resize(std::min(drive.wwid.find('\0'), drive.wwid.size()));
  std::ranges::replace_if(
      drive.wwid, [](char c) { return c < ' ' || c > '~'; }, '?');
}

}  // namespace

std::vector<Controller> initalizeMegaRaid(ComponentLogger& logger) {
  Found found = find_controllers();
  if (found.status != done)
    logger.printf(logs, "Driver doesn't support 64 bit application, please update the driver.\n");
  if (!found.controllers.empty())
    logger.printf(engineering, "Successfully intitalzied the MegaRaid Controllers\n");
  else if (found.status != done)
    logger.printf(engineering,
                  "InitLib failed for MegaRAID SAS Controller!! rval 0x%X\n"
                  "Failed to inatialize the MegaRaid Controllers\n",
                  found.status);
  else
    logger.printf(engineering, "No MegaRaid Controllers found\n");
  return std::move(found.controllers);
}

Status read_identity(const Controller& controller, DunmarDrive& drive) {
  if (drive.interface_type != names::ATTR_VALUE_INTERFACE_NVME) {
    Megaraid_DriveInfo info;
    const Status status = ask(controller, MegaraidCommand::drive_info, info, drive.device_id);
    take(info.inquiry, drive);
    return status;
  }
  NvmeControllerData data;
  if (const Status status = identify(controller, drive.device_id, data)) return status;
  drive.tree_model = trimmed_right(field_text(data.model));
  drive.model = CleanUnwantedData(data.model);
  drive.firmware = CleanUnwantedData(data.firmware);
  drive.serial_number = CleanUnwantedData(data.serialNumber);
  drive.activates_without_reset = data.firmwareUpdates & 1 << 4;
  return done;
}

Status read_drive(const Controller& controller, DunmarDrive& drive) {
  Megaraid_DriveInfo info;
  if (const Status status = ask(controller, MegaraidCommand::drive_info, info, drive.device_id)) return status;
  describe(info, drive);
  return drive.interface_type == names::ATTR_VALUE_INTERFACE_NVME ? read_identity(controller, drive) : done;
}

Status read_drive_and_arrays(const Controller& controller, DunmarDrive& drive, ComponentLogger& logger) {
  const Status status = read_drive(controller, drive);
  if (status != done || !drive.is_in_array()) return status;
  const std::optional<LogicalDrives> drives = read_logical_drives(controller, logger);
  drive.controller.has_healthy_arrays = drives && drives->are_optimal;
  return done;
}

namespace {

/// What the search for drives asks a controller. A question that fails is sent once more, unless it ran out of time or
/// the firmware knows nothing of the kind. A busy driver gets a second before. Whoever let two run out of time isn't
/// asked any more.
class Search {
 public:
  explicit Search(const Controller& controller) : controller_(controller) {}

  /// `who` is named when nothing comes.
  template <MadeOfBytes Reply>
  Status ask(MegaraidCommand question, Reply& reply, const std::string& who, unsigned hides, std::uint32_t word = 0) {
    return ask([&] { return megaraid::ask(controller_, question, reply, word); }, who, hides);
  }
  Status ask(const std::function<Status()>& send, const std::string& who, unsigned hides) {
    constexpr std::chrono::seconds patience(15);
    Status status = unfinished;
    for (int attempt = 0; attempt < 2 && silences_ < 2; ++attempt) {
      if (status == driver_busy) host::machine().sleep(std::chrono::seconds(1));
      const auto start = host::machine().steady_now();
      status = send();
      if (is_answer(status)) return status;
      if (host::machine().steady_now() - start < patience) continue;
      ++silences_;
      break;
    }
    search_gaps::add(who, hides);
    return status;
  }

 private:
  const Controller& controller_;
  unsigned silences_ = 0;
};

}  // namespace

std::vector<DunmarDrive> PopulateList(const std::vector<Controller>& controllers, ComponentLogger& logger) {
  std::vector<DunmarDrive> drives;
  for (const Controller& controller : controllers) {
    const std::string name = in_words(controller);
    const host::Asking asked(name);
    Search search(controller);
    Megaraid_DriveList list;
    if (const Status status = search.ask(MegaraidCommand::drive_list, list, name, unseen::direct_drives))
      logger.printf(engineering, "GetPDList: ProcessLibCommandCall failed!! rval 0x%X\n", status);
    Megaraid_ControllerInfo info;
    if (const Status status = search.ask(MegaraidCommand::controller_info, info, name, unseen::direct_drives)) {
      logger.printf(engineering, "GetCtrlInfoFunc: ProcessLibCommandCall failed!! rval 0x%X\n", status);
      continue;
    }
    const DunmarController record = describe(controller, info, logger);
    for (const auto& entry : megaraid_entries(list)) {
      if (entry.drive == entry.enclosure) continue;  // the enclosure itself
      Megaraid_DriveInfo drive_info;
      DunmarDrive drive;
      drive.controller = record;
      drive.slot = entry.slot;
      drive.device_id = entry.drive;
      drive.enclosure_id = entry.enclosure;
      Status status =
          search.ask(MegaraidCommand::drive_info, drive_info, drive.title(), unseen::only_itself, drive.device_id);
      if (!is_disk(drive_info)) continue;
      describe(drive_info, drive);
      if (status != done) drive.state = names::ATTR_VALUE_STATE_UNKNOWN;
      if (drive.interface_type == names::ATTR_VALUE_INTERFACE_NVME)
        status = search.ask([&] { return read_identity(controller, drive); }, drive.title(), unseen::only_itself);
      if (status != done) logger.printf(engineering, "%s: %s\n", drive.title().c_str(), why_unknown(status).c_str());
      drives.push_back(std::move(drive));
    }
  }
  if (drives.empty() && !controllers.empty())
    logger.printf(engineering, "Failed to inatialize the Drives under MegaRaid Controllers\n");
  return drives;
}

std::string advice_for_offline(const DunmarDrive& drive) {
  return drive.title() +
         " is offline, and nobody can use it. If a flash was broken off, bring it online with its controller's own "
         "tool. Otherwise its data may be old";
}

std::string printDunmarTree(const std::vector<DunmarDrive>& drives) {
  const std::string rule = "\t" + std::string(61, '=') + "\n";
  std::string text;
  for (const DunmarDrive& drive : drives) {
    const DunmarController& controller = drive.controller;
    text += "\n" + rule + "\n" + rule + "\t " + controller.model + " in slot " + std::to_string(controller.pci_slot) +
            "\n\t\tModel:\t\t\t\t" + controller.model + "\n\t\tID:\t\t\t\t" + std::to_string(controller.id) +
            "\n\t\tSerial:\t\t\t\t" + controller.serial_number + "\n\t\tStatus:\t\t\t" + controller.health +
            "\n\t\tDriver:\t\t\t\t" + controller.driver_name + "(" + controller.driver_version + ")\n" +
            drive.getDrivedata() + rule;
  }
  return text;
}

}  // namespace megaraid
