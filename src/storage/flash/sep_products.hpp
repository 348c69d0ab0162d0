// How enclosure processors take new firmware, by the products that they are. Which ones there are isn't known yet, but
// for the row that serves all others.
#pragma once

#include <string_view>
#include <vector>

#include "storage/schema/enclosure.hpp"

namespace Operations {

struct FlashProductInfo {
  enum Mode : std::uint8_t {
    at_once = 0x07,                ///< it runs the firmware as soon as it has all of it
    deferred = 0x0E,               ///< it runs it after the next reset
    deferred_and_activated = 0xEF  ///< the same, or when it is told to
  };

  std::string_view productId;  ///< as SepUtils::getProductId tells it, with the blanks that fill it up
  Mode flashMode = deferred_and_activated;
  std::uint32_t chunkSize = 4096;
  std::uint32_t resetWaitMs = 135'000;  ///< until it is back
  float minimumFirmware = 0;            ///< that it must run before
  bool resetAfterFlashError = false;    ///< it can be told to run what it has, although it refused a part
  bool onlyFirst = false;               ///< of those behind a controller only one is flashed
  bool rawImage = false;                ///< its images are no texts of S-records
  bool needsRest = false;               ///< before a reset; and no more than eight are flashed at a time
  bool byDeviceNumber = false;          ///< flashed in the order of their numbers, not in that of their boxes
  bool takesResetOption = false;        ///< the caller is offered the choice whether to reset it
  bool anyOfItsKind = false;            ///< after a reset it may have another address
  bool movesItsAddress = false;         ///< by 8, when its firmware changes across 1.42
};

/// A test may add some.
std::vector<FlashProductInfo>& flashProducts();

/// Null for a processor that can't be flashed.
const FlashProductInfo* lookupFlashInfo(Core::Device& processor);
/// Whether it runs the firmware that it needs to take another.
bool checkSEPFWVersion(Core::Device& processor);
/// Whether it can be flashed, and told then to run what it was sent.
bool checkIsSEPModelResetable(Core::Device& processor);

/// The number that a version begins with.
float version_number(const Core::AttributeSource& device, std::string_view attribute);

}  // namespace Operations
