#include "storage/core/event_source_tree_delta.hpp"

#include <algorithm>
#include <atomic>
#include <stop_token>
#include <utility>

#include "base/text.hpp"
#include "storage/common/fresh_answers.hpp"
#include "storage/core/event_delta.hpp"

namespace Core {

namespace {

using namespace Common::Synchronization;

// Neither is ever destroyed: a thread may outlast the library's use. A look at the hardware, with all that is told of
// it, holds the first, and so does whoever changes who is told. The second is for whoever is next: a poller without a
// pause would take the first again before anybody else gets it.
auto& subscriberSourceMutex = *new RecursiveProcessMutex;
auto& next = *new ProcessMutex;
thread_local bool tells = false;  ///< whether this is a poller's thread

std::unique_lock<RecursiveProcessMutex> lock_subscribers() {
  std::unique_lock held(subscriberSourceMutex, std::try_to_lock);  // a subscriber that is being told something has it
  if (held) return held;
  const std::lock_guard turn(next);
  held.lock();
  return held;
}

/// Nobody performs operations on the copy. Its devices are linked all the same: what is told by their links would seem
/// to be lost otherwise.
struct EventRefreshPredicate : Device::ReenumeratePredicate {
  bool deferWriteOperationRegistration() const override { return true; }
};

/// What a poller's thread shares with the source.
struct Watch {
  const std::shared_ptr<Device> root;
  const std::shared_ptr<Device> copy;
  const std::shared_ptr<const std::atomic<std::uint32_t>> interval;  ///< milliseconds
  std::vector<std::shared_ptr<EventSubscriber>> subscribers;
};

/// False when the thread is to end.
bool pause(const std::stop_token& stop, std::uint32_t milliseconds) {
  constexpr unsigned step = 500;
  for (std::uint64_t waited = 0; waited < milliseconds && !stop.stop_requested(); waited += step) Sleep(step);
  return !stop.stop_requested();
}

void poll(const std::stop_token& stop, const Watch& watch) {
  tells = true;
  while (pause(stop, *watch.interval)) {
    std::unique_lock turn(next);
    const std::lock_guard held(subscriberSourceMutex);
    turn.unlock();
    if (stop.stop_requested()) return;
    const auto before = watch.copy->clone();
    {
      const Common::FreshAnswers now;
      watch.copy->Reenumerate(EventRefreshPredicate());
    }
    for (const auto& each : std::vector(watch.subscribers))
      if (std::ranges::count(watch.subscribers, each))  // what was told before can have made it leave
        GenerateEventDeltas(*each, before.get(), watch.copy.get());
  }
}

class TreeDeltaSource : public DeviceEventSource {
 public:
  bool supportsEventsFor(Device& device) const override { return device.type() == names::ATTR_VALUE_TYPE_MOD_ROOT; }

  void RegisterForEvents(const AttributeSource& settings, Device& device,
                         const std::shared_ptr<EventSubscriber>& subscriber) override {
    const auto asked = static_cast<std::uint32_t>(
        leading_number<std::uint64_t>(settings.getValueFor(names::ATTR_NAME_POLL_INTERVAL_DELAY)));
    const auto held = lock_subscribers();
    if (*interval_ == undecided || (asked != 0 && asked < *interval_)) *interval_ = asked;
    if (const auto known = find(device); known != pollers_.end()) {
      known->watch->subscribers.push_back(subscriber);
      return;
    }
    const std::shared_ptr<Watch> watch(new Watch{device.getDevicePtr(), device.clone(), interval_, {subscriber}});
    pollers_.push_back({watch, Thread([watch](const std::stop_token& stop) { poll(stop, *watch); })});
  }

  void UnregisterForEvents(Device& device, const std::shared_ptr<EventSubscriber>& subscriber) override {
    auto held = lock_subscribers();
    const auto known = find(device);
    if (known == pollers_.end()) return;
    auto& subscribers = known->watch->subscribers;
    const auto own = std::ranges::find(subscribers, subscriber);
    if (own != subscribers.end()) subscribers.erase(own);
    if (!subscribers.empty()) return;
    Thread thread = std::move(known->thread);
    pollers_.erase(known);
    thread.request_stop();
    if (tells) thread.detach();  // a subscriber that is being told something can't wait for the end of a poller
    held.unlock();               // the thread needs it to come to its end, for which the destructor waits
  }

 private:
  struct Poller {
    std::shared_ptr<Watch> watch;
    Thread thread;
  };
  std::vector<Poller>::iterator find(const Device& root) {
    return std::ranges::find_if(pollers_, [&](const Poller& each) { return each.watch->root.get() == &root; });
  }

  static constexpr std::uint32_t undecided = 300001;
  const std::shared_ptr<std::atomic<std::uint32_t>> interval_ = std::make_shared<std::atomic<std::uint32_t>>(undecided);
  std::vector<Poller> pollers_;
};

}  // namespace

std::shared_ptr<DeviceEventSource> EventSourceVantleModTreeDelta() { return std::make_shared<TreeDeltaSource>(); }

}  // namespace Core
