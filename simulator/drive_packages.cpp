#include "simulator/drive_packages.hpp"

#include <algorithm>

#include "base/checksum.hpp"
#include "base/ddff.hpp"
#include "base/text.hpp"
#include "simulator/devices.hpp"

namespace simulator {
namespace {

using Scsi = payload::DDFF_SCSI_INST;
constexpr std::size_t piece_size = sizeof(payload::ZEPHAL_DDFF_CHUNK);

/// A package with the parts that its records locate.
struct Package {
  payload::ZEPHAL_DDFF_FIXED records;
  std::span<const std::uint8_t> program, data;

  std::size_t steps() const { return program.size() / sizeof(Scsi); }
  Scsi step(std::size_t number) const { return record_at<Scsi>(program, number * sizeof(Scsi)); }
  bool immediate() const { return records.DDFFRequest.dwFlags & DDFF::REQUEST::DDFF_FLAG_IMMED; }
};

/// None when a size, an offset or a checksum is wrong, or when the records and the program exceed the limit.
std::optional<Package> read_package(std::span<const std::uint8_t> bytes, std::size_t limit) {
  const auto records = record_at<payload::ZEPHAL_DDFF_FIXED>(bytes);
  const auto& [header, status, request] = records;
  const std::uint64_t program_size = std::uint64_t{request.dwInstructionCount} * sizeof(Scsi),
                      start = sizeof records + program_size, end = start + header.dwDataSize;
  if (header.dwSignature != DDFF::DDFF_SIGNATURE || header.dwHeaderSize != sizeof header ||
      header.dwStatusOffset != sizeof header || header.dwStatusSize != sizeof status ||
      status.dwFixedSize != sizeof status || header.dwRequestOffset != sizeof header + sizeof status ||
      header.dwRequestSize != sizeof request + program_size || request.dwFixedSize != sizeof request ||
      request.dwInstructionOff != sizeof request || request.dwInstructionSize != sizeof(Scsi) ||
      header.dwDataOffset != start || start > limit || end > bytes.size() || bytes.size() - end >= piece_size)
    return std::nullopt;

  const auto is_sum = [&](std::uint32_t sum, std::size_t offset, std::size_t size) {
    return sum == checksum(bytes.subspan(offset, size));
  };
  constexpr std::size_t summed = offsetof(payload::DDFF_HEADER, dwStatusOffset);
  if (!is_sum(header.dwCRC, summed, sizeof header - summed) ||
      !is_sum(header.dwStatusCRC, header.dwStatusOffset, header.dwStatusSize) ||
      !is_sum(header.dwRequestCRC, header.dwRequestOffset, header.dwRequestSize) ||
      !is_sum(header.dwDataCRC, header.dwDataOffset, header.dwDataSize))
    return std::nullopt;
  return Package{records, bytes.subspan(sizeof records, program_size), bytes.subspan(start, header.dwDataSize)};
}

/// A package is made for one drive, as it is now.
bool is_for(const payload::DDFF_REQUEST& request, const Device& drive) {
  payload::PHYSICAL_DRIVE_STATUS known{};
  drive.describe(known);
  const auto same = [](const auto& asked, std::string_view is) {
    return trimmed(field_text(asked)) == trimmed(is.substr(0, sizeof asked));
  };
  return same(request.sDeviceVendorId, text_in<0, 8>(known.sDriveModel)) &&
         same(request.sDeviceProductId, text_in<8, 16>(known.sDriveModel)) &&
         same(request.sDeviceSerialNumber, field_text(known.sDriveSerialNumber)) &&
         same(request.sDeviceFWRevision, field_text(known.sDriveFirmwareRevision));
}

bool can_run(const Package& package) {
  using namespace DDFF::INSTRUCTION;
  for (std::size_t i = 0; i < package.steps(); ++i) {
    const Scsi step = package.step(i);
    const auto own = std::bit_cast<payload::DDFF_CTRL_INST>(step);
    const bool is_scsi = step.bTag == 'S' && step.bCDBLength >= 6 && step.bCDBLength <= sizeof step.bCDB;
    const bool is_own = own.bTag == 'C' && own.bCommand >= DDFF_CMD_SLEEP && own.bCommand <= DDFF_CMD_BUS_RESET;
    if (!is_scsi && !is_own) return false;
    if (std::uint64_t{step.dwDataOffset} + step.dwDataLength > package.data.size()) return false;
  }
  return true;
}

/// Up to the first command that fails and may not. The status tells which, and what the drive said.
bool run(const Package& package, ScsiDevice& drive, payload::DDFF_STATUS& status) {
  using namespace DDFF::INSTRUCTION;
  for (std::size_t i = 0; i < package.steps(); ++i) {
    const Scsi step = package.step(i);
    status.dwInstructionOffset = static_cast<std::uint32_t>(i * sizeof step);
    if (step.bTag == 'C') {
      if (std::bit_cast<payload::DDFF_CTRL_INST>(step).bCommand != DDFF_CMD_SLEEP) drive.reset();
      continue;
    }
    Command command{.block = std::span(step.bCDB).first(step.bCDBLength)};
    if (step.dwSCSIParameterFlags & DDFF_DATA_OUT)
      command.sent = package.data.subspan(step.dwDataOffset, step.dwDataLength);
    Answer answer = drive.execute(command);
    for (unsigned left = step.wRepeatCount; answer.status != good && left != 0; --left) answer = drive.execute(command);
    if (answer.status == good || step.wFlags & DDFF_IGNORE_ERRORS) continue;
    const SenseData sense = SenseData::parse(answer.sense);
    status.bSenseKey = sense.key;
    status.bASC = sense.asc;
    status.bASCQ = sense.ascq;
    return false;
  }
  return true;
}

/// What the drive will run when the package has been installed at the next boot: tried out on a copy of it.
std::string version_after_boot(const Package& package, const Declaration& drive) {
  Declaration declaration(drive.line());
  boot(declaration);
  const auto copy = drive.kind() == "sata-drive" ? make_sata_drive(declaration) : make_sas_drive(declaration);
  auto& target = dynamic_cast<ScsiDevice&>(*copy);
  payload::DDFF_STATUS status{};
  run(package, target, status);
  return target.firmware().running();
}

}  // namespace

DrivePackages::DrivePackages(const Declaration& controller)
    : delay_(controller.seconds("package-delay")),
      time_(controller.seconds("package-time")),
      tells_whole_package_(controller.choose<bool>("package-status", {{"record", false}, {"package", true}})) {}

Answer DrivePackages::execute(ScsiDevice& drive, const Command& command,
                              const payload::IDENTIFY_CONTROLLER& controller) {
  constexpr std::uint8_t bring = 0x36, sense = 0x27;
  if (command.block[6] == bring) return receive(drive, command);
  if (command.block[6] == sense) return {status(drive)};
  if (const auto held = held_.find(&drive);
      held != held_.end() && held->second->told.DDFFStatus.dwStatus == DDFF::STATUS::DDFF_RUNNING)
    return Answer::refusal(wrong_sequence);
  switch (record_at<le32>(command.sent).value()) {
    case DDFF::STATUS::DDFF_PENDING: return release(drive, controller);
    case DDFF::STATUS::DDFF_CANCELLED: forget(drive); return {};
    case DDFF::STATUS::DDFF_REFRESH: return {};
    default: return Answer::refusal(invalid_data);
  }
}

/// The block carries how many pieces there are, and the number of this one. The first takes the place of an earlier
/// package.
Answer DrivePackages::receive(ScsiDevice& drive, const Command& command) {
  const unsigned count = command.block[3], number = command.block[4];
  if (number == 0 || number > count || command.sent.size() != piece_size) return Answer::refusal(invalid_field);
  if (number == 1) forget(drive);
  std::shared_ptr<Held>& place = held_[&drive];
  if (!place) place = std::make_shared<Held>();
  Held& held = *place;
  if (held.package.size() != (number - 1) * piece_size || (number > 1 && held.pieces != count))
    return Answer::refusal(wrong_sequence);
  held.pieces = count;
  held.package.insert(held.package.end(), command.sent.begin(), command.sent.end());
  held.told = record_at<payload::SENSE_DEFERRED_UPDATE_STATUS>(held.package, sizeof(payload::DDFF_HEADER));
  return {};
}

Answer DrivePackages::release(ScsiDevice& drive, const payload::IDENTIFY_CONTROLLER& controller) {
  using namespace DDFF::STATUS;
  const bool installs_at_once = controller.dwEvenMoreControllerFlags >> 25 & 1;
  const std::size_t limit = controller.dwExtraControllerFlags >> 8 & 1 ? 4096 : 1024;
  const auto found = held_.find(&drive);
  if (found == held_.end()) return Answer::refusal(wrong_sequence);
  Held& held = *found->second;
  payload::DDFF_STATUS& status = held.told.DDFFStatus;
  const auto package = read_package(held.package, limit);
  if (!package || held.package.size() != held.pieces * piece_size || !is_for(package->records.DDFFRequest, drive) ||
      !can_run(*package) || (package->immediate() && !installs_at_once)) {
    status.dwStatus = DDFF_ERROR;
    return Answer::refusal(invalid_data);
  }
  held.is_immediate = package->immediate();
  status.dwStatus = DDFF_PENDING;
  if (!held.is_immediate) {
    drive.declaration().set("queued", version_after_boot(*package, drive.declaration()));
    return {};
  }
  // It may be cancelled before it begins.
  const auto later = [&](Clock::Time time, auto step) {
    drive.clock->after(time, [=, waiting = std::weak_ptr(found->second)] {
      if (const auto still = waiting.lock()) step(*still);
    });
  };
  later(delay_, [](Held& begun) { begun.told.DDFFStatus.dwStatus = DDFF_RUNNING; });
  later(delay_ + time_, [limit, &drive](Held& done) {
    payload::DDFF_STATUS& end = done.told.DDFFStatus;
    end.dwStatus = run(*read_package(done.package, limit), drive, end) ? DDFF_SUCCESS : DDFF_ERROR;
    drive.follow_up();
  });
  drive.clock->pass({});  // a controller that takes no time is done by now
  return {};
}

void DrivePackages::forget(ScsiDevice& drive) {
  held_.erase(&drive);
  drive.declaration().set("queued", "");
}

/// Of a package that an earlier process brought, the drive's declaration tells.
Bytes DrivePackages::status(const ScsiDevice& drive) const {
  using namespace DDFF::STATUS;
  const std::string queued = drive.firmware().queued();
  const auto held = held_.find(&drive);
  const Held* const known = held == held_.end() ? nullptr : held->second.get();
  const bool installed =
      known && !known->is_immediate && known->told.DDFFStatus.dwStatus == DDFF_PENDING && queued.empty();
  if (known && !installed) {
    const Bytes told = bytes_of(known->told);
    if (!tells_whole_package_) return told;
    Bytes package = known->package;
    std::ranges::copy(std::span(told).first(sizeof(payload::DDFF_STATUS)), &package[sizeof(payload::DDFF_HEADER)]);
    return package;
  }
  payload::SENSE_DEFERRED_UPDATE_STATUS told{};
  if (queued.empty()) return bytes_of(told);
  told.DDFFStatus.dwFixedSize = sizeof told.DDFFStatus;
  told.DDFFStatus.dwStatus = DDFF_PENDING;
  told.DDFFREquest.dwFixedSize = sizeof told.DDFFREquest;
  put(told.DDFFREquest.sComponentROMVersion, queued);
  Bytes answer = bytes_of(told);
  if (tells_whole_package_) {
    const Bytes header = bytes_of(payload::DDFF_HEADER{.dwSignature = DDFF::DDFF_SIGNATURE});
    answer.insert(answer.begin(), header.begin(), header.end());
  }
  return answer;
}

}  // namespace simulator
