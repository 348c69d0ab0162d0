// Solid-state drives as a cache: what a controller tells of it, and what becomes of a logical drive that has one.
#include "storage/core/capability_mask.hpp"
#include "storage/service/cache_limits.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;
using namespace told;
using Page = payload::SENSE_FEATURE_PAGE_1_CACHE_SUB_PAGE_2_LU_CACHE;

constexpr std::uint32_t memory = 0x30000;

/// Two ways to find what a cache holds, the first of them with as many lines as `bits` can number.
Told caches(std::uint8_t bits, std::uint16_t length = 23, Page page = {.bFlags = 1 << 5}) {
  // The types stand in reverse, type 2 in slot 0 and type 1 in slot 1, so a reader that takes the
  // slot number for the algorithm gets wrong limits.
  return [=](KestroArray& c) {
    add(c, page);
    auto& ram = c.tells<payload::LU_CACHE_RAM_INFO>(cache, memory, 1);
    // The valid length decides how many slots are read: 23 bytes reach slot 1, while 22 cut it off
    // and leave slot 0.
    ram.wValidDataLength = length;
    ram.dwMemoryAvailableForLUCacheBytes = 1 << 20;
    ram.bAlgo0Type = 2;
    ram.bAlgo0MaxDataVolumeSizeBits = 7;
    ram.bAlgo1Type = 1;
    ram.wAlgo1FixedHeaderSizeBytes = 300;
    ram.bAlgo1MaxDataVolumeSizeBits = bits;
  };
}

TEST(SsdCaching, IsToldInTheIdentifyReplyOrInAPage) {
  // The same levels byte, 0x1F, enables RAID 1 and RAID 6 with number 2 but neither of them with
  // number 1.
  const auto identifies = [](std::uint8_t levels, std::uint8_t number) {
    return [=](KestroArray& c) {
      identity(c).pbFeaturesSupported[6] = levels;
      identity(c).pbFeaturesSupported[7] = number;
    };
  };
  // The sizes differ from the defaults, 64 for the largest strip and 8 for the smallest, so a
  // result shows whether the page was used. Line sizes 6 are the bits for 128 and 256 KB without
  // the one for 64 KB.
  const Page page = {.bFlags = 1 << 5 | 1 << 3,
                     .bLUCacheVersion = 2,
                     .dwMaxStripSize = 128,
                     .dwMinStripSize = 16,
                     .dwMaxStripeSize = 512,
                     .dwMinStripeSize = 32,
                     .bSupportedCacheLineSizes = 6};
  // A shorter length cuts the page off: two bytes hold the flags, but the version then reads as 0
  // and the largest strip as 64. Flag 1 << 7 makes the line sizes count; without it 64 KB is taken
  // as supported and 256 KB is not, whatever the page lists.
  const auto with_page = [=](std::size_t length, std::uint8_t flags = 0) {
    return [=](KestroArray& c) {
      Page changed = page;
      changed.bFlags |= flags;
      add(c, changed, length);
    };
  };
  const auto supported = ATTR_NAME_SSD_CACHING_SUPPORTED, version = ATTR_NAME_SSD_CACHING_VERSION,
             most_strip = ATTR_NAME_SSD_CACHING_MAX_STRIP_SIZE_KB, strip = ATTR_NAME_SSD_CACHING_MIN_STRIP_SIZE_KB,
             stripe = ATTR_NAME_SSD_CACHING_MIN_STRIPE_SIZE_KB,
             chooses_lines = ATTR_NAME_SSD_CACHING_CONFIG_CACHE_LINE_SUPPORTED,
             small_lines = ATTR_NAME_SSD_CACHING_64KB_CACHE_LINE_SUPPORTED,
             large_lines = ATTR_NAME_SSD_CACHING_256KB_CACHE_LINE_SUPPORTED,
             raid1 = ATTR_NAME_SSD_CACHING_RAID1_RAID10_ENABLED, raid6 = ATTR_NAME_SSD_CACHING_RAID6_RAID60_ENABLED;
  check({
      {{}, {{supported, "FALSE"}, {version, ""}}},
      {identifies(0x1F, 1), {{supported, "TRUE"}, {version, "1"}, {raid1, "FALSE"}, {raid6, "FALSE"}}},
      {identifies(0x1F, 2), {{raid1, "TRUE"}, {raid6, "TRUE"}, {strip, "8"}, {stripe, "64"}, {small_lines, "TRUE"}}},
      {with_page(2), {{supported, "TRUE"}, {version, "0"}, {raid1, "FALSE"}, {raid6, "TRUE"}, {most_strip, "64"}}},
      {with_page(20),
       {{version, "2"},
        {most_strip, "128"},
        {strip, "16"},
        {stripe, "32"},
        {chooses_lines, "FALSE"},
        {small_lines, "TRUE"},
        {large_lines, "FALSE"}}},
      {with_page(20, 1 << 7),
       {{strip, "16"}, {stripe, ""}, {chooses_lines, "TRUE"}, {small_lines, "FALSE"}, {large_lines, "TRUE"}}},
      {[&](KestroArray& c) {  // fills in more than it says
         with_page(16, 1 << 7)(c);
         // The page was added with 16 bytes, which end before the line sizes. That byte is now
         // written into the reply directly, behind the feature header, and is expected to count
         // just as in the full page.
         auto& reply = c.tells<payload::SENSE_FEATURE>(features, 0xFFFF0000);
         const auto bytes = reinterpret_cast<std::uint8_t*>(&reply);
         bytes[sizeof reply.StartingHeader + offsetof(Page, bSupportedCacheLineSizes)] = page.bSupportedCacheLineSizes;
       },
       {{strip, "16"}, {chooses_lines, "TRUE"}, {small_lines, "FALSE"}, {large_lines, "TRUE"}}},
      {[&](KestroArray& c) {  // passes its drives on
         with_page(20)(c);
         // Together these put the controller in a mode where caching is not told at all, which
         // differs from the FALSE of a controller that lacks it.
         identity(c).dwYetMoreControllerFlags = 1 << 20;
         identity(c).dwFixedStructureLength = 1024;
         identity(c).bCurrentControllerMode = 1;
       },
       {{supported, ""}}},
  });
  // The mask is static, so it must be switched on again below, or later tests would find caching
  // unsupported.
  Interface::StorageMod::GlobalCapabilityMaskClass::m_KestroCacheSupport = false;
  check({{with_page(20), {{supported, "FALSE"}, {version, ""}}}});
  Interface::StorageMod::GlobalCapabilityMaskClass::m_KestroCacheSupport = true;
}

