#include "storage/core/event_broker.hpp"

#include <algorithm>
#include <utility>

namespace Core {

namespace {

struct KnownSource {
  std::function<std::shared_ptr<DeviceEventSource>()> create;
  std::weak_ptr<DeviceEventSource> source;  ///< as long as a broker uses it
};

// Neither is ever destroyed: an abandoned thread may still wake up.
auto& brokerMutex = *new Common::Synchronization::RecursiveProcessMutex;  // guards the sources and what they do
auto& known_sources = *new std::map<std::string, KnownSource>;

}  // namespace

void RegisterEventSource(const std::string& name, std::function<std::shared_ptr<DeviceEventSource>()> create) {
  const std::lock_guard held(brokerMutex);
  known_sources.try_emplace(name, std::move(create));
}

EventBroker::EventBroker(const std::map<std::string, AttributeSource>& configuration) {
  const std::lock_guard held(brokerMutex);
  for (const auto& [name, settings] : configuration) {
    const auto known = known_sources.find(name);
    if (known == known_sources.end()) continue;
    auto source = known->second.source.lock();
    if (!source) known->second.source = source = known->second.create();
    sources_.push_back({std::move(source), settings});
  }
}

EventBroker::~EventBroker() {
  const std::lock_guard held(brokerMutex);
  for (const auto& [source, device, subscriber] : registrations_) source.UnregisterForEvents(*device, subscriber);
  sources_.clear();  // while no other broker can ask for them
}

bool EventBroker::supportsEventsFor(Device& device) const {
  const std::lock_guard held(brokerMutex);
  return std::ranges::any_of(sources_, [&](const Source& each) { return each.source->supportsEventsFor(device); });
}

void EventBroker::RegisterForEvents(Device& device, const std::shared_ptr<EventSubscriber>& subscriber) {
  const std::lock_guard held(brokerMutex);
  for (const auto& [source, settings] : sources_) {
    if (!source->supportsEventsFor(device)) continue;
    registrations_.push_back({*source, device.getDevicePtr(), subscriber});
    source->RegisterForEvents(settings, device, subscriber);
  }
}

}  // namespace Core
