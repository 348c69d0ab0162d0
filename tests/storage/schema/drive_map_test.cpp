/*
 * Checks that the map of drives is read from its fixed field for up to 128 drives, and for more
 * from the offset that the reply names, without leaving the reply.
 */
#include "storage/schema/drive_map.hpp"

#include <gtest/gtest.h>

namespace {

struct Record {
  le16 offset;
  std::uint8_t others[2];
  std::uint8_t map[16];
};

TEST(DriveMap, LiesBehindTheReplyForManyDrives) {
  // The fixed map has bit 3 set and the last byte of the reply bit 7. For 256 drives at offset 20,
  // byte 39 is the 19th after the start, so its bit is drive 19 * 8 + 7 = 159. An offset of 0 or
  // one at or past the 40 bytes gives an empty map.
  const struct {
    std::uint16_t drives, offset;
    std::vector<std::size_t> expected;
  } cases[] = {
      {1, 39, {3}}, {128, 39, {3}}, {129, 39, {7}}, {256, 20, {159}}, {256, 0, {}}, {256, 40, {}}, {256, 65535, {}},
  };
  for (const auto& [drives, offset, expected] : cases) {
    std::vector<std::uint8_t> bytes = bytes_of(Record{.offset = offset, .others = {}, .map = {1 << 3}});
    bytes.resize(40);
    bytes[39] = 1 << 7;  // the last bit
    const auto map = Schema::driveMap<&Record::map, &Record::offset>(Reply<Record>(bytes), drives);
    std::vector<std::size_t> found;
    // The numbers run far past the bits in the reply, and asking for those must give false.
    for (std::size_t drive = 0; drive < 1000; ++drive)
      if (map.contains(drive)) found.push_back(drive);
    EXPECT_EQ(found, expected) << drives << " drives, map at " << offset;
  }
}

}  // namespace
