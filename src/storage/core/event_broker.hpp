// A subscriber hears of changes in the tree of devices through a broker, for as long as the broker lives. The broker is
// told which sources of events to use, each with its settings:
//
//   Core::EventBroker broker({{"name of a source", settings}});
//   broker.RegisterForEvents(root, subscriber);
//
// Brokers share their sources: the first one that names a source has it made, and the last one takes it along.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "storage/core/device.hpp"

namespace Core {

class EventSubscriber {
 public:
  virtual ~EventSubscriber() = default;
  /// May run on a thread of the source. It must not make, use or destroy a broker.
  virtual void OnEvent(const AttributeSource& event) = 0;
};

/// Brokers call it one at a time.
class DeviceEventSource {
 public:
  virtual ~DeviceEventSource() = default;
  virtual bool supportsEventsFor(Device& device) const = 0;
  virtual void RegisterForEvents(const AttributeSource& settings, Device& device,
                                 const std::shared_ptr<EventSubscriber>& subscriber) = 0;
  /// Takes back one registration.
  virtual void UnregisterForEvents(Device& device, const std::shared_ptr<EventSubscriber>& subscriber) = 0;
};

/// Makes a source known. The first one of a name counts.
void RegisterEventSource(const std::string& name, std::function<std::shared_ptr<DeviceEventSource>()> create);

class EventBroker {
 public:
  /// The settings of each source by its name. Names that aren't known mean nothing.
  explicit EventBroker(const std::map<std::string, AttributeSource>& configuration);
  EventBroker(const EventBroker&) = delete;
  ~EventBroker();

  bool supportsEventsFor(Device& device) const;
  /// With each source that supports the device.
  void RegisterForEvents(Device& device, const std::shared_ptr<EventSubscriber>& subscriber);

 private:
  struct Source {
    std::shared_ptr<DeviceEventSource> source;
    AttributeSource settings;
  };
  struct Registration {
    DeviceEventSource& source;
    std::shared_ptr<Device> device;
    std::shared_ptr<EventSubscriber> subscriber;
  };
  std::vector<Source> sources_;
  std::vector<Registration> registrations_;
};

}  // namespace Core
