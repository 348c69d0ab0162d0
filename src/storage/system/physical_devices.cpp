#include "storage/system/physical_devices.hpp"

#include "storage/common/conversion.hpp"
#include "storage/system/listed_devices.hpp"

namespace {

using Core::SysMod::DeviceField;
using Core::SysMod::PropertyTable;
using Core::SysMod::Protocol;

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

}  // namespace

PhysicalDeviceIterator::PhysicalDeviceIterator(const std::string& controller, Core::SysMod::Patience& patience)
    : controller_(controller) {
  const std::string_view protocol = Core::SysMod::device_field(controller, DeviceField::protocol);
  constexpr unsigned hidden = unseen::drives | unseen::processors;
  for (const auto& entry : Core::SysMod::entries_of<ReportEntry>(controller, 0xC3, 0x02, patience, hidden)) {
    if (entry.kind != EXTERNAL_ARRAY_CONTROLLER && entry.is_subordinate()) continue;
    PropertyTable device = Core::SysMod::behind(controller, entry.index());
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
  PropertyTable masked = Core::SysMod::behind(controller_, index);
  masked[DeviceField::protocol] = std::to_string(static_cast<unsigned>(Protocol::SPT_NONE));
  masked[DeviceField::address] = "CISS:";
  masked[DeviceField::parent_address] = "";
  return toDeviceInfo(masked);
}
