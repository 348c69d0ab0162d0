/*
 * Answers the engine's questions and commands from the maps and sets that a test fills. Each
 * command becomes a text of name, device and numbers, which is logged, shown to on_call and then
 * used to look up the answer or to note the data sent. Attributes are read without leaving such a
 * text, but a hanging driver refuses them as well.
 */
#include "tests/support/hardware.hpp"

#include <stdexcept>

#include "host/watch.hpp"

void Hardware::add(const std::string& id, const Text& type, Attributes attributes, const std::string& parent) {
  attributes[names::ATTR_NAME_TYPE] = type;
  devices[id] = {parent, std::move(attributes), {}};
}

std::string Hardware::getAttribute(const std::string& id, std::string_view name) {
  if (hangs) throw BusyException();
  const auto device = devices.find(id);
  if (device == devices.end()) return {};
  const auto attribute = device->second.attributes.find(name);
  return attribute == device->second.attributes.end() ? std::string() : attribute->second;
}

hal::StorageApiInterface::Identities Hardware::getAttachedDevices(const std::string& id) {
  Identities attached;
  for (const auto& [child, device] : devices)
    if (device.parent == id) attached.insert(child);
  return attached;
}

std::optional<hal::_WriteBufferModes> Hardware::SCSI_GetSupportedWriteBufferModes(const std::string& id) {
  const auto modes = answer("SCSI_GetSupportedWriteBufferModes", id);
  if (!modes) return std::nullopt;
  return hal::_WriteBufferModes{modes->at(0)};
}

void Hardware::look_again(const char* name, const std::string& id) {
  if (!exists(id)) throw std::runtime_error("There is no " + id);
  call(name, id);
}

std::string Hardware::call(const char* name, const std::string& id, std::initializer_list<int> numbers) {
  std::string text = std::string(name) + " " + id;
  for (const int number : numbers) text += " " + std::to_string(number);
  {
    const std::lock_guard lock(mutex_);
    calls.push_back(text);
  }
  // The lock is released before this, so on_call may itself issue commands or take its time
  // without blocking other threads.
  host::watched(id, {}, [&] {
    on_call(text);
    return true;
  });
  // Checked after on_call, so a test can make the driver hang during this very call. The refused
  // call is in the log all the same.
  if (hangs) throw BusyException();
  return text;
}

std::optional<Hardware::Bytes> Hardware::answer(const char* name, const std::string& id,
                                                std::initializer_list<int> numbers) {
  const auto found = answers.find(call(name, id, numbers));
  if (found == answers.end()) return std::nullopt;
  return found->second;
}

bool Hardware::send(const char* name, const std::string& id, ConstBytes data, std::initializer_list<int> numbers) {
  const std::string text = call(name, id, numbers);
  const std::lock_guard lock(mutex_);
  sent.push_back({text, {data.begin(), data.end()}});
  // The numbers aren't compared: "KA_WriteBootStrap ctrl" fails at every offset. The data is noted
  // in sent even then.
  return !failing.contains(name) && !failing.contains(std::string(name) + " " + id);
}
