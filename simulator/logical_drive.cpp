/*
 * Simulates a RAID volume whose health is worked out from its member drives each time it is asked
 * for, not stored. The constructor reads the declared level and state, and set_up must then choose
 * the drives before the reports mean anything, because an empty drive list counts as a deleted
 * volume. The reports share the same arithmetic for redundancy and the same test for a failed
 * drive, so they agree with each other. The two reports with drive maps end with the tells hook,
 * which can change the finished reply. Deleting through configure empties both drive lists.
 */
#include "simulator/logical_drive.hpp"

#include <algorithm>
#include <sstream>
#include <stdexcept>

#include "base/text.hpp"
#include "simulator/devices.hpp"
#include "simulator/drive_sets.hpp"

namespace simulator {

namespace {

using Configuration = payload::LOGICAL_DRIVE_CONFIG;
using Status = payload::LOGICAL_DRIVE_STATUS;

// 2 << 20 is 2097152 blocks, which is 1 GiB of each drive when its blocks have 512 bytes.
constexpr std::uint32_t length = 2 << 20;  // in blocks of each drive
constexpr std::size_t set_size = 32;       // bytes of a set of 256 drives

// Only the states that the code below compares or returns have names here; the constructor's table
// has the numbers of the others.
enum State : std::uint8_t { ok = 0, failed = 1, degraded = 3, rebuilding = 5, erasing = 15 };

// The drive's own hook runs after describe and can overwrite its flags, so a hook that clears
// bDeviceFlags makes the drive count as lost wherever this function is used.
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
  // With eight drives, "1-4 7" yields the members at indexes 0 to 3 and then 6. The order of the
  // words is kept, a drive named twice appears twice, and an empty string yields no members.
  for (std::string word; words >> word;) {
    const std::size_t dash = word.find('-');
    const auto first = number_in<std::size_t>(word.substr(0, dash)),
               last = dash == word.npos ? first : number_in<std::size_t>(word.substr(dash + 1));
    // The bounds are checked before the iterators are formed, so "0", "4-1", or "9" with eight
    // drives throws instead of reaching outside the vector.
    if (!first || !last || *first == 0 || *last < *first || *last > drives.size())
      throw std::invalid_argument("'" + word + "' names no drives above it: the controller has " +
                                  std::to_string(drives.size()) + " so far, counted from 1");
    members.insert(members.end(), drives.begin() + static_cast<std::ptrdiff_t>(*first - 1),
                   drives.begin() + static_cast<std::ptrdiff_t>(*last));
  }
  return members;
}

// The bit that is set belongs to the controller's number for the drive, not to the drive's
// position in the list.
void insert_all(std::span<std::uint8_t> set, const std::vector<LogicalDrive::Member>& drives) {
  for (const auto& [drive, number] : drives) insert(set, number);
}

/// Controllers for few drives don't say how long their replies about logical drives are.
template <class Payload>
void leave_out_lengths(Payload& reply) {
  reply.dwTotalStructureLength = reply.dwFixedStructureLength = 0;
  reply.wMaximumPhysicalDevicesSupported = 0;
}

}  // namespace

// The numbers of a level follow the order of the fields in Level: tolerance, distribution, groups,
// parity, copies. So {3, 7, 2, 1} for raid 50 means two groups with one parity drive each and a
// single copy of the data.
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
      name_(declaration.get("name", "")),
      settle_time_(declaration.seconds("settle-time")) {}

// The earlier logical drives must have been set up already, because their drives and start
// positions decide where this one begins.
void LogicalDrive::set_up(std::uint16_t number, const std::vector<Member>& drives,
                          const std::vector<LogicalDrive*>& earlier, std::uint16_t max_drives) {
  number_ = number;
  max_drives_ = max_drives;
  data_ = chosen(declaration_.get("drives", "1"), drives);
  // The smallest set has one data drive for each group and copy: raid 60 needs 1 * 2 * (2 + 1) = 6
  // drives, raid 10 needs 2, and 10adm needs 3.
  const unsigned least = level_.copies * level_.groups * (level_.parity + 1u);
  if (data_.size() < least)
    throw std::invalid_argument("raid=" + declaration_.get("raid", "0") +
                                " needs more drives: at least as many as drives=1-" + std::to_string(least) + " names");
  spares_ = chosen(declaration_.get("spares", ""), drives);
  // Sharing a single drive is enough to be placed behind another logical drive, and the furthest
  // end wins. If the other one starts at 0 and gap is 100, this one starts at 2097152 + 100 =
  // 2097252.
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
    // These are READ(16) and WRITE(16), the only transfers that the volume takes.
    case 0x88:
    case 0x8A: return transfer_blocks(command, block_size(), blocks);
    default: return Answer::refusal(invalid_opcode);
  }
}

