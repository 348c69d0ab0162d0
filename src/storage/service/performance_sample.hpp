// A controller's sample of how busy it is. Records of its logical drives follow the sample, and behind them those of
// its physical drives; how long they are depends on the sample's version.
#pragma once

#include "base/payloads.hpp"

struct SamplePMSDataTrait {
  using Payload = payload::PMS_RECORD;

  /// In bytes, and from the beginning of the sample.
  struct Layout {
    std::uint32_t volumeStep;  ///< from one record to the next
    std::uint32_t physicalStep;
    std::uint32_t volumeSize;  ///< as much of a record as has a meaning
    std::uint32_t physicalSize;
    std::uint32_t volumes;  ///< where the first record is
    std::uint32_t physicals;
  };

  /// The sample can tell itself where the records are, from version 105 on. Whoever reads them there keeps within what
  /// came. Otherwise the place follows from the number of logical drives.
  static Layout ProcessBuffer(const Payload& sample, bool asTold, std::uint16_t volumeCount);
};
