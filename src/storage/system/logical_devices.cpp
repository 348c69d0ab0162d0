#include "storage/system/logical_devices.hpp"

#include <algorithm>

#include "base/text.hpp"
#include "storage/common/conversion.hpp"
#include "storage/system/listed_devices.hpp"

namespace {

using Core::SysMod::DeviceField;
using Core::SysMod::PropertyTable;
using Core::SysMod::Protocol;

struct ReportEntry {
  LunAddress lun;
  std::uint8_t identifier[16];

  bool is_external() const { return lun[4] == 1; }
  void reverse_identifier() {
    for (std::uint8_t* word = identifier; word != std::end(identifier); word += 4) std::reverse(word, word + 4);
  }
  std::uint16_t number() const { return static_cast<std::uint16_t>(lun[1] << 8 | lun[0]); }
};

PropertyTable behind(const std::string& controller, std::uint16_t number) {
  PropertyTable device = Core::SysMod::behind(controller, number);
  device[DeviceField::protocol] = Core::SysMod::device_field(controller, DeviceField::protocol);
  return device;
}

}  // namespace

std::string_view LogicalDeviceIterator::known_board() { return REVERSING_BOARD; }

LogicalDeviceIterator::LogicalDeviceIterator(const std::string& controller, Core::SysMod::Patience& patience,
                                             std::string_view reversing_board)
    : controller_(controller) {
  const auto board = number_in<std::uint32_t>(Core::SysMod::device_field(controller, DeviceField::board_id), 16);
  const bool reverses = board && board == number_in<std::uint32_t>(reversing_board, 16);
  const std::uint8_t opcode = Core::SysMod::getDeviceProtocol(controller) == Protocol::SIS ? 0xC4 : 0xC2;
  for (auto& entry : Core::SysMod::entries_of<ReportEntry>(controller, opcode, 0x01, patience)) {
    if (reverses && entry.is_external()) entry.reverse_identifier();
    PropertyTable device = behind(controller, entry.number());
    device[DeviceField::volume_id] = Conversion::arrayToString(entry.identifier);
    device[DeviceField::address] = "CISS:" + Conversion::arrayToString(entry.lun);
    device[DeviceField::device_type] = entry.is_external() ? "EXTERNAL_LOGICAL_DEVICE" : "LOCAL_LOGICAL_DEVICE";
    if (entry.is_external())
      external_.push_back(toDeviceInfo(device));
    else
      by_number_[entry.number()] = toDeviceInfo(device);
  }
}

std::string LogicalDeviceIterator::find(std::uint16_t number) const {
  if (const auto known = by_number_.find(number); known != by_number_.end()) return known->second;
  PropertyTable masked = behind(controller_, number);
  masked[DeviceField::address] = "BMIC:" + std::to_string(number);
  masked[DeviceField::device_type] = "LOCAL_LOGICAL_DRIVE";
  return toDeviceInfo(masked);
}
