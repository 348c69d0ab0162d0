#include "storage/system/boot_records.hpp"

#include <algorithm>

#include "base/health_driver.hpp"
#include "storage/system/firmware_variables.hpp"

namespace Core::SysMod::BootUtils {

namespace {

using Interface::SysMod::System::ReadLegacyEV;
using Interface::SysMod::System::WriteLegacyEV;
using Records = std::vector<std::uint8_t>;

constexpr std::size_t size = sizeof(BootRecord);
constexpr std::uint32_t always_second = 0x0E11FFFF;  ///< a board that stands for no controller

std::optional<std::size_t> find(const Records& records, std::uint8_t slot, std::uint32_t subsystemId) {
  for (std::size_t i = 0; i < records.size() / size; ++i) {
    const auto record = record_at<BootRecord>(records, i * size);
    if (record.slot == slot && record.subsystemId == subsystemId) return i;
  }
  return std::nullopt;
}

}  // namespace

std::optional<bool> IsBootController(std::uint8_t slot, std::uint32_t subsystemId) {
  const auto records = ReadLegacyEV(boot_records);
  if (!records) return std::nullopt;
  return find(*records, slot, subsystemId) == 0;
}

std::optional<std::uint32_t> GetBootControlerPciID() {
  const auto records = ReadLegacyEV(boot_records);
  if (!records || records->size() < size) return std::nullopt;
  return record_at<BootRecord>(*records).subsystemId;
}

std::optional<std::size_t> GetIndexInBootRecord(std::uint8_t slot, std::uint32_t subsystemId) {
  return find(ReadLegacyEV(boot_records).value_or(Records()), slot, subsystemId);
}

bool SetBootController(std::uint8_t slot, std::uint32_t subsystemId) {
  const Records before = ReadLegacyEV(boot_records).value_or(Records());
  const auto index = find(before, slot, subsystemId);
  if (!index || *index == 0) return index.has_value();
  const bool keeps_second = *index > 1 && record_at<BootRecord>(before, size).subsystemId == always_second;
  Records records = before;
  const auto place = [&](std::size_t i) { return records.begin() + static_cast<std::ptrdiff_t>(i * size); };
  std::rotate(place(0), place(*index), place(*index + 1));
  if (keeps_second) std::swap_ranges(place(1), place(2), place(2));
  return WriteLegacyEV(boot_records, before, records);
}

std::optional<std::size_t> AddControllerToBootRecords(std::uint32_t subsystemId, std::uint8_t slot, std::uint8_t first,
                                                      std::uint8_t second) {
  const auto before = ReadLegacyEV(boot_records);
  if (!before) return std::nullopt;
  const bool unused = before->size() == sizeof EV_IOCTL_STRUCT::data &&
                      std::ranges::all_of(*before, [](std::uint8_t byte) { return byte == 0; });
  const std::size_t index = unused ? 0 : before->size() / size;
  Records records = *before;
  records.resize(index * size);
  const auto record = bytes_of(BootRecord{subsystemId, slot, {first, second}, 1});
  records.insert(records.end(), record.begin(), record.end());
  return WriteLegacyEV(boot_records, *before, records) ? std::optional(index) : std::nullopt;
}

bool DeleteLastRecord() {
  const Records before = ReadLegacyEV(boot_records).value_or(Records());
  if (before.size() < size) return false;
  Records records = before;
  const std::size_t last = records.size() / size - 1;
  std::fill_n(records.begin() + static_cast<std::ptrdiff_t>(last * size), size, std::uint8_t{});
  return WriteLegacyEV(boot_records, before, records);
}

}  // namespace Core::SysMod::BootUtils
