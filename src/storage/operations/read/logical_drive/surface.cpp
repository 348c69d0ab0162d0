// What the controller finds while it looks over the drives in the background, and whether it holds their keys.
#include "storage/operations/read/logical_drive/publishers.hpp"
#include "storage/schema/drive_table.hpp"

namespace Operations {

namespace {

using Surface = payload::SURFACE_STATUS;

constexpr Schema::DriveTable<&Surface::pbBigSurfaceAnalysisStatus, &Surface::dwOffsetToExtendedSurfaceAnalysisStatus,
                             le16>
    states;
constexpr Schema::DriveTable<&Surface::pdwSurfaceAnalysisPassTime, &Surface::dwOffsetToExtendedSurfaceAnalysisPassTime,
                             le32>
    pass_times;
constexpr Schema::DriveTable<&Surface::pdwSurfaceAnalysisPassCount,
                             &Surface::dwOffsetToExtendedSurfaceAnalysisPassCount, le32>
    pass_counts;
constexpr Schema::DriveTable<&Surface::pdwBlocksReassigned, &Surface::dwOffsetToExtendedBlocksReassigned, le32>
    reassigned_blocks;
constexpr Schema::DriveTable<nullptr, &Surface::dwOffsetToExtendedInitializationPercentComplete, std::uint8_t>
    initialized_percent;

constexpr std::string_view in_progress = "IN_PROGRESS";

/// The bits of a logical drive's state.
enum : unsigned {
  initialized = 0x01,
  initialization_failed = 0x02,
  has_initialization = 0x08,
  error_in_previous_pass = 0x10,
  error_in_current_pass = 0x20,
  initializing = 0x80,
  initializing_by_percent = 0x200,
};

std::string_view uncorrected_error(unsigned state) {
  const bool previous = state & error_in_previous_pass, current = state & error_in_current_pass;
  return current ? previous ? "BOTH_PASSES" : "CURRENT_PASS" : previous ? "PREVIOUS_PASS" : "NONE";
}

std::string_view parity_initialization(unsigned state) {
  if (state & initialization_failed) return "FAILED";
  if (state & initialized) return "COMPLETED";
  return state & (initializing | initializing_by_percent) ? in_progress : "NOT_STARTED";
}

/// Controllers that work on one logical drive at a time tell the percentage of that one.
std::optional<std::uint32_t> percent_of(std::uint16_t drive, const Reply<Surface>& surface) {
  const auto percent = initialized_percent.of(drive, surface);
  if (percent || surface->wCurrentVolume != drive) return percent;
  return surface->bInitializationPercentageComplete;
}

}  // namespace

void publishSurfaceInfo(Schema::LogicalDrive& drive, const Reply<Surface>& surface) {
  using namespace names;
  for (const std::string_view attribute :
       {ATTR_NAME_SURFACE_ANALYSIS_UNCORRECTED_ERROR, ATTR_NAME_PARITY_INITIALIZATION_STATUS,
        ATTR_NAME_PARITY_INITIALIZATION_PERCENTAGE, ATTR_NAME_SURFACE_ANALYSIS_PASS_TIME,
        ATTR_NAME_SURFACE_ANALYSIS_PASS_COUNT, ATTR_NAME_SURFACE_ANALYSIS_BLOCKS_REASSIGNED})
    drive.Clear(attribute);
  if (drive.hasAttributeAndIs(ATTR_NAME_STATUS, ATTR_VALUE_STATUS_FAILED) ||
      drive.hasAttributeAndIs(ATTR_NAME_RAID, ATTR_VALUE_RAID_0))
    return;

  const std::uint16_t number = drive.logicalDriveNumber();
  const auto publish = [&](std::string_view attribute, std::optional<std::uint32_t> value) {
    if (value) drive.Publish(attribute, *value);
  };
  if (const auto state = states.of(number, surface)) {
    drive.PublishChoice(ATTR_NAME_SURFACE_ANALYSIS_UNCORRECTED_ERROR, uncorrected_error(*state));
    const std::string_view initialization = *state & has_initialization ? parity_initialization(*state) : "";
    drive.PublishChoice(ATTR_NAME_PARITY_INITIALIZATION_STATUS, initialization);
    if (initialization == in_progress && !(*state & initializing))
      publish(ATTR_NAME_PARITY_INITIALIZATION_PERCENTAGE, percent_of(number, surface));
  }
  publish(ATTR_NAME_SURFACE_ANALYSIS_PASS_TIME, pass_times.of(number, surface));
  publish(ATTR_NAME_SURFACE_ANALYSIS_PASS_COUNT, pass_counts.of(number, surface));
  publish(ATTR_NAME_SURFACE_ANALYSIS_BLOCKS_REASSIGNED, reassigned_blocks.of(number, surface));
}

void publishManagedSEDVolumeInfo(Schema::LogicalDrive& drive, const Status& status) {
  const auto controller = Core::findUp<Schema::ArrayController>(drive);
  if (!controller || !controller->hasAttributeAndIsTrue(names::ATTR_NAME_CONTROLLER_MANAGED_SED_SUPPORTED)) return;
  drive.PublishFlag(names::ATTR_NAME_MANAGED_SED_VOLUME_SECURED, Core::bit<&Status::bManagedSEDVolumeFlags, 0>(status));
  controller->PublishFlag(names::ATTR_NAME_MANAGED_SED_CONTROLLER_BUSY,
                          Core::bit<&Status::bManagedSEDVolumeFlags, 1>(status));
}

}  // namespace Operations
