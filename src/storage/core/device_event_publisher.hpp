// Tells whoever asked for it that something is about to happen to a device. So far that is only its re-enumeration:
//
//   Core::AddDeviceEventSubscriber(names::ATTR_VALUE_DEVICE_EVENT_TYPE_BEFORE_REENUMERATE, subscriber);
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "storage/common/synchronization.hpp"
#include "storage/core/device.hpp"

namespace Core {

class DeviceEventSubscriber {
 public:
  virtual ~DeviceEventSubscriber() = default;
  /// Runs with the lock of the device's tree held. It may read the tree, but neither re-enumerate a device nor wait for
  /// a thread that works on the tree.
  virtual void OnDeviceEvent(const std::shared_ptr<Device>& device) = 0;
};

class DeviceEventPublisher {
 public:
  /// For good. Who is attached already isn't attached again.
  void Attach(const std::shared_ptr<DeviceEventSubscriber>& subscriber);
  /// In the order in which they were attached.
  void Notify(const std::shared_ptr<Device>& device);

 private:
  Common::Synchronization::ProcessMutex lock_;
  std::vector<std::shared_ptr<DeviceEventSubscriber>> subscribers_;
};

/// Never destroyed: an abandoned thread may still wake up.
inline DeviceEventPublisher& OnBeforeReenumerateEventPublisher = *new DeviceEventPublisher;

/// False when there are no events of this type.
bool AddDeviceEventSubscriber(std::string_view eventType, const std::shared_ptr<DeviceEventSubscriber>& subscriber);

}  // namespace Core
