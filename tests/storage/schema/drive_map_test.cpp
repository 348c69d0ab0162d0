#include "storage/schema/drive_map.hpp"

#include <gtest/gtest.h>

namespace {

TEST(DriveMap, StandsWhereTheNumberOfDrivesPutsIt) {
  std::vector<std::uint8_t> reply(40);
  reply[4] = 1 << 3;   // in the map for 128 drives
  reply[39] = 1 << 7;  // the last bit
  const struct {
    std::uint16_t drives;
    std::size_t extended;
    std::vector<std::size_t> expected;
  } cases[] = {
      {1, 39, {3}}, {128, 39, {3}}, {129, 39, {7}}, {256, 20, {159}}, {256, 0, {}}, {256, 40, {}}, {256, 65535, {}},
  };
  for (const auto& [drives, extended, expected] : cases) {
    const std::vector<bool> map = Schema::driveMap(reply, 4, extended, drives);
    std::vector<std::size_t> found;
    for (std::size_t drive = 0; drive < map.size(); ++drive)
      if (map[drive]) found.push_back(drive);
    EXPECT_EQ(found, expected) << drives << " drives, map at " << extended;
  }
}

}  // namespace
