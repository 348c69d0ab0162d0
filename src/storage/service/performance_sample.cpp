#include "storage/service/performance_sample.hpp"

SamplePMSDataTrait::Layout SamplePMSDataTrait::ProcessBuffer(const Payload& sample, bool asTold,
                                                             std::uint16_t volumeCount) {
  struct Version {
    std::uint32_t first, volume_step, volume_size, physical_size;
  };
  constexpr Version versions[] = {{110, 320, 320, 28}, {109, 96, 84, 28}, {108, 96, 84, 24}, {107, 64, 64, 24},
                                  {104, 64, 56, 20},   {101, 64, 56, 12}, {0, 64, 32, 0}};
  constexpr std::uint32_t physical_step = sizeof(payload::PMS_PHYSICAL_DATA);
  constexpr std::uint32_t volumes = 88;

  const std::uint32_t version = sample.dwStructureVersion;
  const auto& [first, volume_step, volume_size, physical_size] =
      *std::ranges::find_if(versions, [&](const Version& row) { return row.first <= version; });
  const bool tells = asTold && version > 104;
  return {volume_step,
          physical_step,
          volume_size,
          physical_size,
          tells ? sample.dwOffsetToVolumeData.value() : volumes,
          tells ? sample.dwOffsetToPhysicalData.value() : volumes + volumeCount * volume_step};
}
