// How far the controller is that erases a logical drive.
#include "storage/operations/read/logical_drive/publishers.hpp"
#include "storage/schema/drive_table.hpp"

namespace Operations {

namespace {

/// The logical drive's word in the controller's reply: state, pattern and percentage from its lowest bits on.
constexpr Schema::DriveTable<nullptr, &payload::ERASE_STATE::wOffsetToLogicalDriveEraseState, le16> erase_words;

constexpr std::string_view patterns[] = {
    names::ATTR_VALUE_ERASE_PATTERN_1,
    names::ATTR_VALUE_ERASE_PATTERN_2,
    names::ATTR_VALUE_ERASE_PATTERN_3,
    names::ATTR_VALUE_ERASE_PATTERN_4,
    names::ATTR_VALUE_ERASE_RESTRICTED_SANITIZE,
    names::ATTR_VALUE_ERASE_UNRESTRICTED_SANITIZE,
    names::ATTR_VALUE_ERASE_UNMAP,
    names::ATTR_VALUE_ERASE_PATTERN_2,
};

}  // namespace

void publishEraseProgress(Schema::LogicalDrive& drive) {
  constexpr unsigned queued = 1, erasing = 2;
  constexpr Core::Code states[] = {{queued, "QUEUED_FOR_ERASE"}, {3, "COMPLETED"}, {4, "FAILED"}, {5, "ABORTED"}};
  const auto word = erase_words.of(drive.logicalDriveNumber(), ask<SenseDriveEraseProgressTrait>(drive));
  if (!word) return;
  const unsigned state = *word & 7;
  drive.PublishChoice(names::ATTR_NAME_ERASE_STATUS, Core::meaning_of(state, states, "ERASING"));
  if (state != queued && state != erasing) return;
  drive.Publish(names::ATTR_NAME_ERASE_PATTERN, patterns[*word >> 5 & 7]);
  drive.Publish(names::ATTR_NAME_ERASE_PERCENT_COMPLETE, *word >> 8 & 0x7F);
}

}  // namespace Operations
