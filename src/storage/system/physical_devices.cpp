#include "storage/system/physical_devices.hpp"

#include "storage/common/conversion.hpp"
#include "storage/system/command_cache.hpp"
#include "storage/system/device_handle.hpp"

namespace {

using Core::SysMod::DeviceField;
using Core::SysMod::PropertyTable;
using Core::SysMod::Protocol;
using Interface::SysMod::Command::EnTransferType;
using Interface::SysMod::Command::SCSIRequest;

struct ReportHeader {
  be32 length;  ///< of the entries
  std::uint8_t unread[4];
};

struct ReportEntry {
  LunAddress lun;
  std::uint8_t unread1[8];
  std::uint8_t kind;
  std::uint8_t flags;  ///< bit 0: no disk
  std::uint8_t unread2[6];

  /// Such a device is a part of another one.
  bool is_subordinate() const { return lun[3] & 0x3F; }
  std::uint16_t index() const {
    return kind == EXTERNAL_ARRAY_CONTROLLER ? lun[0]
                                             : static_cast<std::uint16_t>(((lun[7] & 0x3F) - 1) * 256 + lun[6]);
  }
};

/// What the controller lists, up to `size` bytes; nothing when it doesn't answer.
std::vector<std::uint8_t> report_physical_luns(const std::string& controller, std::size_t size) {
  std::vector<std::uint8_t> report(size);
  const be32 length = static_cast<std::uint32_t>(size);
  std::vector<std::uint8_t> block = {0xC3, 0x02, 0, 0, 0, 0};
  for (const std::uint8_t byte : bytes_of(length)) block.push_back(byte);
  block.resize(12);
  SCSIRequest request;
  request.transferType = EnTransferType::In;
  request.timeout = 30;
  request.cdb = block;
  request.data = report;
  if (!Core::SysMod::ProcessSCSICommand(controller, request, true, true) || !request.good()) report.clear();
  return report;
}

struct Kind {
  std::uint8_t key;
  std::string_view name;
};
Kind kind_of(const ReportEntry& entry) {
  constexpr std::uint8_t drive_kinds[] = {1, 2, 9};
  for (const std::uint8_t kind : drive_kinds)
    if (entry.kind == kind)
      return entry.flags & 1 ? Kind{TAPE_DRIVE, "TAPE_DRIVE"} : Kind{PHYSICAL_DRIVE, "PHYSICAL_DRIVE"};
  switch (entry.kind) {
    case EXPANDER: return {EXPANDER, "EXPANDER"};
    case ENCLOSURE_PROCESSOR: return {ENCLOSURE_PROCESSOR, "SEP"};
    case EXTERNAL_ARRAY_CONTROLLER: return {EXTERNAL_ARRAY_CONTROLLER, "EXTERNAL_ARRAY_CONTROLLER"};
    default: return {entry.kind, "UNKNOWN"};
  }
}

/// A device behind the controller, as far as the controller's own handle says where it is.
PropertyTable behind(const std::string& controller, std::uint16_t index) {
  const PropertyTable above = Core::SysMod::toPropertyTable(controller);
  PropertyTable device;
  for (const DeviceField same : {DeviceField::unique_key, DeviceField::node}) device[same] = above[same];
  device[DeviceField::device_index] = std::to_string(index);
  device[DeviceField::parent_address] = above[DeviceField::address];
  return device;
}

}  // namespace

PhysicalDeviceIterator::PhysicalDeviceIterator(const std::string& controller) : controller_(controller) {
  constexpr std::size_t most = 0xFFFF;  // bytes that the native drivers bring at once
  const auto length = record_at<ReportHeader>(report_physical_luns(controller, sizeof(ReportHeader))).length.value();
  const std::size_t size = std::min<std::size_t>(most, std::size_t{length} + sizeof(ReportHeader));
  if (size < sizeof(ReportHeader) + sizeof(ReportEntry)) return;
  const std::vector<std::uint8_t> report = report_physical_luns(controller, size);
  const std::size_t end =
      std::min<std::size_t>(report.size(), record_at<ReportHeader>(report).length + sizeof(ReportHeader));

  const std::string_view protocol = Core::SysMod::device_field(controller, DeviceField::protocol);
  for (std::size_t at = sizeof(ReportHeader); at + sizeof(ReportEntry) <= end; at += sizeof(ReportEntry)) {
    const auto entry = record_at<ReportEntry>(report, at);
    if (entry.kind != EXTERNAL_ARRAY_CONTROLLER && entry.is_subordinate()) continue;
    PropertyTable device = behind(controller, entry.index());
    const auto [key, name] = kind_of(entry);
    device[DeviceField::protocol] = protocol;
    device[DeviceField::address] = "CISS:" + Conversion::arrayToString(entry.lun);
    device[DeviceField::device_type] = name;
    const std::string& handle = by_type_[key].emplace_back(toDeviceInfo(device));
    if (key != EXTERNAL_ARRAY_CONTROLLER) by_index_[entry.index()] = handle;  // that one counts for itself
  }
}

const std::vector<std::string>& PhysicalDeviceIterator::ofType(EnPhysicalDeviceType type) const {
  static const std::vector<std::string> none;
  const auto known = by_type_.find(type);
  return known == by_type_.end() ? none : known->second;
}

std::string PhysicalDeviceIterator::find(std::uint16_t index) const {
  if (const auto known = by_index_.find(index); known != by_index_.end()) return known->second;
  PropertyTable masked = behind(controller_, index);
  masked[DeviceField::protocol] = std::to_string(static_cast<unsigned>(Protocol::SPT_NONE));
  masked[DeviceField::address] = "CISS:";
  masked[DeviceField::parent_address] = "";
  return toDeviceInfo(masked);
}
