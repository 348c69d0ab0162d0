// How the logical drives of an array are, and the room that they take up on its drives.
#include <cstdio>

#include "storage/operations/read/array/publishers.hpp"
#include "storage/schema/logical_drive_status.hpp"

namespace Operations {

using Core::bit;

namespace {

using namespace names;
using Configuration = payload::LOGICAL_DRIVE_CONFIG;
using Status = payload::LOGICAL_DRIVE_STATUS;

/// What doesn't stay unless this read confirms it.
constexpr std::string_view momentary[] = {
    ATTR_NAME_HAS_FAULT_TOLERANT_DRIVE, ATTR_NAME_IS_ARRAY_TRANSFORMING, ATTR_NAME_LAST_DELETEABLE_LOGICAL_DRIVE,
    ATTR_NAME_ARRAY_HAS_GAPS,           ATTR_NAME_SPARE_REBUILD_MODE,    ATTR_NAME_ARRAY_HAS_UNALIGNED_LOGICAL_DRIVES,
    ATTR_NAME_MULTI_DOMAIN_STATUS};

/// While its controller works on the data.
constexpr std::string_view transforming[] = {ATTR_VALUE_STATUS_INTERIM_RECOVERY,
                                             ATTR_VALUE_STATUS_READY_FOR_RECOVERY,
                                             ATTR_VALUE_STATUS_RECOVERING,
                                             ATTR_VALUE_STATUS_EXPANDING,
                                             ATTR_VALUE_STATUS_QUEUED_FOR_EXPANSION,
                                             ATTR_VALUE_STATUS_ENCRYPTION_MIGRATION,
                                             ATTR_VALUE_STATUS_ENCRYPTED_VOLUME_REKEYING,
                                             ATTR_VALUE_STATUS_VOLUME_ENCODE_REQUESTED,
                                             ATTR_VALUE_STATUS_ENCRYPTED_VOLUME_REKEY_REQUESTED};

/// What at least one of them has.
struct Traits {
  bool isFaultTolerant = false, isTransforming = false, hasLostPath = false, hasRoamingSpares = false,
       isAccelerated = false;
};

void look_at(const Reply<Status>& reply, Traits& traits, ArrayTroubles& troubles) {
  const std::string_view status = Schema::volumeStatus(reply);
  const auto is = [&](std::string_view value) { return status == value; };
  traits.isTransforming |= std::ranges::any_of(transforming, is);
  traits.hasLostPath |= bit<&Status::bRedundantCablingFlags, 1>(*reply);
  troubles.hasErasingDrive |= is(ATTR_VALUE_STATUS_ERASE_IN_PROGRESS);
  troubles.hasInitializingLogicalDrive |= is(ATTR_VALUE_STATUS_RPI_IN_PROGRESS) || is(ATTR_VALUE_STATUS_RPI_QUEUED);
  troubles.hasQualifyingLogicalDrive |=
      is(ATTR_VALUE_STATUS_SED_QUAL_IN_PROGRESS) || is(ATTR_VALUE_STATUS_SED_QUAL_FAILED);
}

/// One that was cut short sounds as if all were well. Controllers with few drives never say how long it is.
bool is_whole(const Status& reply, const Schema::Array& array) {
  return reply.dwTotalStructureLength != 0 || array.maxPhysicalUnits() <= 128;
}

void look_at(const Configuration& configuration, Traits& traits) {
  traits.isFaultTolerant |= configuration.wFaultToleranceMode != 0;
  traits.hasRoamingSpares |= bit<&Configuration::bMoreUnitFlags, 0>(configuration);
  traits.isAccelerated |= bit<&Configuration::bMoreUnitFlags, 3>(configuration);
}

void publish(Schema::Array& array, const Traits& traits) {
  if (traits.isFaultTolerant) array.PublishFlag(ATTR_NAME_HAS_FAULT_TOLERANT_DRIVE, true);
  if (traits.isTransforming) array.PublishFlag(ATTR_NAME_IS_ARRAY_TRANSFORMING, true);
  if (Schema::controllerHas(array, ATTR_NAME_MULTI_PATH_SUPPORTED))
    array.PublishChoice(ATTR_NAME_MULTI_DOMAIN_STATUS, traits.hasLostPath ? "PATH_FAILURE" : "OK");
  array.PublishChoice(ATTR_NAME_SPARE_REBUILD_MODE, traits.hasRoamingSpares ? "ROAMING" : "DEDICATED");
}

void publish_layout(Schema::Array& array, const ArraySpace& space, const CommonSize& size) {
  if (space.hasGaps) array.PublishFlag(ATTR_NAME_ARRAY_HAS_GAPS, true);
  array.PublishFlag(ATTR_NAME_ARRAY_HAS_UNALIGNED_LOGICAL_DRIVES, space.hasUnaligned);
  array.Publish(ATTR_NAME_LAST_DELETEABLE_LOGICAL_DRIVE, space.lastDrive);
  array.Publish(ATTR_NAME_MAX_ALIGNED_PHYSICAL_DRIVE_BLOCK_SIZE, space.largestAlignedBlock * size.blockSize);
  array.Publish(ATTR_NAME_ALIGNMENT_LARGEST_GAP_BLOCKS, space.largestGap);
}

std::string percentage(double percent) {
  char text[sizeof "100.00"];
  std::snprintf(text, sizeof text, "%.2f", percent);
  return text;
}

void publish_room(Schema::Array& array, const ArraySpace& space, const CommonSize& size) {
  const std::uint64_t drives = array.drives().data.size();
  const auto kilobytes = [&](std::uint64_t blocks) { return blocks * drives * size.blockSize / 1024; };
  array.Publish(ATTR_NAME_FREE_BLOCKS, space.free * drives);
  array.Publish(ATTR_NAME_FREE_KB, kilobytes(space.free));
  array.Publish(ATTR_NAME_USED_KB, kilobytes(size.usable()) - kilobytes(space.free));
  array.Publish(ATTR_NAME_TOTAL_KB, kilobytes(size.usable()));
  array.Publish(ATTR_NAME_PERCENT_USED, percentage(space.percentUsed));
  array.Publish(ATTR_NAME_PERCENT_FREE, percentage(100 - space.percentUsed));
}

}  // namespace

void publishLogicalDriveInfo(Schema::Array& array, const std::optional<CommonSize>& size, ArrayTroubles& troubles,
                             OperationReturn& result) {
  for (const std::string_view attribute : momentary) array.Clear(attribute);
  Traits traits;
  std::vector<LogicalDrivePlace> places;
  for (const std::uint16_t number : array.drives().logical.numbers()) {
    const auto status = ask<SenseLogicalDriveStatusTrait>(array, number, result);
    const auto configuration = ask<SenseLogicalDriveConfigurationTrait>(array, number, result);
    const bool is_gone = configuration->wAssignedDrives == 0;
    if (is_gone || !is_whole(*status, array)) result.Fail(ATTR_VALUE_STATUS_FAILURE);
    if (!result) return;
    look_at(status, traits, troubles);
    look_at(*configuration, traits);
    const auto failed = Schema::driveMap<&Status::pbBigDriveFailureMap, &Status::wOffsetToExtendedDriveFailureMap>(
        status, array.maxPhysicalUnits());
    troubles.hasFailedDrive |= !failed.empty();
    places.push_back(
        {number, extent_on_each_drive(array, *configuration), configuration->bKVTScratchPadVolumeAlignExponent});
  }

  const bool accelerated = traits.isAccelerated && Schema::controllerHas(array, ATTR_NAME_IO_BYPASS_SUPPORTED);
  array.PublishChoice(ATTR_NAME_ACCELERATION_MODE, accelerated ? "ACCELERATED_IO_PATH" : "INDEPENDENT");
  const ArraySpace space = space_of(places, size.value_or(CommonSize()));
  troubles.hasGaps = space.hasGaps;
  array.Publish(ATTR_NAME_NEXT_DATA_OFFSET, space.nextOffset);
  if (!places.empty()) {
    publish(array, traits);
    publish_layout(array, space, size.value_or(CommonSize()));
  }
  if (size) return publish_room(array, space, *size);
  for (const std::string_view attribute : {ATTR_NAME_FREE_BLOCKS, ATTR_NAME_PERCENT_USED, ATTR_NAME_PERCENT_FREE})
    array.Publish(attribute, 0);
}

}  // namespace Operations
