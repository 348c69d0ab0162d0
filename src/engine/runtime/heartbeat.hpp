// How long work shows that it goes on.
#pragma once

#include <source_location>

class HeartbeatInterface {
 public:
  virtual ~HeartbeatInterface() = default;

  /// Called between two steps of a long transfer. It throws when the work was given up meanwhile: whoever beats leaves
  /// by that exception and sends nothing more.
  virtual void heartbeat(std::source_location where = std::source_location::current()) = 0;
};

/// For work that nobody watches.
class HeartbeatStub : public HeartbeatInterface {
 public:
  void heartbeat(std::source_location) override {}
};
