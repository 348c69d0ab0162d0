#include "engine/megaraid/road.hpp"

#include <cerrno>
#include <string>

#include "base/driver_record.hpp"
#include "base/search_gaps.hpp"
#include "engine/runtime/ask_until.hpp"

namespace megaraid {
namespace {

using enum host::Direction;
constexpr host::CallbackParameter version_parameters[] = {{sizeof(Megaraid_DriverVersion), both}};
constexpr host::CallbackParameter adapter_parameters[] = {{sizeof(Megaraid_Adapter), both}};
constexpr host::CallbackParameter parameters_20[] = {{276, both}};
constexpr host::CallbackParameter pci_parameters[] = {{sizeof(Megaraid_PciInfo), both}};
constexpr host::CallbackParameter ability_parameters[] = {{sizeof(Megaraid_DriverAbilities), both}};
constexpr host::CallbackParameter command_parameters[] = {{sizeof(Megaraid_Packet), both}};
constexpr host::Callback callbacks[] = {{16, version_parameters}, {18, adapter_parameters}, {20, parameters_20},
                                        {17, pci_parameters},     {22, ability_parameters}, {21, {}, 2, false},
                                        {23, command_parameters}};

int invoke(host::ManagementSession& session, MegaraidCallback callback, const host::Record& record) {
  return session.invoke(static_cast<std::uint64_t>(callback), {record});
}

/// Asks a driver what the search for controllers can't do without, and once more when it fails. A busy one is waited
/// for: it may hide a controller. Returns 0 or why not: ENODEV stands for no such controller.
template <class Send>
int ask(Send&& send) {
  constexpr std::chrono::seconds longest_wait(10);
  int error = send();
  if (error == 0 || error == ENODEV) return error;
  error = error == EBUSY ? ask_until(longest_wait, send, [](int told) { return told != EBUSY; }) : send();
  if (error == EBUSY) search_gaps::add(std::string(host::this_thread.device), unseen::direct_drives);
  return error;
}

}  // namespace

std::optional<Megaraid_Adapter> NodeRoad::find_adapter(std::uint32_t number) const {
  Megaraid_Adapter adapter{.number = number};
  const auto request = static_cast<unsigned long>(MegaraidIoctl::find_adapter);
  const int error = ask([&] { return node_->control(request, driver_record(adapter)); });
  return error == 0 ? std::optional(adapter) : std::nullopt;
}

Status NodeRoad::send(Megaraid_Packet& packet, const host::Record& record) const {
  const int error = node_->control(static_cast<unsigned long>(command_), record);
  if (error == 0) return packet.frame.status;
  return error == EBUSY ? driver_busy : not_sent;
}

std::optional<Megaraid_DriverVersion> NodeRoad::driver_version() const {
  Megaraid_DriverVersion version{};
  const auto request = static_cast<unsigned long>(MegaraidIoctl::driver_version);
  return node_->control(request, driver_record(version)) == 0 ? std::optional(version) : std::nullopt;
}

std::shared_ptr<NativeRoad> NativeRoad::open(std::uint8_t major, std::uint32_t number) {
  const std::uint32_t version = major << 24 | (number & 0xFF) << 16;
  const std::string name = "mfiIoctlInterface" + std::to_string(number);
  auto session = host::machine().open_session({version, name, "LSI", callbacks}).item;
  Megaraid_Adapter adapter{.number = number};
  if (!session || session->begin() != 0 ||
      ask([&] { return invoke(*session, MegaraidCallback::find_adapter, driver_record(adapter)); }) != 0)
    return nullptr;
  Megaraid_DriverAbilities abilities{};
  const int error = ask([&] { return invoke(*session, MegaraidCallback::driver_abilities, driver_record(abilities)); });
  if (error == EBUSY) return nullptr;
  return std::shared_ptr<NativeRoad>(
      new NativeRoad(std::move(session), adapter, error == 0 ? abilities.flags : std::uint8_t{0}));
}

std::uint32_t NativeRoad::pci_domain() const {
  Megaraid_PciInfo info{.host = adapter_.host};
  return invoke(*session_, MegaraidCallback::pci_info, driver_record(info)) == 0 ? info.domain.value() : 0;
}

Status NativeRoad::send(Megaraid_Packet& packet, const host::Record& record) const {
  constexpr int attempts = 3;
  const Megaraid_Packet original = packet;
  for (int attempt = 1;; ++attempt) {
    if (invoke(*session_, MegaraidCallback::command, record) != 0) return not_sent;
    const bool is_unfinished = packet.frame.status == Megaraid_Frame::unfinished;
    if (packet.result != Megaraid_Packet::busy)
      return packet.result == Megaraid_Packet::done || is_unfinished ? packet.frame.status : not_sent;
    if (attempt == attempts) return driver_busy;
    host::machine().sleep(std::chrono::milliseconds(2));
    packet = original;
  }
}

std::optional<Megaraid_DriverVersion> NativeRoad::driver_version() const {
  Megaraid_DriverVersion version{};
  const int error = invoke(*session_, MegaraidCallback::driver_version, driver_record(version));
  return error == 0 ? std::optional(version) : std::nullopt;
}

}  // namespace megaraid