// The one change accepted is deletion: the request must match the current configuration byte for
// byte, except that wAssignedDrives is zero.
Answer LogicalDrive::configure(const Configuration& wanted) {
  Configuration without_drives = configuration();
  without_drives.wAssignedDrives = 0;
  // The test for a deleted drive is needed because its configuration is all zeros, so that a
  // request of zeros would otherwise match and succeed again.
  if (is_deleted() || bytes_of(wanted) != bytes_of(without_drives)) return Answer::refusal(invalid_data);
  data_.clear();
  spares_.clear();
  return {};
}

/// That of its drives.
std::uint16_t LogicalDrive::block_size() const {
  payload::PHYSICAL_DRIVE_STATUS status{};
  // This needs at least one drive, since front() of an empty vector is undefined. configuration()
  // and identity() therefore return early for a deleted logical drive.
  data_.front().drive->describe(status);
  return status.wLogicalBlockSize;
}

// Mirrors count the drives beyond the first copy, parity levels count parity for each group: raid
// 10 with 4 drives gives 4 - 4 / 2 = 2, and raid 60 with 8 drives gives 8 - 8 + 2 * 2 = 4.
std::uint16_t LogicalDrive::redundant_drives() const {
  const auto drives = static_cast<std::uint16_t>(data_.size());
  return static_cast<std::uint16_t>(drives - drives / level_.copies + level_.groups * level_.parity);
}

// A return time of zero means that the drive has no absence to recover from. With a settle time of
// 30 s, a drive back at 100 s keeps this true until just before 130 s.
bool LogicalDrive::is_settling() const {
  return settle_time_.count() != 0 && std::ranges::any_of(data_, [&](const Member& member) {
           const Clock::Time back = member.drive->back_at();
           return back.count() != 0 && clock->now() < back + settle_time_;
         });
}

// The order of the tests sets the priority: a declared state other than ok hides what the drives
// say, and settling counts only while no drive is lost.
std::uint8_t LogicalDrive::state() const {
  const auto lost = std::ranges::count_if(data_, has_failed);
  if (declared_state_ == ok && lost == 0 && is_settling()) return degraded;
  if (declared_state_ != ok || lost == 0) return declared_state_;
  // Raid 5 survives one lost drive, so a second one makes it failed, whatever spares there are.
  if (lost > redundant_drives()) return failed;
  // One working spare is enough for rebuilding. Without spares all_of is true for the empty list,
  // which gives degraded.
  return std::ranges::all_of(spares_, has_failed) ? degraded : rebuilding;
}

Configuration LogicalDrive::configuration() const {
  if (is_deleted()) return {};
  // The two drive sets lie one behind the other from reserved5 on, 32 bytes each, and
  // dwFixedStructureLength is the offset where they begin.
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
                      .wMaximumPhysicalDevicesSupported = max_drives_,
                      .dwFixedStructureLength = data};
  // The older field takes the low 32 bits of the block count. Raid 5 with four drives has 3 *
  // 2097152 = 6291456 blocks, and the value would wrap only from 2048 data drives on.
  reply.dwBlocksOnVolume = static_cast<std::uint32_t>(reply.qwBigBlocksInLogicalDrive);
  insert_all(room_for_drives(max_drives_, reply, &Configuration::pbBigDriveAssignmentMap,
                             &Configuration::wOffsetToExtendedDriveAssignmentMap, data),
             data_);
  insert_all(room_for_drives(max_drives_, reply, &Configuration::pbBigSpareAssignmentMap,
                             &Configuration::wOffsetToExtendedSpareAssignmentMap, spares),
             spares_);
  if (max_drives_ <= few_drives) leave_out_lengths(reply);
  Status unread{};
  // The hook runs last, so what it writes isn't overwritten. It takes both kinds of reply, and the
  // one that isn't being asked for is thrown away.
  if (tells) tells(reply, unread);
  return reply;
}

