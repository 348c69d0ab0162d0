#include "storage/service/performance_sample.hpp"

#include <gtest/gtest.h>

namespace {

TEST(PerformanceSample, TellsByItsVersionWhereTheRecordsAre) {
  using Numbers = std::array<std::uint32_t, 6>;
  const auto layout = [](std::uint32_t version, bool as_told) {
    payload::PMS_RECORD sample{};
    sample.dwStructureVersion = version;
    sample.dwOffsetToVolumeData = 1000;
    sample.dwOffsetToPhysicalData = 5000;
    const auto [volume_step, physical_step, volume_size, physical_size, volumes, physicals] =
        SamplePMSDataTrait::ProcessBuffer(sample, as_told, 10);
    return Numbers{volume_step, physical_step, volume_size, physical_size, volumes, physicals};
  };
  EXPECT_EQ(layout(100, true), (Numbers{64, 52, 32, 0, 88, 728}));
  EXPECT_EQ(layout(103, true), (Numbers{64, 52, 56, 12, 88, 728}));
  EXPECT_EQ(layout(104, true), (Numbers{64, 52, 56, 20, 88, 728}));
  EXPECT_EQ(layout(105, true), (Numbers{64, 52, 56, 20, 1000, 5000}));
  EXPECT_EQ(layout(106, false), (Numbers{64, 52, 56, 20, 88, 728}));
  EXPECT_EQ(layout(107, false), (Numbers{64, 52, 64, 24, 88, 728}));
  EXPECT_EQ(layout(108, false), (Numbers{96, 52, 84, 24, 88, 1048}));
  EXPECT_EQ(layout(109, true), (Numbers{96, 52, 84, 28, 1000, 5000}));
  EXPECT_EQ(layout(200, false), (Numbers{320, 52, 320, 28, 88, 3288}));
}

}  // namespace
