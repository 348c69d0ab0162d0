#include "storage/system/nvme_management.hpp"

#include <algorithm>
#include <cerrno>
#include <limits>

#include "base/driver_record.hpp"
#include "base/nvme_data.hpp"
#include "base/text.hpp"
#include "storage/system/patience.hpp"

constinit Nvme_AdapterList adapterList{};

namespace {

using enum host::Direction;
constexpr host::CallbackParameter list_parameters[] = {{4, output}, {sizeof(Nvme_AdapterList::entries), output}};
constexpr host::CallbackParameter log_level_parameters[] = {{4, input}, {4, input}};
constexpr host::Callback driver_callbacks[] = {{16, list_parameters}, {17, log_level_parameters}};
constexpr host::CallbackParameter adapter_info_parameters[] = {{4, input}, {208, output}};
constexpr host::CallbackParameter command_parameters[] = {{4, input}, {sizeof(Nvme_PassThrough), both}};
constexpr host::Callback adapter_callbacks[] = {{16, adapter_info_parameters}, {17, command_parameters}};

constexpr std::uint32_t version = 0x01000000;
constexpr host::ManagementSignature globalSignature{version, "nvmeMgmt", "VMware", driver_callbacks};

constexpr std::uint8_t no_namespace_selected = 0xFF;
constexpr std::uint32_t all_namespaces = 0xFFFFFFFF;
constexpr std::uint64_t format_timeout = 1'800'000'000;  // microseconds

/// The driver selects the namespace by its last byte: a larger number would reach another one.
int send_to_namespace(host::ManagementSession& adapter, std::uint32_t namespaceId, Nvme_PassThrough block) {
  if (namespaceId == 0 || (namespaceId >= no_namespace_selected && namespaceId != all_namespaces)) return -EINVAL;
  block.namespaceId = namespaceId;
  block.namespaceSelector = static_cast<std::uint8_t>(namespaceId);
  return Nvme_AdminPassthru(adapter, block);
}

}  // namespace

int Nvme_GetAdapterList(Nvme_AdapterList& list) {
  list = {};
  const auto [session, error] = host::machine().open_session(globalSignature);
  if (!session) return error;
  const int status = session->invoke(16, {driver_record(list.count), driver_record(list.entries)});
  if (status != 0) list = {};
  return status;
}

std::unique_ptr<host::ManagementSession> Nvme_Open(const Nvme_AdapterList& list, std::string_view name) {
  for (const Nvme_AdapterEntry& adapter : list.adapters())
    if (field_text(adapter.name) == name)
      return host::machine().open_session({version, field_text(adapter.signature), "VMware", adapter_callbacks}).item;
  return nullptr;
}

int Nvme_AdminPassthru(host::ManagementSession& adapter, Nvme_PassThrough& block, host::Bytes data) {
  if (data.size() > std::numeric_limits<std::uint32_t>::max()) return -EINVAL;
  block.dataLength = static_cast<std::uint32_t>(data.size());
  le32 command = 1;
  host::Record record = driver_record(block, {}, std::chrono::milliseconds(block.timeout / 1000));
  if (!data.empty()) record.attachments = {{offsetof(Nvme_PassThrough, dataAddress), data}};
  if (const int error = adapter.invoke(17, {driver_record(command), std::move(record)})) return error;
  return block.driverStatus != 0 ? static_cast<int>(block.driverStatus.value()) : block.commandStatus();
}

int Nvme_Identify(host::ManagementSession& adapter, std::int32_t namespaceId, std::span<std::uint8_t, 4096> data) {
  const bool controller = namespaceId < 0;
  Nvme_PassThrough block{.opcode = 0x06,
                         .namespaceId = controller ? 0 : static_cast<std::uint32_t>(namespaceId),
                         .dword10 = controller,
                         .namespaceSelector = no_namespace_selected,
                         .fromDevice = 1,
                         .timeout = usual_nvme_timeout};
  return Nvme_AdminPassthru(adapter, block, data);
}

bool Nvme_IdentifyController(host::ManagementSession& adapter, std::span<std::uint8_t, 4096> data) {
  using Core::SysMod::Ending;
  const auto ending = Core::SysMod::Patience(std::chrono::microseconds(usual_nvme_timeout)).ask([&] {
    std::ranges::fill(data, 0);
    if (Nvme_Identify(adapter, -1, data) != 0) return Ending::failed;
    return record_at<NvmeControllerData>(data).firmware[0] == 0 ? Ending::doubtful : Ending::answered;
  });
  return ending == Ending::answered;
}

int Nvme_SetLogLevel(std::uint32_t first, std::uint32_t second) {
  const auto [session, error] = host::machine().open_session(globalSignature);
  le32 values[] = {first, second};
  return session ? session->invoke(17, {driver_record(values[0]), driver_record(values[1])}) : error;
}

int Nvme_FWFindSlot(host::ManagementSession& adapter, int& slot) {
  struct {
    std::uint8_t unread[8];
    char versions[7][8];
    std::uint8_t reserved[448];
  } log{};
  constexpr std::uint32_t firmware_slots = 3, words = sizeof log / 4;
  Nvme_PassThrough block{.opcode = 0x02,
                         .namespaceId = all_namespaces,
                         .dword10 = firmware_slots | (words - 1) << 16,
                         .namespaceSelector = no_namespace_selected,
                         .fromDevice = 1,
                         .timeout = usual_nvme_timeout};
  if (Nvme_AdminPassthru(adapter, block, driver_record(log).bytes) != 0) return -EIO;
  const auto* const empty = std::ranges::find_if(log.versions, [](const auto& version) { return version[0] == '\0'; });
  if (empty == std::end(log.versions)) return -EINVAL;
  slot = static_cast<int>(empty - log.versions) + 1;
  return 0;
}

int Nvme_FormatNvm(host::ManagementSession& adapter, std::uint32_t namespaceId, const Nvme_Format& format) {
  if (format.blockFormat > 15 || format.metadata > 1 || format.protection > 7 || format.protectionLocation > 1 ||
      format.secureErase > 7)
    return -EINVAL;
  return send_to_namespace(adapter, namespaceId,
                           {.opcode = 0x80,
                            .dword10 = format.blockFormat | format.metadata << 4 | format.protection << 5 |
                                       format.protectionLocation << 8 | format.secureErase << 9,
                            .timeout = format_timeout});
}

int Nvme_CreateNamespace_IDT(host::ManagementSession& adapter, std::uint32_t namespaceId, std::uint32_t first,
                             std::uint32_t second) {
  return send_to_namespace(
      adapter, namespaceId,
      {.opcode = 0xC1, .dword12 = 3, .dword13 = first, .dword14 = second, .timeout = usual_nvme_timeout});
}

int Nvme_DeleteNamespace_IDT(host::ManagementSession& adapter, std::uint32_t namespaceId) {
  return send_to_namespace(adapter, namespaceId, {.opcode = 0xC1, .dword12 = 2, .timeout = usual_nvme_timeout});
}
