/*
 * Sums up measured times for the whole process in two maps behind one mutex. A TimeProfiler adds
 * its parts at each tick, but its total only when it is destroyed. report starts from the totals,
 * so the parts of a name don't show before its first total is in.
 */
#include "engine/service/time_profiler.hpp"

#include <algorithm>
#include <iomanip>
#include <map>
#include <ostream>
#include <sstream>
#include <vector>

#include "engine/runtime/synchronization.hpp"

namespace {

using TimeProfile::Seconds;

class TimeProfileList {
 public:
  explicit TimeProfileList(std::string name) : name_(std::move(name)) {}

  const std::string& name() const { return name_; }
  Seconds total() const { return total_; }

  void add(Seconds time) {
    // The first time has to replace the initial 0, which would otherwise remain the minimum.
    shortest_ = calls_ == 0 ? time : std::min(shortest_, time);
    longest_ = std::max(longest_, time);
    total_ += time;
    ++calls_;
  }

  friend std::ostream& operator<<(std::ostream& out, const TimeProfileList& list) {
    out << list.name_ << ":";
    // After a single call the average, minimum and maximum would just repeat the total.
    if (list.calls_ > 1) out << " calls:" << list.calls_;
    out << " total:" << list.total_.count();
    if (list.calls_ > 1)
      out << " avg:" << list.total_.count() / list.calls_ << " min:" << list.shortest_.count()
          << " max:" << list.longest_.count();
    return out;
  }

 private:
  std::string name_;
  unsigned calls_ = 0;
  Seconds total_{}, shortest_{}, longest_{};
};

CommonMutex mutex;
std::map<std::string, TimeProfileList> profiles;
/// By the names of the profiles, in the order in which they first came.
std::map<std::string, std::vector<TimeProfileList>> sub_profiles;

}  // namespace

void TimeProfile::addEntry(const std::string& name, Seconds time) {
  const CommonLock lock(mutex);
  // Makes a list only for a new name; either way the time is added to the one that stands there.
  profiles.try_emplace(name, name).first->second.add(time);
}

void TimeProfile::addSubEntry(const std::string& name, const std::string& part, Seconds time) {
  const CommonLock lock(mutex);
  std::vector<TimeProfileList>& parts = sub_profiles[name];
  // A linear search, since a map would lose the order in which the parts came.
  const auto known = std::ranges::find(parts, part, &TimeProfileList::name);
  (known == parts.end() ? parts.emplace_back(part) : *known).add(time);
}

void TimeProfile::reset() {
  const CommonLock lock(mutex);
  profiles.clear();
  sub_profiles.clear();
}

std::string TimeProfile::report(bool as_steps) {
  const CommonLock lock(mutex);
  std::vector<TimeProfileList> lists;
  for (const auto& [name, list] : profiles) lists.push_back(list);
  // The copies can be sorted while the map keeps its order. Names with equal totals stay
  // alphabetical, because the sort is stable.
  std::ranges::stable_sort(lists, std::greater(), &TimeProfileList::total);

  std::ostringstream text;
  text << std::fixed << std::setprecision(9);
  const auto left_out = [&](const TimeProfileList& list) { return as_steps && list.total() == Seconds(); };
  for (const TimeProfileList& list : lists) {
    if (left_out(list)) continue;
    text << list << "\n";
    std::string before = list.name();
    for (const TimeProfileList& part : sub_profiles[list.name()]) {
      if (!left_out(part)) text << "\t" << (as_steps ? before + " " : "") << "-> " << part << "\n";
      // Moves on even past a part that was left out. With open, wait and send, where wait took no
      // time, the steps of flash read "flash -> open" and "wait -> send".
      before = part.name();
    }
  }
  return text.str();
}
