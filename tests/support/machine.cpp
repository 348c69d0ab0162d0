/*
 * Keeps simulated hosts in a list that is never destroyed, and ties each thread to the one
 * installed when it first asks.
 */
#include "tests/support/machine.hpp"

#include <stdexcept>

namespace {

std::vector<std::unique_ptr<simulator::SimulatedHost>>& all_hosts() {
  static auto& hosts = *new std::vector<std::unique_ptr<simulator::SimulatedHost>>;
  return hosts;
}

std::atomic<simulator::SimulatedHost*> installed;
thread_local simulator::SimulatedHost* mine;

}  // namespace

host::Host& host::machine() {
  if (!mine) mine = installed;
  if (!mine) throw std::logic_error("the test has no machine");
  return *mine;
}

Machine::Machine(std::initializer_list<std::string_view> lines)
    : host_(all_hosts().emplace_back(std::make_unique<simulator::SimulatedHost>(lines)).get()) {
  install();
}

Machine::Machine(const std::filesystem::path& host_file)
    : host_(all_hosts().emplace_back(std::make_unique<simulator::SimulatedHost>(host_file)).get()) {
  install();
}

// Sets both: installed for threads that have yet to ask, and mine because this thread may still be
// tied to an earlier test's host.
void Machine::install() { installed = mine = host_; }

Machine::~Machine() { host_->end(); }
