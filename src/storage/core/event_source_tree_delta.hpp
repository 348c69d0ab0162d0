// The source of events about everything in a tree of devices. It has a copy of the tree, brings it up to date with the
// hardware time and again, and tells what has changed. The tree itself stays as it is. Core::EventBroker knows it by
// its name, and so takes its one setting, the pause between two looks in milliseconds:
//
//   Core::AttributeSource settings;
//   settings.Publish(names::ATTR_NAME_POLL_INTERVAL_DELAY, 60000);
//   Core::EventBroker broker({{std::string(names::EVENT_SOURCE_VANTLEMOD_TREE_DELTA), settings}});
//   broker.RegisterForEvents(*Core::DeviceFactory::pRoot(), subscriber);
//
// Without it there is no pause. The shortest pause that anybody asks for holds for all. The hardware is asked whenever
// that is due, also while an operation on the tree is under way.
#pragma once

#include "storage/core/event_broker.hpp"

namespace Core {

/// A new one. It only serves the root of a tree.
std::shared_ptr<DeviceEventSource> EventSourceVantleModTreeDelta();

}  // namespace Core