Status LogicalDrive::status() const {
  if (is_deleted()) return {};
  constexpr std::uint8_t none = 0xFF;  // or its number stands in the longer field
  // Four areas follow each other from reserved1 on, at distances of 0, 32, 64 and 96 bytes. The
  // last one has an entry for each spare instead of a bit.
  constexpr std::size_t lost = offsetof(Status, reserved1), replaced = lost + set_size, active = replaced + set_size,
                        in_place_of = active + set_size;
  Status reply{.bUnitStatus = state(),
               .bBigDriveRebuilding = none,
               .wExtendedDriveRebuilding = 0xFFFF,
               .wMaximumPhysicalDevicesSupported = max_drives_,
               .dwTotalStructureLength = sizeof reply,
               .dwFixedStructureLength = lost};
  const bool has_few = max_drives_ <= few_drives;
  const auto room = [&](auto field, auto offset, std::size_t place) {
    return room_for_drives(max_drives_, reply, field, offset, place);
  };
  std::vector<Member> missing, taking_over;
  std::ranges::copy_if(data_, std::back_inserter(missing), has_failed);
  const auto stands_for =
      room(&Status::pbBigSpareToReplaceMap, &Status::wOffsetToExtendedSpareToReplaceMap, in_place_of);
  // Working spares take over missing drives in list order. If drives 2 and 5 are missing and spare
  // 8 has failed, spare 9 stands for 2 and spare 10 for 5; further spares stay idle.
  for (const Member& spare : spares_) {
    if (has_failed(spare) || taking_over.size() == missing.size()) continue;
    const Bytes lost_drive = bytes_of(le16{missing[taking_over.size()].number});
    // Entries are indexed by the spare's number: spare 9 uses byte 9 on a controller for few
    // drives, otherwise bytes 18 and 19 in little-endian order.
    const std::size_t width = has_few ? 1 : 2;
    std::copy_n(lost_drive.begin(), width, &stands_for[width * spare.number]);
    taking_over.push_back(spare);
  }
  insert_all(room(&Status::pbBigDriveFailureMap, &Status::wOffsetToExtendedDriveFailureMap, lost), missing);
  insert_all(room(&Status::pbBigActiveSpareMap, &Status::wOffsetToExtendedActiveSpareMap, active), taking_over);
  if (reply.bUnitStatus == rebuilding) {
    // A declared rebuild can run without any spare taking over; the last data drive is then the
    // one reported as being rebuilt.
    const Member& rebuilt = taking_over.empty() ? data_.back() : taking_over.front();
    insert(room(&Status::pbBigReplacementDriveMap, &Status::wOffsetToExtendedReplacementDriveMap, replaced),
           rebuilt.number);
    if (has_few)
      reply.bBigDriveRebuilding = static_cast<std::uint8_t>(rebuilt.number);
    else
      reply.wExtendedDriveRebuilding = rebuilt.number;
  }
  if (has_few) leave_out_lengths(reply);
  // The division comes first and drops a remainder: at 25 percent this is 20971 * 75 = 1572825
  // blocks. It is filled in whatever the state is.
  reply.dwBlocksLeftToRecover = length / 100 * (100 - percent_);
  Configuration unread{};
  if (tells) tells(unread, reply);
  return reply;
}

payload::IDENTIFY_LOGICAL_DRIVE LogicalDrive::identity() const {
  if (is_deleted()) return {};
  payload::IDENTIFY_LOGICAL_DRIVE reply{.wBlockSize = block_size()};
  // std::string::copy adds no terminator: a short name is followed by the zeros of the reply, and
  // one that fills the label or is longer ends without a NUL.
  name_.copy(reply.sVolumeLabel, sizeof reply.sVolumeLabel);
  std::ranges::copy(sas_address(), reply.bPage83Identifier);
  return reply;
}

/// The partner of each drive, or the group that it belongs to.
payload::MIRROR_DRIVE_PAIR_INFO LogicalDrive::pairs() const {
  payload::MIRROR_DRIVE_PAIR_INFO reply{.dwTotalStructureLength = sizeof reply};
  // With two copies, the second half mirrors the first: of four drives, the first pairs with the
  // third. Otherwise the value is a group number: raid 50 with six drives has groups of three, so
  // the fifth drive is in group 1.
  const std::size_t half = data_.size() / 2, group = level_.copies == 3 ? 3 : data_.size() / level_.groups;
  for (std::size_t i = 0; i < data_.size(); ++i)
    if (data_[i].number < std::size(reply.pwPairedDrive))
      reply.pwPairedDrive[data_[i].number] =
          level_.copies == 2 ? data_[i < half ? i + half : i - half].number : static_cast<std::uint16_t>(i / group);
  return reply;
}

std::uint16_t LogicalDrive::erase_word() const {
  constexpr unsigned running = 2;
  // The progress goes into the upper byte: erasing at 40 percent gives 40 * 256 + 2 = 0x2802.
  return static_cast<std::uint16_t>(state() == erasing ? running | percent_ << 8 : 0);
}

std::unique_ptr<Device> make_logical_drive(Declaration& declaration) {
  return std::make_unique<LogicalDrive>(declaration);
}

}  // namespace simulator
