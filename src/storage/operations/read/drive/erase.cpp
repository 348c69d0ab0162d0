// Whether a drive is being erased, and how far it is. Its controller tells it of drives that it erases itself. Behind
// one that can't sanitize drives, the drive is asked.

#include "storage/command/ata_commands.hpp"
#include "storage/command/scsi_commands.hpp"
#include "storage/operations/read/drive/publishers.hpp"
#include "storage/schema/drive_table.hpp"

namespace Operations {

namespace {

constexpr std::string_view none, running = "ERASE_IN_PROGRESS", failed = "ERASE_FAILED", unknown = "UNKNOWN";

/// The drive's word in the controller's reply: state, method, pattern and percentage from its lowest bits on.
constexpr Schema::DriveTable<nullptr, &payload::ERASE_STATE::wOffsetToPhysicalDriveEraseState, le16> erase_words;

std::string_view pattern_of(unsigned word) {
  constexpr Core::Code patterns[] = {{0, "1"}, {1, "2"}, {2, "3"}, {3, "4"}, {6, "UNMAP"}},
                       methods[] = {{0, "CRYPTO_SCRAMBLE"}, {1, "BLOCK_ERASE"}, {2, "OVERWRITE"}};
  const unsigned pattern = word >> 5 & 7, method = word >> 3 & 3;
  const bool sanitizes = pattern == 4 || pattern == 5;
  return sanitizes ? Core::meaning_of(method, methods, "SANITIZE_UNKNOWN") : Core::meaning_of(pattern, patterns, "2");
}

/// The controller has said that it erases the drive. That stands when it doesn't say how far it is.
std::string_view ask_controller(Schema::PhysicalDrive& drive) {
  constexpr unsigned queued = 1, erasing = 2;
  constexpr Core::Code statuses[] = {
      {queued, "QUEUED_FOR_ERASE"}, {3, "ERASE_COMPLETED"}, {4, failed}, {5, "ERASE_ABORTED"}};
  constexpr Core::Code results[] = {{queued, "QUEUED_FOR_ERASE"}, {3, "COMPLETED"}, {4, "FAILED"}, {5, "ABORTED"}};
  const auto word = erase_words.of(drive.physicalDriveNumber(), ask<SenseDriveEraseProgressTrait>(drive),
                                   &payload::ERASE_STATE::wMaximumPhysicalDevicesSupported);
  drive.Publish(names::ATTR_NAME_ERASE_PERCENT_COMPLETE, word.value_or(0) >> 8 & 0x7F);
  if (!word) return running;
  const unsigned state = *word & 7;
  drive.PublishChoice(names::ATTR_NAME_ERASE_STATUS, Core::meaning_of(state, results, "ERASING"));
  if (state == queued || state == erasing) drive.PublishChoice(names::ATTR_NAME_ERASE_PATTERN, pattern_of(*word));
  return Core::meaning_of(state, statuses, running);
}

std::string_view publish_running(Schema::PhysicalDrive& drive, unsigned progress) {
  drive.PublishFlag(names::ATTR_NAME_SANITIZE_ERASE_RUNNING, true);
  drive.PublishChoice(names::ATTR_NAME_ERASE_STATUS, "ERASING");
  drive.PublishChoice(names::ATTR_NAME_ERASE_PATTERN, "SANITIZE_UNKNOWN");
  constexpr unsigned all = 65536;
  drive.Publish(names::ATTR_NAME_ERASE_PERCENT_COMPLETE, (progress * 100 + all / 2) / all);
  return running;
}

bool is_refusal(const SCSIExitSanitizeFailure& command) { return command.bSenseKey() == SenseData::illegal_request; }
bool is_refusal(const ATAClearFailedSanitize& command) { return command.isCommandAborted(); }

/// A drive whose erase failed does nothing else until it is let go. One that was to be erased for certain refuses that.
/// Either way this look tells of it: the next one finds a drive that is well, and may still hold its data.
template <class LetGo>
std::string_view let_go(Schema::PhysicalDrive& drive) {
  LetGo command;
  command.SetTimeout(DriveQuestions::patience);
  const bool is_restricted = !command(drive) && is_refusal(command);
  drive.PublishChoice(names::ATTR_NAME_ERASE_STATUS, is_restricted ? "RESTRICTED_SANITIZE_FAILED" : "SANITIZE_FAILED");
  return failed;
}

std::string_view ask_sas_drive(Schema::PhysicalDrive& drive) {
  SCSIRequestSense<32> question;
  question.SetTimeout(DriveQuestions::patience);
  // It tells first that it was reset, and its state when asked again.
  for (int attempt = 0; attempt < 2; ++attempt) {
    if (!question(drive)) return question.bSenseKey() == SenseData::illegal_request ? none : unknown;
    if (question.sense().key != SenseData::unit_attention) break;
  }
  const auto bytes = question.result().bytes();
  const bool whole = (bytes[0] & 0x7F) == 0x70 && bytes[7] >= 6;  // as far as it is looked at
  const auto [key, asc, ascq, specific] = question.sense();
  if (!whole || key == SenseData::unit_attention) return unknown;
  if (key == SenseData::not_ready && asc == 0x04 && ascq == 0x1B)
    return publish_running(drive, specific[1] << 8 | specific[2]);
  return key == 0x03 && asc == 0x31 && ascq == 0x03 ? let_go<SCSIExitSanitizeFailure>(drive) : none;
}

std::string_view ask_sata_drive(Schema::PhysicalDrive& drive) {
  constexpr std::uint8_t last_one_failed = 1;
  ATAGetSanitizeStatus question;
  std::array<std::uint8_t, 32> sense{};
  question.Request().sense = sense;
  question.SetTimeout(DriveQuestions::patience);
  const bool done = question(drive);
  if (question.isCommandAborted())
    return (question.GetLBA() & 0xFF) == last_one_failed ? let_go<ATAClearFailedSanitize>(drive) : none;
  if (!done) return SenseData::parse(sense).key == SenseData::illegal_request ? none : unknown;
  const bool runs = question.isFixedFormat() ? question.GetUpperCount() && question.GetLBA() != 0xFFFF
                                             : (question.GetCount() & 0xC000) == 0x4000;
  return runs ? publish_running(drive, question.GetLBA()) : none;
}

std::string_view ask_drive(const DriveReply& reply) {
  const std::string_view interface = reply.interface();
  if (!drivesSanitizeThemselves(reply.controller)) return none;
  if (interface == names::ATTR_VALUE_INTERFACE_SAS || interface == names::ATTR_VALUE_INTERFACE_SAS_SSD)
    return ask_sas_drive(reply.drive);
  if (interface == names::ATTR_VALUE_INTERFACE_SATA || interface == names::ATTR_VALUE_INTERFACE_SATA_SSD)
    return ask_sata_drive(reply.drive);
  return none;
}

}  // namespace

std::string_view publishErase(const DriveReply& reply) {
  const std::string_view status = ask_drive(reply);
  const bool erased_by_controller = Core::bit<&DriveStatus::wExtraDeviceFlags, 4>(reply.status);
  return erased_by_controller && status != running ? ask_controller(reply.drive) : status;
}

}  // namespace Operations
