#include "base/native_raid_driver.hpp"

#include <algorithm>
#include <cerrno>
#include <mutex>

#include "base/driver_record.hpp"

namespace {

using Interface::SysMod::Command::SCSIRequest;

using enum host::Direction;
constexpr host::CallbackParameter info_parameters[] = {{sizeof(Native_DriverInfo), output}, {4, output}};
constexpr host::CallbackParameter parameters_17[] = {{4, input}, {12, output}, {4, output}};
constexpr host::CallbackParameter pass_through_parameters[] = {
    {4, input}, {sizeof(Native_PassThrough), both}, {4, output}};
constexpr host::CallbackParameter new_disk_parameters[] = {{4, input}, {4, output}};
constexpr host::CallbackParameter parameters_20[] = {{4, input}, {4, both}, {4, both}, {4, output}};
constexpr host::Callback callbacks[] = {{16, info_parameters},
                                        {17, parameters_17},
                                        {18, pass_through_parameters},
                                        {19, new_disk_parameters},
                                        {20, parameters_20}};
constexpr std::uint32_t version = 0x01000000;

std::mutex one_command_at_a_time;

std::unique_ptr<host::ManagementSession> open(std::string_view driver) {
  if (driver == "nqnka") return host::machine().open_session(qnkaMgmtApiSig).item;
  if (driver == "npqi") return host::machine().open_session(pqiMgmtApiSig).item;
  return nullptr;
}

int invoke(host::ManagementSession& session, NativeCallback callback, std::vector<host::Record> parameters) {
  return session.invoke(static_cast<std::uint64_t>(callback), std::move(parameters));
}

}  // namespace

constexpr host::ManagementSignature qnkaMgmtApiSig{version, "nqnka.api", NATIVE_DRIVER_VENDOR, callbacks};
constexpr host::ManagementSignature pqiMgmtApiSig{version, "smartpqi.api", NATIVE_DRIVER_VENDOR, callbacks};

unsigned Interface::SysMod::Discovery::EnumerateStorageAdaptersViaNativeDriver(
    const host::ManagementSignature& signature, Native_DriverInfo& info, int& error) {
  const auto opened = host::machine().open_session(signature);
  le32 unread;
  error = opened.item ? invoke(*opened.item, NativeCallback::driver_info, {driver_record(info), driver_record(unread)})
                      : opened.error;
  if (!opened.item || error != 0) return 0;
  return static_cast<unsigned>(
      std::count_if(std::begin(info.adapters), std::end(info.adapters), [](auto& adapter) { return adapter.used(); }));
}

namespace Core::SysMod {

NativeStatus NativeCommandHandler::SendPassthruCommand(std::uint8_t controller, const LunAddress& lun,
                                                       std::string_view driver, SCSIRequest& request) {
  constexpr std::int32_t too_long = 0x0BAD0006;
  request.clear();
  if (request.data.size() > 0xFFFF) {
    request.lowLevelStatus = too_long;
    return {.error = too_long};
  }

  Native_PassThrough packet{.command = Ciss_Command::of(lun, request),
                            .dataLength = static_cast<std::uint16_t>(request.data.size())};
  host::Record packet_record = driver_record(packet, {}, std::chrono::seconds(packet.command.timeout));
  if (!request.data.empty()) packet_record.attachments = {{offsetof(Native_PassThrough, dataAddress), request.data}};

  const std::lock_guard lock(one_command_at_a_time);
  const auto session = open(driver);
  if (!session) return {.error = ENODEV};
  le32 number = controller;
  le32 result;
  const int error = invoke(*session, NativeCallback::pass_through,
                           {driver_record(number), std::move(packet_record), driver_record(result)});
  const NativeStatus status{error, static_cast<std::int32_t>(result.value())};
  if (status)
    packet.command.report(request);
  else
    request.lowLevelStatus = error != 0 ? error : status.result;
  return status;
}

NativeStatus NativeCommandHandler::SendRegNewDisk(int controller, std::string_view driver) {
  const std::lock_guard lock(one_command_at_a_time);
  const auto session = open(driver);
  if (!session) return {.error = ENODEV};
  le32 number = static_cast<std::uint32_t>(controller);
  le32 result;
  const int error =
      invoke(*session, NativeCallback::register_new_disks, {driver_record(number), driver_record(result)});
  return {error, static_cast<std::int32_t>(result.value())};
}

}  // namespace Core::SysMod
