// What an NVMe drive tells of itself, by way of its driver's management interface.
#include <algorithm>
#include <array>

#include "base/driver_record.hpp"
#include "base/nvme_data.hpp"
#include "base/search_gaps.hpp"
#include "storage/core/publisher.hpp"
#include "storage/operations/marketing_blocks.hpp"
#include "storage/operations/read/adapter_drive.hpp"
#include "storage/operations/read/drive/wear.hpp"
#include "storage/system/device_handle.hpp"
#include "storage/system/nvme_management.hpp"
#include "storage/system/patience.hpp"

namespace Operations {

namespace {

using namespace names;
using Core::as_flag;
using Schema::NonKestroArrayPhysicalDrive;

constexpr Core::Rule<NvmeControllerData> identity[] = {
    {ATTR_NAME_SERIAL_NUMBER, Core::as_text<&NvmeControllerData::serialNumber>},
    {ATTR_NAME_DRIVE_MODEL, Core::as_text<&NvmeControllerData::model>},
    {ATTR_NAME_FIRMWARE_REVISION, Core::as_text<&NvmeControllerData::firmware>},
    {ATTR_NAME_INTERFACE, [](const NvmeControllerData&) { return Core::Choice{"NVME_SSD"}; }},
    {ATTR_NAME_PROTOCOL, [](const NvmeControllerData&) { return Core::Choice{"NVME"}; }},
    {ATTR_NAME_MEDIA_TYPE, [](const NvmeControllerData&) { return Core::Choice{"SSD"}; }},
    {ATTR_NAME_NVME_FW_ACTIVATION_WITHOUT_RESET_SUPPORT, as_flag<&NvmeControllerData::firmwareUpdates, 4>},
    {ATTR_NAME_NVME_FW_SLOT_COUNT, [](const NvmeControllerData& data) { return data.firmwareUpdates >> 1 & 7; }},
    {ATTR_NAME_NVME_FW_SLOT_1_READ_ONLY, as_flag<&NvmeControllerData::firmwareUpdates, 0>}};

constexpr Core::Rule<NvmeHealthLog> health[] = {
    {ATTR_NAME_EXINFO_SUPPORTED, [](const NvmeHealthLog&) { return true; }},
    {ATTR_NAME_STATUS,
     [](const NvmeHealthLog& log) { return Core::Choice{log.warnings & 0x0F ? "PREDICTIVE_FAILURE" : "OK"}; }},
    {ATTR_NAME_WARNING_AVAILABLE_SPARE_SPACE_BELOW_THRESHOLD, as_flag<&NvmeHealthLog::warnings, 0>},
    {ATTR_NAME_WARNING_TEMPERATURE_EXCEEDED_CRITICAL_THRESHOLD, as_flag<&NvmeHealthLog::warnings, 1>},
    {ATTR_NAME_WARNING_DEVICE_RELIABILITY_DEGRADED, as_flag<&NvmeHealthLog::warnings, 2>},
    {ATTR_NAME_WARNING_MEDIA_IN_READ_ONLY_MODE, as_flag<&NvmeHealthLog::warnings, 3>},
    {ATTR_NAME_WARNING_VOLATILE_MEMORY_BACKUP_DEVICE_FAILED, as_flag<&NvmeHealthLog::warnings, 4>},
    {ATTR_NAME_CURRENT_TEMPERATURE, [](const NvmeHealthLog& log) { return log.kelvin - 273; }},
    {ATTR_NAME_EXINFO_SSD_UTILIZATION, Core::as_number<&NvmeHealthLog::percentUsed>},
    {ATTR_NAME_EXINFO_POWER_ON_HOURS, Core::as_number<&NvmeHealthLog::powerOnHours>}};

/// The last namespace tells the drive's size. For a number that none has, a drive answers with zeros.
void publish_capacity(NonKestroArrayPhysicalDrive& drive, host::ManagementSession& session, std::uint32_t namespaces) {
  constexpr std::int32_t most = 1024;  // real drives have no more, and each costs a command
  const std::int32_t count = std::min(static_cast<std::int32_t>(namespaces), most);
  for (std::int32_t number = 1; number <= count; ++number) {
    std::array<std::uint8_t, 4096> data{};
    if (Nvme_Identify(session, number, data) != 0) continue;
    const std::uint64_t blocks = record_at<NvmeNamespaceData>(data).blocks;
    if (blocks == 0) continue;
    drive.Publish(ATTR_NAME_TOTAL_BLOCKS, blocks);
    drive.Publish(ATTR_NAME_MARKETING_BLOCKS, marketingBlocksFor(drive));
  }
}

void publish_health(NonKestroArrayPhysicalDrive& drive, host::ManagementSession& session) {
  NvmeHealthLog log{};
  constexpr std::uint32_t health_information = 2, dwords = sizeof log / 4;
  using Core::SysMod::Ending;
  const Ending ending = Core::SysMod::Patience(std::chrono::seconds(2)).ask([&] {
    // Made anew each time: there are drivers that write their status only when they fail.
    Nvme_PassThrough block{.opcode = 0x02,
                           .namespaceId = 0xFFFFFFFF,
                           .dword10 = (dwords - 1) << 16 | health_information,
                           .fromDevice = 1,
                           .timeout = 2'000'000};
    return Nvme_AdminPassthru(session, block, driver_record(log).bytes) == 0 ? Ending::answered : Ending::failed;
  });
  if (ending != Ending::answered) {
    drive.Publish(ATTR_NAME_STATUS, ATTR_VALUE_STATUS_UNKNOWN);
    return;
  }
  Core::publish(drive, log, health);
  const bool worn_out = log.percentUsed >= 100 && Core::bit<&NvmeHealthLog::warnings, 2>(log);
  drive.PublishFlag(ATTR_NAME_EXINFO_HAS_SMART_TRIP_SSD_WEAROUT, worn_out);
  if (worn_out) return;
  drive.PublishFlag(ATTR_NAME_EXINFO_HAS_56DAY_WARNING, false);
  drive.PublishChoice(ATTR_NAME_EXINFO_HAS_UTILIZATION_WARNING, "NONE");
  publishWearout(drive, {static_cast<double>(log.percentUsed), log.powerOnHours});
}

}  // namespace

bool readNvmeDrive(Core::Device& adapter, NonKestroArrayPhysicalDrive& drive) {
  using Core::SysMod::device_field;
  using Core::SysMod::DeviceField;
  const std::string& handle = drive.ConcreteSCSIDevice::handle();
  const std::string name = Core::SysMod::place_in_words(handle);
  const host::Asking asked(name);
  adapter.PublishChoice(ATTR_NAME_NVME_DATA_EXTRACTION_METHOD, "NONE");
  drive.Publish(ATTR_NAME_DEVICE_NODE_NAME, device_field(handle, DeviceField::node));
  const auto session = Nvme_Open(adapterList, device_field(handle, DeviceField::adapter_name));
  std::array<std::uint8_t, sizeof(NvmeControllerData)> data{};
  if (!session || !Nvme_IdentifyController(*session, data)) {
    search_gaps::add(name, unseen::only_itself);
    return false;
  }
  adapter.PublishChoice(ATTR_NAME_NVME_DATA_EXTRACTION_METHOD, "NATIVE");
  const auto controller = record_at<NvmeControllerData>(data);
  Core::publish(drive, controller, identity);
  publish_capacity(drive, *session, controller.namespaces);
  publish_health(drive, *session);
  return true;
}

}  // namespace Operations
