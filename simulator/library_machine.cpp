// The machine of the simulated library: the host file that the environment variable SIMULATED_HOST names.
#include <cstdlib>
#include <stdexcept>

#include "simulator/simulated_host.hpp"

host::Host& host::machine() {
  static Host& host = []() -> Host& {
    const char* const file = std::getenv("SIMULATED_HOST");
    if (!file || !*file) throw std::runtime_error("Set SIMULATED_HOST to the file that describes the simulated host.");
    return *new simulator::SimulatedHost(std::filesystem::path(file));  // never destroyed: a thread may outlive the run
  }();
  return host;
}
