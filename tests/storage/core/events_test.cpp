/*
 * Checks the order in which event subscribers and event sources are called and how long the
 * sources live. Every participant appends a line to one shared list, which the tests clear before
 * the stretch they measure and then compare as a whole. The first test has listeners run ahead of
 * a device's read operation; the second has several brokers share sources that are made by name.
 */
#include <gtest/gtest.h>

#include <optional>

#include "storage/core/device_event_publisher.hpp"
#include "storage/core/device_operation.hpp"
#include "storage/core/event_broker.hpp"
#include "storage/core/operation_registry.hpp"

namespace {

using Core::AttributeSource;
using Core::Device;
using Texts = std::vector<std::string>;

Texts steps;

struct Port : Device {
  Port() : Device("test port") {}

 private:
  std::string key() const override { return ""; }
  std::string toStringImpl() const override { return "P"; }
};

void read_port(Port&) { steps.push_back("read"); }
const Core::OperationRow port_row = {"read port", Core::Kind::read, Core::on<read_port>};

struct Listener : Core::DeviceEventSubscriber {
  explicit Listener(std::string text) : name(std::move(text)) {}
  void OnDeviceEvent(const std::shared_ptr<Device>& device) override { steps.push_back(name + device->toString()); }
  const std::string name;
};

TEST(DeviceEvents, ComeBeforeADeviceIsReenumerated) {
  Core::DeclareOperation("test port", port_row, true);
  constexpr std::string_view before = names::ATTR_VALUE_DEVICE_EVENT_TYPE_BEFORE_REENUMERATE;
  const auto first = std::make_shared<Listener>("first ");
  EXPECT_TRUE(Core::AddDeviceEventSubscriber(before, first));
  EXPECT_TRUE(Core::AddDeviceEventSubscriber(before, std::make_shared<Listener>("second ")));
  // Adding the same listener again succeeds but has no effect: "first P" is expected only once.
  EXPECT_TRUE(Core::AddDeviceEventSubscriber(before, first));
  // An event type that isn't known is refused with false.
  EXPECT_FALSE(Core::AddDeviceEventSubscriber("another", std::make_shared<Listener>("third ")));
  steps.clear();
  std::make_shared<Port>()->Reenumerate();
  EXPECT_EQ(steps, (Texts{"first P", "second P", "read"}));
}

/// Supports ports.
struct Source : Core::DeviceEventSource {
  explicit Source(std::string text) : name(std::move(text)) { steps.push_back(name + " made"); }
  ~Source() override { steps.push_back(name + " gone"); }
  bool supportsEventsFor(Device& device) const override { return device.type() == "test port"; }
  void RegisterForEvents(const AttributeSource& settings, Device&,
                         const std::shared_ptr<Core::EventSubscriber>&) override {
    // Without an interval in the settings the text is empty, which leaves "a +".
    steps.push_back(name + " +" + settings.getValueFor("interval"));
  }
  void UnregisterForEvents(Device&, const std::shared_ptr<Core::EventSubscriber>&) override {
    steps.push_back(name + " -");
  }
  const std::string name;
};

TEST(EventBroker, MakesSourcesAndTakesThemAlong) {
  for (const std::string name : {"a", "b"}) {
    Core::RegisterEventSource(name, [=] { return std::make_shared<Source>(name); });
    // The first maker registered under a name wins; "too late made" would show up in the list
    // otherwise.
    Core::RegisterEventSource(name, [] { return std::make_shared<Source>("too late"); });
  }
  AttributeSource slow;
  slow.Publish("interval", 9);
  steps.clear();
  // Held as optionals so that each broker can be destroyed at a chosen moment.
  std::optional<Core::EventBroker> one, other, none;
  one.emplace(std::map<std::string, AttributeSource>{{"a", {}}, {"b", slow}});
  other.emplace(std::map<std::string, AttributeSource>{{"a", slow}});
  none.emplace(std::map<std::string, AttributeSource>{{"unknown", {}}});
  // Both brokers want "a", but it is made once and shared. The unknown name makes nothing and
  // raises no error.
  EXPECT_EQ(steps, (Texts{"a made", "b made"}));

  const auto port = std::make_shared<Port>();
  EXPECT_TRUE(one->supportsEventsFor(*port));
  EXPECT_FALSE(none->supportsEventsFor(*port));
  steps.clear();
  one->RegisterForEvents(*port, nullptr);
  other->RegisterForEvents(*port, nullptr);
  none->RegisterForEvents(*port, nullptr);
  EXPECT_EQ(steps, (Texts{"a +", "b +9", "a +9"}));

  steps.clear();
  one.reset();
  // Destroying a broker withdraws its own registrations first. Then "b" goes, as nobody else uses
  // it, while "a" lives on through the other broker.
  EXPECT_EQ(steps, (Texts{"a -", "b -", "b gone"})) << "each source has to keep what the other broker asked for";
  steps.clear();
  other.reset();
  other.emplace(std::map<std::string, AttributeSource>{{"a", {}}});
  // With its last broker gone the source is destroyed, and a later broker gets a newly made one
  // from the same maker.
  EXPECT_EQ(steps, (Texts{"a -", "a gone", "a made"}));
}

}  // namespace
