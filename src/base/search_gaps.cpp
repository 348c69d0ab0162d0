#include "base/search_gaps.hpp"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <mutex>

namespace search_gaps {

namespace {

struct List {
  std::mutex mutex;
  std::vector<SearchGap> gaps;
};
List& list() {
  static auto& only = *new List;  // never destroyed: an abandoned thread may still wake up
  return only;
}

}  // namespace

void add(const std::string& who, unsigned hides, const std::string& why) {
  const std::lock_guard lock(list().mutex);
  std::vector<SearchGap>& gaps = list().gaps;
  const auto known = std::ranges::find(gaps, who, &SearchGap::who);
  if (known == gaps.end()) {
    gaps.push_back({who, hides, why});
    return;
  }
  known->hides |= hides;
  if (known->why.empty()) known->why = why;
}

void add_unopened(const std::string& node, int error, unsigned hides) {
  if (error == ENOENT || error == ENODEV || error == ENXIO || error == ENOTDIR) return;
  const bool needs_root = error == EACCES || error == EPERM;
  add(node, hides,
      std::string("it can't be opened: ") + std::strerror(error) + (needs_root ? ". This package needs root" : ""));
}

std::vector<SearchGap> all() {
  const std::lock_guard lock(list().mutex);
  return list().gaps;
}

void forget() {
  const std::lock_guard lock(list().mutex);
  list().gaps.clear();
}

}  // namespace search_gaps
