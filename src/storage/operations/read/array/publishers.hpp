// What the read of an array publishes, topic by topic.
#pragma once

#include <optional>

#include "storage/operations/operation.hpp"
#include "storage/operations/read/array/space.hpp"
#include "storage/schema/array.hpp"

namespace Operations {

/// What speaks against touching its drives, beside what they and its logical drives say themselves.
struct ArrayTroubles {
  bool hasFailedDrive = false;
  bool hasErasingDrive = false;
  bool hasGaps = false;
  bool hasInitializingLogicalDrive = false;
  bool hasQualifyingLogicalDrive = false;  ///< whose self-encrypting drives are looked over, or didn't pass
};

// What its drives have in common (drives.cpp).
/// Returns their size; nothing when one of the data drives isn't well.
std::optional<CommonSize> publishCommonDriveSize(Schema::Array& array, ArrayTroubles& troubles);
/// Whether each spare can take a data drive's place: empty when it can, or the array's status.
std::string_view checkSpareDriveSize(Schema::Array& array, const CommonSize& needed);
/// Whether one of them was given up because it was about to fail, and a spare took its place.
bool checkForPredictiveFailedDataDrive(Schema::Array& array);
bool arrayIsOnBootconnector(Schema::Array& array);

// How its logical drives are, and how they lie on its drives (logical_drives.cpp).
void publishLogicalDriveInfo(Schema::Array& array, const std::optional<CommonSize>& size, ArrayTroubles& troubles,
                             OperationReturn& result);

// What it is used for (type.cpp). This needs its logical drives read.
void publishArrayType(Schema::Array& array);

}  // namespace Operations