TEST(SsdCaching, LimitsTheVolumesByWhatTheControllerCanNumber) {
  const auto largest = ATTR_NAME_SSD_CACHING_MAX_CACHEABLE_DATA_VOLUME_SIZE_KB,
             smallest = ATTR_NAME_SSD_CACHING_MIN_CACHEABLE_DATA_VOLUME_SIZE_KB,
             available = ATTR_NAME_SSD_CACHING_MEMORY_AVAILABLE, first = ATTR_NAME_SSD_CACHING_ALGO0_TYPE,
             second = ATTR_NAME_SSD_CACHING_ALGO1_TYPE, third = ATTR_NAME_SSD_CACHING_ALGO2_TYPE;
  // The largest volume is the number of lines times the line size: 2^20 lines of 64 KB are
  // 67108864 KB, and with 256 KB lines allowed 268435456. Cache version 1 goes by the algorithm of
  // type 2, whose 7 bits give 128 * 64 = 8192. At the upper end 56 bits give exactly 2^62 KB, 57
  // bits give 2^63 - 64 and 64 bits give 2^62 - 64. A length of 0xFFFF still yields no more than
  // four slots.
  check({
      {caches(20),
       {{largest, "67108864"},
        {smallest, "16777216"},
        {available, "1048576"},
        {first, "2"},
        {second, "1"},
        {"ATTR_NAME_SSD_CACHING_ALGO1_FIXED_HEADER_SIZE", "300"},
        {third, ""}}},
      {caches(20, 22), {{largest, ""}, {smallest, "16777216"}, {first, "2"}, {second, ""}}},
      {caches(20, 0), {{largest, ""}, {available, "1048576"}, {first, ""}}},
      {caches(20, 0xFFFF), {{ATTR_NAME_SSD_CACHING_ALGO3_TYPE, "0"}, {"ATTR_NAME_SSD_CACHING_ALGO4_TYPE", ""}}},
      {caches(20, 23, {.bFlags = 1 << 5, .bLUCacheVersion = 1}), {{largest, "8192"}}},
      {caches(20, 23, {.bFlags = 1 << 5 | 1 << 7, .bSupportedCacheLineSizes = 7}), {{largest, "268435456"}}},
      {caches(0), {{largest, ""}}},
      {caches(56), {{largest, "4611686018427387904"}}},
      {caches(57), {{largest, "9223372036854775744"}}},  // more than 64 bits can tell
      {caches(64), {{largest, "4611686018427387840"}}},  // a line less than 56 bits have
  });
}

