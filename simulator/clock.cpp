#include "simulator/clock.hpp"

namespace simulator {

void Clock::pass(Time time) {
  const Time end = now_ + time;
  while (!events_.empty() && events_.begin()->first <= end) {
    const auto next = events_.extract(events_.begin());
    now_ = next.key();
    next.mapped()();
  }
  now_ = end;
}

}  // namespace simulator
