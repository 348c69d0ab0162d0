#include "storage/service/find_entries.hpp"

#include <fnmatch.h>

#include <algorithm>
#include <iterator>

#include "host/host.hpp"

namespace Core::SysMod {

std::vector<std::string> FindChildren(const std::string& folder, const std::string& pattern, bool recursive) {
  host::Host& machine = host::machine();
  std::vector<std::string> found, others;
  for (const std::string& name : machine.list_entries(folder))
    (fnmatch(pattern.c_str(), name.c_str(), FNM_NOESCAPE) == 0 ? found : others).push_back(folder + '/' + name);
  for (const std::string& other : others)
    if (recursive && machine.link_at(other) == host::Link::none)
      std::ranges::move(FindChildren(other, pattern, recursive), std::back_inserter(found));
  return found;
}

}  // namespace Core::SysMod
