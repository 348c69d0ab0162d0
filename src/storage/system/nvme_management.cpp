#include "storage/system/nvme_management.hpp"

#include <cerrno>
#include <limits>

#include "base/driver_record.hpp"
#include "base/text.hpp"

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
                         .timeout = 2'000'000};
  return Nvme_AdminPassthru(adapter, block, data);
}
