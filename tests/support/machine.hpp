// The simulated host that the code under test runs on while a test holds one.
#pragma once

#include "simulator/simulated_host.hpp"

/// Declared by one line a device, as in a host file. It ends with the test, but stays in memory: a thread that the test
/// abandoned may still wake up. A thread keeps to the machine that it first spoke to, so it can't disturb a later test.
class Machine {
 public:
  explicit Machine(std::initializer_list<std::string_view> lines);
  explicit Machine(const std::filesystem::path& host_file);
  Machine(const Machine&) = delete;
  ~Machine();

  simulator::SimulatedHost* operator->() const { return host_; }

 private:
  void install();

  simulator::SimulatedHost* host_;
};
