/*
 * Checks the arithmetic that turns the drives of an array, and the logical drives laid out on
 * them, into the space that is used, lost in holes and still free. Two functions are under test:
 * common_size reduces a list of drives to one CommonSize, and space_of takes such a size together
 * with the places of the logical drives. No device or simulator is needed, as both work on plain
 * values. Offsets and lengths count blocks, while block size and alignment count bytes.
 */
#include <gtest/gtest.h>

#include "storage/operations/read/array/space.hpp"

namespace {

using namespace Operations;

// The largest 64-bit number. Added to an offset it overflows, which the cases with an endless or
// wrapping drive rely on.
constexpr std::uint64_t most = ~std::uint64_t{0};

// Of the two drives with 900 blocks the first gives the reserved 8. The fourth number of a drive
// is an exponent: 512 with 3 makes an alignment of 512 << 3 = 4096. Exponents 7 and 255 are
// ignored, and the alignment falls back to the block size. A block size of 0 gives way to a known
// one.
TEST(ArraySpace, IsWhatItsSmallestDriveGives) {
  const struct {
    std::vector<DriveSize> drives;
    CommonSize expected;
  } cases[] = {
      {{{1000, 7, 512}, {900, 8, 512}, {900, 9, 512}}, {900, 8, 512, 512}},
      {{{1000, 0, 512, 3}}, {1000, 0, 512, 4096}},
      {{{1000, 0, 512, 3}, {1000, 0, 4096}}, {1000, 0, 4096, 4096}},
      {{{1000, 0, 4160, 4}}, {1000, 0, 4160, 4160}},  // physical blocks that no drive has
      {{{1000, 0, 512, 7}}, {1000, 0, 512, 512}},
      {{{1000, 0, 512, 255}}, {1000, 0, 512, 512}},
      {{{1000, 0, 512}, {1000, 0, 0}}, {1000, 0, 512, 512}},
      {{{1000, 0, 0}}, {1000, 0, 0, 1}},
  };
  for (const auto& [drives, expected] : cases) {
    const CommonSize size = common_size(drives);
    SCOPED_TRACE(&expected - &cases[0].expected);
    EXPECT_EQ(size.blocks, expected.blocks);
    EXPECT_EQ(size.reserved, expected.reserved);
    EXPECT_EQ(size.blockSize, expected.blockSize);
    EXPECT_EQ(size.alignment, expected.alignment);
  }
}

// An alignment of 4096 bytes is 8 blocks of 512, so an end at 1001 is rounded up to 1008.
constexpr CommonSize small_blocks{1'000'000, 0, 512, 4096};

/// A hole keeps the drives of the array from being flashed.
TEST(ArraySpace, HasGapsWhereLogicalDrivesDoNotFollowOneAnother) {
  // A drive's third number is its own alignment as an exponent: 11 means 2048 blocks, so a start
  // at 2048 after an end at 1001 skips 1047 blocks without making a hole. With 3 the start could
  // have been 1008, so 1012 does leave one.
  const struct {
    const char* description;
    std::vector<LogicalDrivePlace> drives;
    // Also true for drives that overlap, although their largest gap is then 0.
    bool has_gaps;
    std::uint64_t largest_gap, used, next_offset;
    // Cases that leave this out get blocks of 512 bytes.
    CommonSize size = small_blocks;
  } cases[] = {
      {"one at the beginning", {{0, {0, 1001}}}, false, 0, 1008, 1008},
      {"a hole", {{0, {0, 1000}}, {1, {1024, 1000}, 3}}, true, 24, 2024, 2024},
      {"none", {{0, {0, 1000}}, {1, {1000, 1000}, 3}}, false, 0, 2000, 2000},
      {"in any order", {{0, {2000, 1000}}, {1, {0, 1000}}, {2, {1000, 1000}}}, false, 0, 3000, 3000},
      {"as much as the alignment takes", {{0, {0, 1001}}, {1, {1008, 1000}, 3}}, false, 7, 2008, 2008},
      {"as much as its own alignment takes", {{0, {0, 1001}}, {1, {2048, 1000}, 11}}, false, 1047, 3048, 3048},
      {"an alignment that it doesn't keep", {{0, {0, 1001}}, {1, {1012, 1000}, 3}}, true, 11, 2016, 2016},
      {"a hole at the beginning", {{0, {2048, 1000}}}, true, 2048, 3048, 3048},
      {"an alignment beyond all drives", {{0, {0, 1000}}, {1, {1024, 1000}, 255}}, true, 24, 2024, 2024},
      {"one inside another", {{0, {0, 1000}}, {1, {504, 1000}}}, true, 0, 1504, 1504},
      {"one that goes round", {{0, {0, 1000}}, {1, {1000, most - 500}}, {2, {2000, 8}}}, true, 0, 2008, 2008},
      {"one without an end", {{0, {0, 1000}}, {1, {1000, most}}}, false, 0, most, most},
      {"blocks of unknown size", {{0, {0, 1001}}, {1, {1002, 8}, 3}}, true, 1, 1010, 1010, {1'000'000, 0, 0, 1}},
      {"an alignment below a block",
       {{0, {0, 1001}}, {1, {1001, 8}}},
       false,
       0,
       1009,
       1009,
       {1'000'000, 0, 4160, 1024}},
  };
  for (const auto& [description, drives, has_gaps, largest_gap, used, next_offset, size] : cases) {
    SCOPED_TRACE(description);
    const ArraySpace space = space_of(drives, size);
    EXPECT_EQ(space.hasGaps, has_gaps);
    EXPECT_EQ(space.largestGap, largest_gap);
    EXPECT_EQ(space.used, used);
    EXPECT_EQ(space.nextOffset, next_offset);
  }
}

// The largest block is the lowest set bit of an offset, and the smallest of these counts: 2048,
// 1024 and 4096 give 1024. Offsets 0 and 1 << 21 set no limit and yield 0.
TEST(ArraySpace, TellsHowLogicalDrivesAreAligned) {
  const struct {
    std::vector<LogicalDrivePlace> drives;
    bool has_unaligned;
    std::uint64_t largest_block;
    std::uint16_t last;
  } cases[] = {
      {{{4, {0, 1000}}}, false, 0, 4},
      {{{0, {2048, 1000}}}, false, 2048, 0},
      {{{0, {1 << 21, 8}}}, false, 0, 0},
      {{{0, {3 << 21, 8}}, {1, {2048, 8}}, {2, {1024, 8}}, {3, {4096, 8}}}, false, 1024, 0},
      {{{0, {0, 1001}}, {1, {1001, 8}}}, true, 1, 1},
      {{{1, {0, 1000}}, {2, {0, 8}}}, false, 0, 2},
  };
  for (const auto& [drives, has_unaligned, largest_block, last] : cases) {
    SCOPED_TRACE(drives.back().extent.offset);
    const ArraySpace space = space_of(drives, small_blocks);
    EXPECT_EQ(space.hasUnaligned, has_unaligned);
    EXPECT_EQ(space.largestAlignedBlock, largest_block);
    EXPECT_EQ(space.lastDrive, last);
  }
}

// From 101'000 blocks 1000 are reserved, so 67'864 used ones are 67.864 percent. Eight blocks more
// leave 32'128, which counts as full although free still tells them.
TEST(ArraySpace, IsFreeUntilNoLogicalDriveFitsIn) {
  const struct {
    std::uint64_t blocks;
    std::uint32_t reserved;
    std::vector<LogicalDrivePlace> drives;
    std::uint64_t free;
    double percent_used;
  } cases[] = {
      {101'000, 1000, {}, 100'000, 0},
      {101'000, 1000, {{0, {0, 25'000}}}, 75'000, 25},
      {101'000, 1000, {{0, {0, 67'864}}}, 32'136, 67.864},
      {101'000, 1000, {{0, {0, 67'872}}}, 32'128, 100},
      {101'000, 1000, {{0, {0, 100'000}}}, 0, 100},
      {101'000, 1000, {{0, {0, 200'000}}}, 0, 100},
      {1000, 1001, {{0, {0, 8}}}, 0, 100},
      {1000, 1001, {}, 0, 0},
  };
  for (const auto& [blocks, reserved, drives, free, percent_used] : cases) {
    SCOPED_TRACE(drives.empty() ? 0 : drives.front().extent.length);
    // An alignment of 8 blocks divides the lengths above, so rounding doesn't blur the numbers.
    const ArraySpace space = space_of(drives, {blocks, reserved, 512, 4096});
    EXPECT_EQ(space.free, free);
    EXPECT_DOUBLE_EQ(space.percentUsed, percent_used);
  }
}

}  // namespace
