#include "storage/core/device_event_publisher.hpp"

#include <algorithm>

#include "base/attribute_names.hpp"

namespace Core {

void DeviceEventPublisher::Attach(const std::shared_ptr<DeviceEventSubscriber>& subscriber) {
  const std::lock_guard held(lock_);
  if (!std::ranges::count(subscribers_, subscriber)) subscribers_.push_back(subscriber);
}

void DeviceEventPublisher::Notify(const std::shared_ptr<Device>& device) {
  std::unique_lock held(lock_);
  const auto subscribers = subscribers_;
  held.unlock();
  for (const auto& each : subscribers) each->OnDeviceEvent(device);
}

bool AddDeviceEventSubscriber(std::string_view eventType, const std::shared_ptr<DeviceEventSubscriber>& subscriber) {
  if (eventType != names::ATTR_VALUE_DEVICE_EVENT_TYPE_BEFORE_REENUMERATE) return false;
  OnBeforeReenumerateEventPublisher.Attach(subscriber);
  return true;
}

}  // namespace Core
