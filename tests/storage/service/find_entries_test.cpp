#include "storage/service/find_entries.hpp"

#include <gtest/gtest.h>

#include "tests/support/machine.hpp"

namespace {

TEST(FindChildren, LooksBelowWhatDoesNotMatch) {
  const Machine machine{};
  for (const char* const path :
       {"/sys/a/host1/host2", "/sys/b/loop/host3", "/sys/b/other/host4", "/sys/host5", "/sys/ghost"})
    machine->entries[path] = [] { return ""; };
  machine->links["/sys/b/loop"] = host::Link::elsewhere;
  using Core::SysMod::FindChildren;
  EXPECT_EQ(FindChildren("/sys", "host?", false), std::vector<std::string>{"/sys/host5"});
  EXPECT_EQ(FindChildren("/sys", "host*", true),
            (std::vector<std::string>{"/sys/host5", "/sys/a/host1", "/sys/b/other/host4"}));
}

}  // namespace
