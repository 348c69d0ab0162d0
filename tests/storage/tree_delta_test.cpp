// What subscribers hear of a simulated machine that changes, told by the source's own thread.
#include <gtest/gtest.h>

#include <condition_variable>
#include <functional>
#include <set>
#include <utility>

#include "simulator/kestro_array.hpp"
#include "storage/core/device_event_publisher.hpp"
#include "storage/core/event_source_tree_delta.hpp"
#include "storage/core/module.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using Core::AttributeSource;
using Core::EventBroker;

/// Writes down what it hears, and lets the test wait for it.
class Listener : public Core::EventSubscriber {
 public:
  // The text is qualifier, device and attribute name with blanks between. Of the unique id only
  // what follows the first comma is kept: "a,b" gives "b". An id without a comma stays whole,
  // because npos plus 1 wraps round to 0.
  void OnEvent(const AttributeSource& event) override {
    const std::string& id = event.getValueFor(names::ATTR_NAME_UNIQUE_ID);
    const std::string change = event.getValueFor(names::ATTR_NAME_EVENT_QUALIFIER) + " " + id.substr(id.find(',') + 1) +
                               " " + event.getValueFor(names::ATTR_NAME_ATTR_NAME);
    const std::lock_guard held(mutex_);
    heard_.insert(change);
    changed_.notify_all();
  }
  bool hears(const std::string& change) {
    std::unique_lock held(mutex_);
    return changed_.wait_for(held, std::chrono::seconds(30), [&] { return heard_.contains(change); });
  }
  std::set<std::string> heard() {
    const std::lock_guard held(mutex_);
    return heard_;
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::set<std::string> heard_;
};

/// When each look at the hardware began, by the machine's clock.
class Looks : public Core::DeviceEventSubscriber {
 public:
  void OnDeviceEvent(const std::shared_ptr<Core::Device>&) override {
    const std::lock_guard held(mutex_);
    times_.push_back(host::machine().now());
    changed_.notify_all();
  }
  /// In seconds, between the next look but one and the one after it: the next may have been under way.
  long next_pause() {
    std::unique_lock held(mutex_);
    // With two looks noted, first is 3: the look at index 2 is skipped, the wait ends when five
    // are noted, and the result is times_[4] minus times_[3], without fractions of a second. The
    // wait has no time limit, so it blocks if no more looks come.
    const std::size_t first = times_.size() + 1;
    changed_.wait(held, [&] { return times_.size() > first + 1; });
    return std::chrono::duration_cast<std::chrono::seconds>(times_[first + 1] - times_[first]).count();
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<std::chrono::system_clock::time_point> times_;
};

std::shared_ptr<Looks> watch_looks() {
  auto looks = std::make_shared<Looks>();
  Core::AddDeviceEventSubscriber(names::ATTR_VALUE_DEVICE_EVENT_TYPE_BEFORE_REENUMERATE, looks);
  return looks;
}

std::map<std::string, AttributeSource> every(unsigned milliseconds) {
  AttributeSource settings;
  settings.Publish(names::ATTR_NAME_POLL_INTERVAL_DELAY, milliseconds);
  return {{std::string(names::EVENT_SOURCE_VANTLEMOD_TREE_DELTA), settings}};
}

class TreeDelta : public testing::Test {
 protected:
  // Runs after the members below are set up, so the machine exists and its tree has been read by
  // then. Their order matters too, as root is read from machine.
  TreeDelta() { Interface::VantleMod::InitializeModule(false, false); }

  const told::CommandCache remembers;
  const Machine machine{"controller", "sas-drive", "logical-drive", "sas-drive", "enclosure", "sata-drive"};
  const std::shared_ptr<Schema::ModRoot> root = told::read(machine);
};

TEST_F(TreeDelta, TellsWhatTheHardwareChangedAndNothingElse) {
  const auto looks = watch_looks();
  const auto first = std::make_shared<Listener>(), second = std::make_shared<Listener>();
  const std::string controller = root->children().front()->toString();
  // The tree in root was read with the old revision, so a look at the hardware now finds a
  // difference.
  told::identity(machine->device<simulator::KestroArray>("controller")).cMarketingRevision = 'Z';
  {
    EventBroker broker(every(1000));
    EXPECT_FALSE(broker.supportsEventsFor(*root->children().front()));
    broker.RegisterForEvents(*root, first);
    broker.RegisterForEvents(*root, second);
    const std::string change =
        "ATTR_VALUE_EVENT_QUALIFIER_CHANGED_DEVICE " + controller + " ATTR_NAME_HARDWARE_REVISION";
    EXPECT_TRUE(first->hears(change));
    // Returns once three more looks have begun, which gives an unwanted event time to arrive
    // before the set is compared.
    looks->next_pause();
    EXPECT_EQ(first->heard(), std::set{change});
  }
  EXPECT_NE(root->children().front()->getValueFor(names::ATTR_NAME_HARDWARE_REVISION), "Z");
}

TEST_F(TreeDelta, LooksAsOftenAsTheMostImpatientAsks) {
  const auto looks = watch_looks();
  const auto listener = std::make_shared<Listener>();
  // Separate brokers, so the pause has to be settled between them and not within one: 60 seconds
  // at first, then 5, and the 90 that come last must not lengthen it.
  EventBroker slow(every(60000)), fast(every(5000)), slower(every(90000));
  slow.RegisterForEvents(*root, listener);
  EXPECT_GE(looks->next_pause(), 60);
  fast.RegisterForEvents(*root, listener);
  const long pause = looks->next_pause();
  EXPECT_TRUE(pause >= 5 && pause < 60) << pause;
  slower.RegisterForEvents(*root, listener);
  EXPECT_LT(looks->next_pause(), 60);
}

/// Has something done at the first event.
struct Actor : Listener {
  void OnEvent(const AttributeSource& event) override {
    // Empties act before running it, so a later event doesn't run it again.
    if (act) std::exchange(act, nullptr)();
    // Noted only after the action has returned. Once hears() is true, the action is done with the
    // locals that it captured by reference.
    Listener::OnEvent(event);
  }
  std::function<void()> act;
};

TEST_F(TreeDelta, LetsSubscribersLeaveWhileOneIsTold) {
  const auto second_root = told::read(machine);
  const std::string change = "ATTR_VALUE_EVENT_QUALIFIER_CHANGED_DEVICE " + root->children().front()->toString() +
                             " ATTR_NAME_HARDWARE_REVISION";
  told::identity(machine->device<simulator::KestroArray>("controller")).cMarketingRevision = 'Z';
  const auto source = Core::EventSourceVantleModTreeDelta();
  const auto leaver = std::make_shared<Actor>(), other = std::make_shared<Actor>();
  // Runs inside the source's call of OnEvent: the leaver removes itself and a subscriber of
  // another root while events are being told. If a removal waited for the call that it is made
  // from, it would never return.
  leaver->act = [&] {
    source->UnregisterForEvents(*root, leaver);
    source->UnregisterForEvents(*second_root, other);  // whose thread waits until this one has told all
  };
  source->RegisterForEvents({}, *second_root, other);  // without a pause
  source->RegisterForEvents({}, *root, leaver);
  EXPECT_TRUE(leaver->hears(change));
  const auto next = std::make_shared<Listener>();
  // root still has the old revision, so a newcomer is told the same change. That shows that the
  // source goes on working after the others have left.
  source->RegisterForEvents({}, *root, next);
  EXPECT_TRUE(next->hears(change));
  source->UnregisterForEvents(*root, next);
}

}  // namespace
