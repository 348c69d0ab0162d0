#include "engine/runtime/version.hpp"

#include <gtest/gtest.h>

namespace {

using Simple = SimpleVersion;
using Drive = QNDriveVersion;

TEST(Version, IsOrderedByItsNumbers) {
  EXPECT_EQ(Simple("1.2"), Simple("01.002.0"));
  EXPECT_GT(Simple("1.10"), Simple("1.9"));
  EXPECT_GT(Simple("2.0"), Simple("1.99.99"));
  EXPECT_LT(Simple("1"), Simple("1.0.1"));
  EXPECT_EQ(Simple("N/A"), Simple("0.0"));
  EXPECT_EQ(Simple("2.5b-3"), Simple("2.5.3"));
  EXPECT_EQ(Simple("1.99999999999.3"), Simple("1"));
}

TEST(Version, OfAControllerMayTellMoreThanThePackage) {
  const struct {
    const char *active, *target;
    std::strong_ordering order;
  } cases[] = {
      {"3.01.23.072", "3.01.26.072", std::strong_ordering::less},
      {"6.22-0", "5.22-0", std::strong_ordering::greater},
      {"11.98", "1.98", std::strong_ordering::greater},
      {"5.20-1", "20-1", std::strong_ordering::equal},
      {"9.00", "10.0", std::strong_ordering::less},
      {"5.2", "05.2.0", std::strong_ordering::equal},
      {"1.9b", "1.10", std::strong_ordering::greater},  // with letters, as written
      {"", "5.20-", std::strong_ordering::less},
  };
  for (const auto& [active, target, order] : cases) {
    EXPECT_EQ(compare_versions(active, target), order) << active;
    EXPECT_EQ(compare_versions(target, active), 0 <=> order) << active;
  }
}

TEST(Version, OfADriveHasLettersBeforeNumbers) {
  EXPECT_EQ(Drive("QND3"), Drive("D3"));
  EXPECT_EQ(Drive("QND3"), Simple("13.3"));
  EXPECT_EQ(Drive("QND3").toStr(), "QND3");
  EXPECT_GT(Drive("QNG1"), Drive("QND9"));
  EXPECT_EQ(Drive("qnD3"), Simple("26.23.13.3"));
  EXPECT_EQ(Drive("QN"), Simple("26.23"));
  EXPECT_EQ(Drive("1A2"), Simple("10.12"));
  EXPECT_EQ(Drive("A1.3000000000"), Simple("10.1"));
}

}  // namespace
