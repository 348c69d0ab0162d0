#include "storage/core/event_delta.hpp"

#include <algorithm>

#include "base/local_time.hpp"

namespace Core {

namespace {

void tell(EventSubscriber& subscriber, const Device& device, std::string_view qualifier, AttributeSource event) {
  event.Publish(names::ATTR_NAME_EVENT_TIME_STAMP, local_time_text("%Y:%m:%d:%H:%M:%S"));
  event.Publish(names::ATTR_NAME_TYPE, device.type());
  event.Publish(names::ATTR_NAME_UNIQUE_ID, device.getValueFor(names::ATTR_NAME_UNIQUE_ID));
  event.PublishChoice(names::ATTR_NAME_EVENT_QUALIFIER, qualifier);
  subscriber.OnEvent(event);
}

/// `device` is the version that has the attribute.
void tell_change(EventSubscriber& subscriber, const Device& device, std::string_view attribute,
                 const AttributeValue& before, const AttributeValue& after) {
  AttributeSource event;
  event.Publish(names::ATTR_NAME_ATTR_NAME, attribute);
  event.Publish(names::ATTR_NAME_OLD_VALUE, before);
  event.Publish(names::ATTR_NAME_NEW_VALUE, after);
  tell(subscriber, device, "CHANGED_DEVICE", std::move(event));
}

void tell_changes(EventSubscriber& subscriber, const Device& before, const Device& after) {
  for (const auto& [name, value] : before.attributes()) {
    const AttributeValue& now = after.getPublicValueFor(name);
    if (!after.hasAttribute(name) || !(value == now)) tell_change(subscriber, before, name, value, now);
  }
  for (const auto& [name, value] : after.attributes())
    if (!before.hasAttribute(name)) tell_change(subscriber, after, name, {}, value);
}

}  // namespace

void GenerateEventDeltas(EventSubscriber& subscriber, const Device* before, const Device* after) {
  if (before && after)
    tell_changes(subscriber, *before, *after);
  else if (before)
    tell(subscriber, *before, "DELETED_DEVICE", *before);
  else
    tell(subscriber, *after, "NEW_DEVICE", *after);

  Device::Devices added = after ? after->children() : Device::Devices();
  for (const auto& old : before ? before->children() : Device::Devices()) {
    const auto kept = std::ranges::find_if(added, [&](const auto& each) { return old->isCopyOf(*each); });
    GenerateEventDeltas(subscriber, old.get(), kept != added.end() ? kept->get() : nullptr);
    if (kept != added.end()) added.erase(kept);
  }
  for (const auto& child : added) GenerateEventDeltas(subscriber, nullptr, child.get());
}

}  // namespace Core
