#include "storage/system/firmware_variables.hpp"

#include <algorithm>

#include "base/driver_record.hpp"
#include "base/health_driver.hpp"
#include "base/text.hpp"

namespace Interface::SysMod::System {

namespace {

using Content = std::vector<std::uint8_t>;

std::string path_of(const efi_var& variable) {
  return "/sys/firmware/efi/efivars/" + variable.name + '-' + variable.vendor;
}

/// How UEFI keeps what the BIOS calls ZRHRRAC.
efi_var raid_configuration(Content data = {}) {
  constexpr std::size_t size = 40;
  data.resize(size);
  return {"RaidConfig", "e85b6529-7f4b-4691-985b-980e87cd48d8", std::move(data)};
}

std::unique_ptr<host::DeviceNode> open_variables() {
  return host::machine().open_node(CROM_DEVICE, host::Access::read_write).item;
}

/// The record that names the variable, with this in place of data.
EV_IOCTL_STRUCT record_of(std::string_view name, std::uint8_t background = 0) {
  EV_IOCTL_STRUCT record{.length = sizeof record.data};
  name.copy(record.name, sizeof record.name - 1);
  std::ranges::fill(record.data, background);
  return record;
}

std::optional<Content> read_from_bios(std::string_view name) {
  const auto variables = open_variables();
  EV_IOCTL_STRUCT record = record_of(name);
  if (!variables || variables->control(read_variable, driver_record(record)) != 0) return std::nullopt;
  std::size_t length = std::min<std::size_t>(record.length, sizeof record.data);
  if (length == sizeof record.data) {  // or the driver didn't say: what it fills tells then
    EV_IOCTL_STRUCT other = record_of(name, 0xFF);
    if (variables->control(read_variable, driver_record(other)) != 0) return std::nullopt;
    length = static_cast<std::size_t>(std::ranges::mismatch(record.data, other.data).in1 - record.data);
  }
  return Content(record.data, record.data + length);
}

bool write_to_bios(std::string_view name, const Content& content) {
  const auto variables = open_variables();
  EV_IOCTL_STRUCT record = record_of(name);
  record.length = static_cast<std::uint32_t>(content.size());
  std::ranges::copy(content, record.data);
  return variables && variables->control(write_variable, driver_record(record)) == 0;
}

/// None for what isn't made of digits.
std::optional<Content> bytes_written_as(std::string_view digits) {
  Content bytes;
  for (; !digits.empty(); digits.remove_prefix(std::min<std::size_t>(digits.size(), 2))) {
    const auto byte = number_in<std::uint8_t>(digits.substr(0, 2), 16);
    if (!byte) return std::nullopt;
    bytes.push_back(*byte);
  }
  return bytes;
}

}  // namespace

bool IsUEFISystemBIOS() {
  constexpr std::size_t nothing = 0;  // it only has to be there
  return host::machine().read_entry("/proc/efi/systab", nothing) ||
         host::machine().read_entry("/sys/firmware/efi/systab", nothing);
}

EfiStatus readEFIVar(efi_var& variable) {
  const auto entry = host::machine().read_entry(path_of(variable));
  if (!entry) return EFI_NOT_FOUND;
  constexpr std::size_t start = sizeof(le32);  // behind the attributes
  if (entry->size() < start || entry->size() - start > variable.data.size()) return EFI_INVALID_PARAMETER;
  variable.attributes = record_at<le32>(bytes_in(*entry));
  variable.data.assign(entry->begin() + start, entry->end());
  return EFI_SUCCESS;
}

EfiStatus writeEFIVar(const efi_var& variable) {
  Content entry = bytes_of(le32(variable.attributes));
  entry.insert(entry.end(), variable.data.begin(), variable.data.end());
  return host::machine().write_entry(path_of(variable), entry) == 0 ? EFI_SUCCESS : EFI_INVALID_PARAMETER;
}

EfiStatus deleteEFIVar(const efi_var& variable) {
  return host::machine().remove_entry(path_of(variable)) == 0 ? EFI_SUCCESS : EFI_ACCESS_DENIED;
}

bool IsLegacyEVSupported() { return !IsUEFISystemBIOS() && open_variables() != nullptr; }

std::optional<Content> ReadLegacyEV(std::string_view name) {
  if (!IsUEFISystemBIOS()) return read_from_bios(name);
  efi_var variable = raid_configuration();
  if (name != "ZRHRRAC" || readEFIVar(variable) != EFI_SUCCESS) return std::nullopt;
  return variable.data;
}

bool WriteLegacyEV(std::string_view name, const Content& before, const Content& content) {
  const bool uefi = IsUEFISystemBIOS();
  const std::size_t longest = uefi ? raid_configuration().data.size() : sizeof EV_IOCTL_STRUCT::data;
  if (content.size() > longest || ReadLegacyEV(name) != before) return false;
  const auto write = [&](const Content& whole) {
    return uefi ? writeEFIVar(raid_configuration(whole)) == EFI_SUCCESS : write_to_bios(name, whole);
  };
  const auto written = [&] {  // what stands behind it doesn't count
    const auto now = ReadLegacyEV(name);
    return now && std::ranges::mismatch(content, *now).in1 == content.end();
  };

  // Half a boot order can keep the machine from starting, so a thread that was given up doesn't leave before the end.
  const host::MustFinish whole_or_not_at_all;
  if (write(content) && written()) return true;
  for (int attempts = 5; attempts > 0 && ReadLegacyEV(name) != before; --attempts)
    if (!write(before)) host::machine().sleep(std::chrono::seconds(1));
  return false;
}

bool WriteEV(std::string_view name, std::string_view text) {
  const auto before = ReadLegacyEV(name);
  const auto content = text.starts_with("0x") ? bytes_written_as(text.substr(2)) : Content(text.begin(), text.end());
  return before && content && WriteLegacyEV(name, *before, *content);
}

}  // namespace Interface::SysMod::System
