#include "simulator/device.hpp"

namespace simulator {

Answer Answer::refusal(SenseData reason) {
  const auto sense = reason.fixed();
  return {.status = check_condition, .sense = {sense.begin(), sense.end()}, .command_status = 1};
}

}  // namespace simulator
