#include "simulator/logical_drive.hpp"

#include <algorithm>
#include <sstream>
#include <stdexcept>

#include "base/text.hpp"
#include "simulator/devices.hpp"

namespace simulator {

namespace {

using Configuration = payload::LOGICAL_DRIVE_CONFIG;
using Status = payload::LOGICAL_DRIVE_STATUS;

constexpr std::uint32_t length = 2 << 20;  // in blocks of each drive
constexpr std::size_t set_size = 32;       // bytes of a set of 256 drives

enum State : std::uint8_t { ok = 0, failed = 1, degraded = 3, rebuilding = 5, erasing = 15 };

bool has_failed(const LogicalDrive::Member& member) {
  payload::PHYSICAL_DRIVE_STATUS status{};
  member.drive->describe(status);
  if (member.drive->tells) member.drive->tells(status);
  return status.bDeviceFlags == 0;
}

/// The drives that "1-4 7" names.
std::vector<LogicalDrive::Member> chosen(const std::string& numbers, const std::vector<LogicalDrive::Member>& drives) {
  std::vector<LogicalDrive::Member> members;
  std::istringstream words(numbers);
  for (std::string word; words >> word;) {
    const std::size_t dash = word.find('-');
    const auto first = number_in<std::size_t>(word.substr(0, dash)),
               last = dash == word.npos ? first : number_in<std::size_t>(word.substr(dash + 1));
    if (!first || !last || *first == 0 || *last < *first || *last > drives.size())
      throw std::invalid_argument("'" + word + "' names no drives above it: the controller has " +
                                  std::to_string(drives.size()) + " so far, counted from 1");
    members.insert(members.end(), drives.begin() + static_cast<std::ptrdiff_t>(*first - 1),
                   drives.begin() + static_cast<std::ptrdiff_t>(*last));
  }
  return members;
}

/// Puts a set of drives behind the payload's own fields, and says where.
template <class Payload>
void put_set(Payload& reply, le16 Payload::*offset, std::size_t place,
             const std::vector<LogicalDrive::Member>& drives) {
  reply.*offset = static_cast<std::uint16_t>(place);
  for (const auto& [drive, number] : drives)
    reinterpret_cast<std::uint8_t*>(&reply)[place + number / 8] |= static_cast<std::uint8_t>(1 << number % 8);
}

}  // namespace

LogicalDrive::LogicalDrive(Declaration& declaration)
    : Device(declaration),
      level_(declaration.choose<Level>("raid", {{"0", {0, 2}},
                                                {"1", {2, 2, 1, 0, 2}},
                                                {"5", {3, 2, 1, 1}},
                                                {"6", {5, 2, 1, 2}},
                                                {"10", {2, 2, 1, 0, 2}},
                                                {"50", {3, 7, 2, 1}},
                                                {"60", {5, 7, 2, 2}},
                                                {"1adm", {6, 2, 1, 0, 3}},
                                                {"10adm", {6, 2, 1, 0, 3}}})),
      declared_state_(declaration.choose<std::uint8_t>("state", {{"ok", ok},
                                                                 {"failed", failed},
                                                                 {"not-configured", 2},
                                                                 {"degraded", degraded},
                                                                 {"ready-for-rebuild", 4},
                                                                 {"rebuilding", rebuilding},
                                                                 {"wrong-drive-replaced", 6},
                                                                 {"drive-not-connected", 7},
                                                                 {"overheating", 8},
                                                                 {"overheated", 9},
                                                                 {"expanding", 10},
                                                                 {"not-available", 11},
                                                                 {"expansion-queued", 12},
                                                                 {"id-conflict", 13},
                                                                 {"ejected", 14},
                                                                 {"erasing", erasing},
                                                                 {"initializing", 18},
                                                                 {"initialization-queued", 19},
                                                                 {"encrypted-without-key", 20},
                                                                 {"plaintext-rejected", 21},
                                                                 {"encryption-migration", 22},
                                                                 {"rekeying", 23},
                                                                 {"encryption-off", 24},
                                                                 {"encoding-requested", 25},
                                                                 {"rekeying-requested", 26},
                                                                 {"unsupported", 27},
                                                                 {"drives-locked", 28},
                                                                 {"drives-qualifying", 29},
                                                                 {"drives-not-qualified", 30},
                                                                 {"managed-drives-locked", 31},
                                                                 {"unknown", 99}})),
      percent_(declaration.number("percent", 0)),
      name_(declaration.get("name", "")) {}

void LogicalDrive::set_up(std::uint16_t number, const std::vector<Member>& drives,
                          const std::vector<LogicalDrive*>& earlier) {
  number_ = number;
  data_ = chosen(declaration_.get("drives", "1"), drives);
  spares_ = chosen(declaration_.get("spares", ""), drives);
  for (const LogicalDrive* const other : earlier)
    if (std::ranges::any_of(data_, [&](const Member& mine) {
          return std::ranges::count(other->data_, mine.number, &Member::number) != 0;
        }))
      start_ = std::max(start_, other->start_ + length);
  start_ += declaration_.number("gap", 0);
}

Answer LogicalDrive::execute(const Command& command) {
  switch (command.block[0]) {
    case 0x00: return {};  // TEST UNIT READY
    case 0x12: return inquiry(command, 0x00, "SIMULATE", "LOGICAL VOLUME", "1.00", with_serial(declaration_.serial()));
    case 0x88:
    case 0x8A: return transfer_blocks(command, block_size(), blocks);
    default: return Answer::refusal(invalid_opcode);
  }
}

Answer LogicalDrive::configure(const Configuration& wanted) {
  Configuration without_drives = configuration();
  without_drives.wAssignedDrives = 0;
  if (is_deleted() || bytes_of(wanted) != bytes_of(without_drives)) return Answer::refusal(invalid_data);
  data_.clear();
  spares_.clear();
  return {};
}

/// That of its drives.
std::uint16_t LogicalDrive::block_size() const {
  payload::PHYSICAL_DRIVE_STATUS status{};
  data_.front().drive->describe(status);
  return status.wLogicalBlockSize;
}

std::uint16_t LogicalDrive::redundant_drives() const {
  const auto drives = static_cast<std::uint16_t>(data_.size());
  return static_cast<std::uint16_t>(drives - drives / level_.copies + level_.groups * level_.parity);
}

std::uint8_t LogicalDrive::state() const {
  const auto lost = std::ranges::count_if(data_, has_failed);
  if (declared_state_ != ok || lost == 0) return declared_state_;
  if (lost > redundant_drives()) return failed;
  return std::ranges::all_of(spares_, has_failed) ? degraded : rebuilding;
}

Configuration LogicalDrive::configuration() const {
  if (is_deleted()) return {};
  constexpr std::size_t data = offsetof(Configuration, reserved5), spares = data + set_size;
  Configuration reply{.bDataDistributionMode = level_.distribution,
                      .wAssignedDrives = static_cast<std::uint16_t>(data_.size()),
                      .wFaultToleranceMode = level_.tolerance,
                      .wDrivesConsumedForFaultTolerance = redundant_drives(),
                      .qwBigBlocksInLogicalDrive = std::uint64_t{length} * (data_.size() - redundant_drives()),
                      .wBlockSize = block_size(),
                      .bNumberOfParityGroups = level_.groups,
                      .logicalDriveParamTable = {.wMaxCylinders = 0xFFFF, .bMaxHeads = 255, .bSectorsPerTrack = 32},
                      .wDistributionBlocks = 512,
                      .dwDataOffset = start_,
                      .dwBlocksPerDrive = length,
                      .dwTotalStructureLength = sizeof reply,
                      .wMaximumPhysicalDevicesSupported = 256,
                      .dwFixedStructureLength = data};
  reply.dwBlocksOnVolume = static_cast<std::uint32_t>(reply.qwBigBlocksInLogicalDrive);
  put_set(reply, &Configuration::wOffsetToExtendedDriveAssignmentMap, data, data_);
  put_set(reply, &Configuration::wOffsetToExtendedSpareAssignmentMap, spares, spares_);
  Status unread{};
  if (tells) tells(reply, unread);
  return reply;
}

Status LogicalDrive::status() const {
  if (is_deleted()) return {};
  constexpr std::uint8_t elsewhere = 0xFF;  // the number of a drive, in a longer field
  constexpr std::size_t lost = offsetof(Status, reserved1), replaced = lost + set_size, active = replaced + set_size,
                        in_place_of = active + set_size;
  Status reply{.bUnitStatus = state(),
               .bBigDriveRebuilding = elsewhere,
               .wExtendedDriveRebuilding = 0xFFFF,
               .wMaximumPhysicalDevicesSupported = 256,
               .dwTotalStructureLength = sizeof reply,
               .dwFixedStructureLength = lost};
  std::vector<Member> missing, taking_over;
  std::ranges::copy_if(data_, std::back_inserter(missing), has_failed);
  reply.wOffsetToExtendedSpareToReplaceMap = static_cast<std::uint16_t>(in_place_of);
  for (const Member& spare : spares_) {
    if (has_failed(spare) || taking_over.size() == missing.size()) continue;
    const std::size_t entry = in_place_of + 2u * spare.number;
    std::ranges::copy(bytes_of(le16{missing[taking_over.size()].number}),
                      &reinterpret_cast<std::uint8_t*>(&reply)[entry]);
    taking_over.push_back(spare);
  }
  put_set(reply, &Status::wOffsetToExtendedDriveFailureMap, lost, missing);
  put_set(reply, &Status::wOffsetToExtendedActiveSpareMap, active, taking_over);
  if (reply.bUnitStatus == rebuilding) {
    const std::vector<Member> rebuilt{taking_over.empty() ? data_.back() : taking_over.front()};
    put_set(reply, &Status::wOffsetToExtendedReplacementDriveMap, replaced, rebuilt);
    reply.wExtendedDriveRebuilding = rebuilt.front().number;
  }
  reply.dwBlocksLeftToRecover = length / 100 * (100 - percent_);
  Configuration unread{};
  if (tells) tells(unread, reply);
  return reply;
}

payload::IDENTIFY_LOGICAL_DRIVE LogicalDrive::identity() const {
  if (is_deleted()) return {};
  payload::IDENTIFY_LOGICAL_DRIVE reply{.wBlockSize = block_size()};
  name_.copy(reply.sVolumeLabel, sizeof reply.sVolumeLabel);
  std::ranges::copy(sas_address(), reply.bPage83Identifier);
  return reply;
}

/// The partner of each drive, or the group that it belongs to.
payload::MIRROR_DRIVE_PAIR_INFO LogicalDrive::pairs() const {
  payload::MIRROR_DRIVE_PAIR_INFO reply{.dwTotalStructureLength = sizeof reply};
  const std::size_t half = data_.size() / 2;
  for (std::size_t i = 0; i < data_.size(); ++i)
    if (data_[i].number < std::size(reply.pwPairedDrive))
      reply.pwPairedDrive[data_[i].number] = level_.copies == 2
                                                 ? data_[i < half ? i + half : i - half].number
                                                 : static_cast<std::uint16_t>(level_.copies == 3 ? i / 3 : i / half);
  return reply;
}

std::uint16_t LogicalDrive::erase_word() const {
  constexpr unsigned running = 2;
  return static_cast<std::uint16_t>(state() == erasing ? running | percent_ << 8 : 0);
}

std::unique_ptr<Device> make_logical_drive(Declaration& declaration) {
  return std::make_unique<LogicalDrive>(declaration);
}

}  // namespace simulator
