#include "base/native_raid_driver.hpp"

#include <algorithm>
#include <mutex>
#include <utility>

namespace {

using Interface::SysMod::Command::EnTransferType;
using Interface::SysMod::Command::SCSIRequest;

const host::ManagementSignature& signature(const char* name) {
  using enum host::Direction;
  // Never destroyed: a thread that hangs in a driver may outlive the run.
  return *new const host::ManagementSignature{
      .version = 0x01000000,
      .name = name,
      .vendor = NATIVE_DRIVER_VENDOR,
      .callbacks = {{16, {{sizeof(Native_DriverInfo), output}, {4, output}}},
                    {17, {{4, input}, {12, output}, {4, output}}},
                    {18, {{4, input}, {sizeof(Native_PassThrough), both}, {4, output}}},
                    {19, {{4, input}, {4, output}}},
                    {20, {{4, input}, {4, both}, {4, both}, {4, output}}}}};
}

std::mutex one_command_at_a_time;

std::unique_ptr<host::ManagementSession> open(std::string_view driver) {
  if (driver == "nqnka") return host::machine().open_session(qnkaMgmtApiSig).item;
  if (driver == "npqi") return host::machine().open_session(pqiMgmtApiSig).item;
  return nullptr;
}

int invoke(host::ManagementSession& session, NativeCallback callback, std::vector<host::Record> parameters) {
  return session.invoke(static_cast<std::uint64_t>(callback), std::move(parameters));
}

/// The packet's type byte: direction in bits 7..6, the attribute 4 in bits 5..3, a message flag in bit 0.
std::uint8_t type_byte(EnTransferType type) {
  constexpr std::array<std::uint8_t, 5> types = {0xA0, 0xA1, 0x60, 0x61, 0xE0};
  const auto value = static_cast<std::size_t>(type);
  return value < types.size() ? types[value] : 0x20;
}

}  // namespace

const host::ManagementSignature& qnkaMgmtApiSig = signature("nqnka.api");
const host::ManagementSignature& pqiMgmtApiSig = signature("smartpqi.api");

unsigned Interface::SysMod::Discovery::EnumerateStorageAdaptersViaNativeDriver(
    const host::ManagementSignature& signature, Native_DriverInfo& info) {
  const auto [session, error] = host::machine().open_session(signature);
  le32 unread;
  if (!session || invoke(*session, NativeCallback::driver_info, {native_record(info), native_record(unread)}) != 0)
    return 0;
  return static_cast<unsigned>(
      std::count_if(std::begin(info.adapters), std::end(info.adapters), [](auto& adapter) { return adapter.used(); }));
}

namespace Core::SysMod {

bool NativeCommandHandler::SendPassthruCommand(std::uint8_t controller, const LunAddress& lun, std::string_view driver,
                                               SCSIRequest& request) {
  constexpr std::uint32_t too_long = 0x0BAD0006;
  const std::span<std::uint8_t> sense = std::exchange(request.sense, {});
  lowLevelStatus_ = 0;
  if (request.data.size() > 0xFFFF) {
    lowLevelStatus_ = too_long;
    return false;
  }

  Native_PassThrough packet{};
  std::ranges::copy(lun, packet.lun);
  packet.cdbLength = static_cast<std::uint8_t>(std::min(request.cdb.size(), sizeof packet.cdb));
  std::copy_n(request.cdb.begin(), packet.cdbLength, packet.cdb);
  packet.type = type_byte(request.transferType);
  packet.timeout = static_cast<std::uint16_t>(std::min<std::uint32_t>(request.timeout, 0xFFFF));
  packet.dataLength = static_cast<std::uint16_t>(request.data.size());
  host::Record packet_record = native_record(packet);
  if (!request.data.empty()) packet_record.attachments = {{offsetof(Native_PassThrough, dataAddress), request.data}};

  const std::lock_guard lock(one_command_at_a_time);
  const auto session = open(driver);
  if (!session) return false;
  le32 number = controller;
  le32 result;
  const int error = invoke(*session, NativeCallback::pass_through,
                           {native_record(number), std::move(packet_record), native_record(result)});
  lowLevelStatus_ = error != 0 ? static_cast<std::uint32_t>(error) : result.value();
  if (lowLevelStatus_ != 0) return false;

  request.scsiStatus = packet.scsiStatus;
  request.commandStatus = packet.commandStatus;
  request.sense = sense.first(std::min(sense.size(), sizeof packet.sense));
  std::copy_n(packet.sense, request.sense.size(), request.sense.begin());
  return true;
}

bool NativeCommandHandler::SendRegNewDisk(int controller, std::string_view driver) {
  const std::lock_guard lock(one_command_at_a_time);
  const auto session = open(driver);
  if (!session) return false;
  le32 number = static_cast<std::uint32_t>(controller);
  le32 result;
  return invoke(*session, NativeCallback::register_new_disks, {native_record(number), native_record(result)}) == 0 &&
         result == 0;
}

}  // namespace Core::SysMod