TEST(SsdCaching, IsLimitedByAlgorithmAndLineForWhoeverMakesACache) {
  const auto tells = [](KestroArray& c) {
    // Must come first, as it fills in the reply that the next lines complete.
    caches(20)(c);
    auto& ram = c.tells<payload::LU_CACHE_RAM_INFO>(cache, memory, 1);
    ram.bAlgo0BytesPerCacheLine = 10;
    ram.bAlgo1BytesPerCacheLine = 7;
  };
  const Machine machine{"controller"};
  const auto root = read(machine, tells);
  auto& controller = dynamic_cast<Schema::ArrayController&>(*root->children().at(0));
  const auto blocks = [&](unsigned algorithm, unsigned line) {
    return Operations::MaxDataVolumePossibleBlocks(controller, algorithm, line);
  };
  // Counted in blocks of 512 bytes: a line of 256 KB is 512 blocks, times 2^20 lines. Algorithm 2
  // has 7 bits and gets 256 << 7 for lines of 128 KB. Algorithm 7 is limited like algorithm 2,
  // whereas 3 gives 0, and so does a line of 96 KB.
  EXPECT_EQ(blocks(1, 256), 512ull << 20);
  EXPECT_EQ(blocks(1, 64), 128ull << 20);
  EXPECT_EQ(blocks(2, 128), 256u << 7);
  EXPECT_EQ(blocks(7, 128), 256u << 7);
  EXPECT_EQ(blocks(3, 128), 0u) << "the controller doesn't know it";
  EXPECT_EQ(blocks(1, 96), 0u);

  const auto lines = [&](unsigned algorithm) { return Operations::MaxCacheLinesByAlgorithm(controller, algorithm); };
  // The fixed header comes off the memory before it is divided into lines, rounding down: (1048576
  // - 300) / 7 = 149753. Type 2 has no header here, so 1048576 / 10 = 104857.
  EXPECT_EQ(lines(1), ((1u << 20) - 300) / 7);
  EXPECT_EQ(lines(2), (1u << 20) / 10);
  EXPECT_EQ(lines(3), 0u);
  // Memory that just holds the header leaves room for no line at all.
  controller.Receive(ATTR_NAME_SSD_CACHING_MEMORY_AVAILABLE, 300);
  EXPECT_EQ(lines(1), 0u);
}

/// The drives of a logical drive that isn't OK aren't flashed.
TEST(SsdCaching, MakesACachedLogicalDriveOneThatTheControllerSupports) {
  const auto with_pair = [](std::uint8_t flags) {
    return [=](KestroArray& c) {
      add<Page>(c, {.bFlags = flags});
      dynamic_cast<simulator::LogicalDrive&>(*c.at(std::array<std::uint8_t, 8>{0, 0, 0, 0x40})).tells =
          [](payload::LOGICAL_DRIVE_CONFIG& configuration, payload::LOGICAL_DRIVE_STATUS&) {
            // Marks the volume as the primary one of a cache pair. Both cases set it, so the
            // difference in status comes from the controller's flags alone.
            configuration.bLUCacheBits = 2;
          };
    };
  };
  constexpr std::string_view drives = "sas-drive\nsas-drive\nlogical-drive raid=1 drives=1-2";
  const auto role = ATTR_NAME_CACHING_ASSOCIATION;
  // The same pair is OK on a controller whose page has flag 1 << 5 and unsupported on one without
  // it.
  check({{with_pair(1 << 5), {{ATTR_NAME_STATUS, "OK"}, {role, "PRIMARY_LUN"}}, "", "LD:0", drives},
         {with_pair(0), {{ATTR_NAME_STATUS, "UNSUPPORTED_ON_THIS_CONTROLLER"}}, "", "LD:0", drives}});
}

}  // namespace
